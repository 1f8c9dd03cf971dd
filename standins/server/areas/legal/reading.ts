/*
 * Turns stored legal documents into contract parties, proposed records or a contract review. Each
 * path reads the file, extracts its text and calls askModel with a rules callback that builds the
 * same shape of result from fixed patterns. Party and record reading return once at the end, while
 * the review is a generator that yields progress events before its result. The abort signal is
 * handed to askModel on each path.
 */
import type {
  ContractParty,
  ContractReviewRequest,
  ContractReviewStreamEvent,
  LegalRecognitionItem,
  LegalRecognitionKind,
} from '../../../../common/api/legal';
import { Refusal, type ServerKit } from '../../kit';
import { askModel, modelSettings, readModelJson } from '../../model';
import { documentText, type ReadFile, readStored } from '../../storage';

/**
 * Gives a list in both cases, with one data URL for an image and nothing for other types, so the
 * caller can pass it on without a check.
 */
const pictureOf = (file: ReadFile) =>
  file.type.startsWith('image/') ? [`data:${file.type};base64,${file.content.toString('base64')}`] : [];
/**
 * Removes just the last ending, so “a.b.docx” becomes “a.b”.
 */
const withoutEnding = (name: string) => name.replace(/\.\w+$/, '');
/**
 * Joins the runs of digits with hyphens and pads them to two places, so “2027 年 5 月 31 日” becomes
 * 2027-05-31. Missing text gives an empty string.
 */
const isoDate = (text = '') => (text.match(/\d+/g) ?? []).map(part => part.padStart(2, '0')).join('-');

/** The text after one of the names and a colon, up to the end of the phrase. */
const after = (text: string, ...names: string[]) =>
  new RegExp(`(?:${names.join('|')})(?:[（(][^）)]*[）)])?\\s*[：:]\\s*([^\\n，。；;]+)`).exec(text)?.[1].trim() ?? '';
/**
 * Up to eight characters that are not digits may stand between the name and the year, which lets
 * “有效期至 2027 年 5 月 31 日” match. Without a match, isoDate receives undefined and returns an empty
 * string.
 */
const dateAfter = (text: string, ...names: string[]) =>
  isoDate(new RegExp(`(?:${names.join('|')})\\D{0,8}(\\d{4}\\s*[-年/.]\\s*\\d{1,2}\\s*[-月/.]\\s*\\d{1,2}\\s*日?)`).exec(text)?.[1]);

function partiesOf(text: string): ContractParty[] {
  // The result follows the order of this list, not the order in the text, and each label gives at
  // most one party, the first found. A note in brackets is skipped, so “甲方（采购方）：某公司” gives the
  // name 某公司.
  const labels = ['甲方', '乙方', '丙方', '买方', '卖方', '出租方', '承租方', '委托方', '受托方'];
  return labels.flatMap(label => {
    const name = after(text, label);
    return name ? [{ label, name }] : [];
  });
}

export async function identifyParties(kit: ServerKit, fileUrl: string, signal: AbortSignal): Promise<ContractParty[]> {
  const file = readStored(kit, fileUrl);
  const text = documentText(file);
  const parties = await askModel<ContractParty[]>(
    {
      task: '找出合同的签约各方。只回答 JSON 数组，每项有 label（如甲方）和 name（主体全称）。',
      text: text || file.name,
      read: readModelJson,
      // The rules see only the extracted text. For a file without text they return an empty list,
      // which leads to the refusal below.
      rules: () => partiesOf(text),
    },
    signal,
  );
  if (parties.length === 0) throw new Refusal(422, '未能识别合同双方', 'PARTIES_NOT_FOUND');
  return parties;
}

/**
 * Drives three steps of recognizeFiles: the blank record, the field names in the prompt, and the
 * choice of which answered fields are kept. A field added to readByRules must also be listed here
 * or it is dropped.
 */
const fieldsOf: Record<LegalRecognitionKind, string[]> = {
  contract: ['contractName', 'contractNo', 'contractType', 'counterparty', 'amount', 'expiresAt', 'description'],
  'intellectual-property': [
    'propertyType',
    'name',
    'categories',
    'applicationNo',
    'registrationNo',
    'legalStatus',
    'registrationDate',
    'expiresAt',
    'agency',
    'description',
  ],
  litigation: [
    'caseNumber',
    'plaintiff',
    'defendant',
    'status',
    'latestProgress',
    'collectionStatus',
    'attorney',
    'attorneyFeeStatus',
    'description',
  ],
};

/** Parses a readable document with fixed rules. */
function readByRules(kind: LegalRecognitionKind, text: string, name: string, ownName: string): Record<string, string> {
  // The first line that is not blank, cut to 60 characters, serves as the title.
  const title =
    text
      .split('\n')
      .find(line => line.trim())
      ?.trim()
      .slice(0, 60) ?? '';
  // The contract type is looked for in the title alone. The counterparty is the first party whose
  // name differs from ownName, compared exactly. The amount keeps digits and dots, so “860000 元”
  // becomes 860000.
  if (kind === 'contract')
    return {
      contractName: title || withoutEnding(name),
      contractNo: after(text, '合同编号', '协议编号'),
      contractType: /(采购|销售|租赁|服务|劳动|保密|加盟|技术)/.exec(title)?.[1] ?? '',
      counterparty: partiesOf(text).find(party => party.name !== ownName)?.name ?? '',
      amount: after(text, '合同金额', '合同总价', '总金额', '总价').replace(/[^\d.]/g, ''),
      expiresAt: dateAfter(text, '有效期至', '终止日期', '届满', '截止'),
    };
  // A case number is a four-digit year in brackets, then 2 to 20 characters without a space, then
  // 号, as in (2026)浙0106民初1024号. The status is a fixed starting value, not read from the text.
  if (kind === 'litigation')
    return {
      caseNumber: /[（(]\d{4}[）)][^\s号]{2,20}号/.exec(text)?.[0] ?? '',
      plaintiff: after(text, '原告', '申请人', '上诉人'),
      defendant: after(text, '被告', '被申请人', '被上诉人'),
      status: '处理中',
      attorney: after(text, '委托诉讼代理人', '代理人'),
    };
  // The name falls back from a labelled name to the title and then to the file name. The legal
  // status is a fixed value here.
  return {
    name: after(text, '商标名称', '发明名称', '软件名称', '作品名称', '名称') || title || withoutEnding(name),
    applicationNo: after(text, '申请号'),
    registrationNo: after(text, '注册号', '登记号', '专利号'),
    legalStatus: '有效',
    registrationDate: dateAfter(text, '注册日期', '登记日期', '授权公告日'),
    expiresAt: dateAfter(text, '有效期至', '届满日期'),
    agency: after(text, '代理机构'),
  };
}

/** Proposes one record for each file; a file that cannot be read becomes a record to fill in by hand. */
export async function recognizeFiles(
  kit: ServerKit,
  { kind, propertyType = '', files }: { kind: LegalRecognitionKind; propertyType?: string; files: { url: string; name: string }[] },
  ownName: string,
  signal: AbortSignal,
) {
  // Shared by the callbacks below. A warning is pushed before its callback awaits anything, so
  // warnings keep the order of the files.
  const warnings: string[] = [];
  // Items keep the order of the files too. An error thrown for one file rejects the whole batch.
  const items = await Promise.all(
    files.map(async ({ url, name }, index): Promise<LegalRecognitionItem> => {
      const blank: Record<string, string> = {
        ...Object.fromEntries(fieldsOf[kind].map(field => [field, ''])),
        ...(propertyType && { propertyType }),
      };
      const file = readStored(kit, url);
      const text = documentText(file);
      // With a model configured, a file without text still goes on, because the prompt can carry
      // its name and picture.
      const readable = text.trim() !== '' || modelSettings() !== undefined;
      if (!readable) {
        warnings.push(`“${name}”没有可读取的文字，请对照原件手动补充`);
        return { ...blank, attachmentIndexes: [index], recognitionStatus: 'failed' };
      }
      const fields = await askModel<Record<string, string>>(
        {
          task: `从法务文件中读出这些字段：${fieldsOf[kind].join('、')}。日期写成 YYYY-MM-DD，金额只写数字，没有的留空。只回答一个 JSON 对象。`,
          text: text || name,
          images: pictureOf(file),
          read: readModelJson,
          rules: () => readByRules(kind, text, name, ownName),
        },
        signal,
      );
      // Keeps the listed fields only and turns each into a string, so a number 860000 becomes
      // “860000”. An empty or null answer falls back to the blank record, which is how a
      // propertyType given by the caller survives.
      const texts = Object.fromEntries(fieldsOf[kind].map(field => [field, String(fields[field] || blank[field] || '')]));
      return { ...texts, attachmentIndexes: [index], recognitionStatus: 'recognized' };
    }),
  );
  return { items, warnings };
}

/** The clauses that a contract should have, the risk level when one is missing, and the suggested wording. */
const clauses: [name: string, pattern: RegExp, weight: '高' | '中' | '低', advice: string][] = [
  ['违约责任', /违约(金|责任)/, '高', '写明违约金的比例、上限和计算起点。'],
  ['付款条件', /(付款|支付|结算)/, '高', '写明付款节点、期限和开票要求。'],
  ['验收标准', /验收/, '高', '写明验收期限、标准和逾期未验收的后果。'],
  ['争议解决', /(争议|仲裁|管辖|诉讼)/, '中', '约定我方所在地人民法院管辖。'],
  ['解除与终止', /(解除|终止)/, '中', '给我方在对方严重违约时单方解除的权利。'],
  ['知识产权', /知识产权|著作权|商标/, '中', '约定交付成果的权利归属。'],
  ['保密', /保密/, '低', '加入双方对等的保密义务及期限。'],
  ['不可抗力', /不可抗力/, '低', '加入不可抗力的范围与通知义务。'],
];

function reviewByRules(text: string, { partyRole, instruction }: ContractReviewRequest): string {
  // One mention anywhere counts as present. A text that mentions 违约金, 支付 and 争议 but matches no
  // other pattern lacks five clauses: one 高, two 中 and two 低.
  const missing = clauses.filter(([, pattern]) => !pattern.test(text));
  const part = (weight: string) => {
    const found = missing.filter(clause => clause[2] === weight);
    return found.length > 0
      ? found.map(([name, , , advice]) => `- **${name}**：合同没有约定。${advice}`).join('\n')
      : '没有发现这一级别的问题。';
  };
  // The amount stays as written, with its unit. When it is empty, the phrase about it disappears
  // from the summary.
  const amount = after(text, '合同金额', '合同总价', '总金额', '总价');
  // The headings and their order match those that reviewContract asks the model for, so both kinds
  // of answer have one layout.
  return `## 审查结论
${partyRole}。本次重点：${instruction}。
合同正文约 ${text.replace(/\s/g, '').length} 字${amount && `，金额 ${amount}`}；缺少 ${missing.length} 项常见约定。

## 高风险
${part('高')}

## 中风险
${part('中')}

## 低风险
${part('低')}

## 修改建议
${missing.map(([name, , , advice], index) => `${index + 1}. ${name}：${advice}`).join('\n') || '可以按现有文本签署。'}`;
}

/**
 * Does not watch the abort signal, so an abort during the wait is noticed at the next check in the
 * loop.
 */
const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

/** Reviews a contract for one of its parties and reports each stage as it goes. */
export async function* reviewContract(
  kit: ServerKit,
  request: ContractReviewRequest,
  signal: AbortSignal,
): AsyncGenerator<ContractReviewStreamEvent> {
  // Runs before the first event, so an error thrown here reaches the consumer as an exception, not
  // as an error event.
  const file = readStored(kit, request.fileUrl);
  yield { type: 'stage', message: '正在读取合同正文' };
  const text = documentText(file);
  // Without text and without a model there is nothing to review. The stream then ends with an
  // error event and no done event.
  if (!text.trim() && !modelSettings()) {
    yield { type: 'error', message: '没有读出合同正文，请上传可以复制文字的 DOCX 或 PDF 文件' };
    return;
  }
  yield { type: 'stage', message: '正在逐条核对合同条款' };
  yield { type: 'thinking', message: `正在核对${clauses.map(([name]) => name).join('、')}` };
  if (text)
    for (const [name, pattern] of clauses) {
      // An aborted review ends quietly, with neither a done nor an error event.
      if (signal.aborted) return;
      // Uses the same patterns as reviewByRules, line by line, and quotes up to 40 characters of
      // the first matching line.
      const line = text.split('\n').find(entry => pattern.test(entry));
      yield { type: 'reasoning', text: line ? `${name}：见“${line.trim().slice(0, 40)}”。\n` : `${name}：正文没有提到。\n` };
      await pause(120);
    }
  yield { type: 'stage', message: '正在整理审查意见' };
  const result = await askModel(
    {
      task: `你是企业法务。审查合同，用 Markdown 回答，依次用二级标题：审查结论、高风险、中风险、低风险、修改建议。立场：${request.partyRole}。要求：${request.instruction}`,
      text: text || file.name,
      // The answer is Markdown for display, so it is passed through unparsed.
      read: answer => answer,
      rules: () => reviewByRules(text, request),
    },
    signal,
  );
  yield { type: 'done', text: result };
}
