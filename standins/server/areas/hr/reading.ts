/*
 * Turns uploaded documents, résumés, contracts or pasted text into structured employee data. A
 * stored file first becomes a Paper, which goes to the model together with a description of the
 * wanted JSON and a rule-based reader as the alternative. The answer has to hold at least one
 * value, otherwise the request is refused. Single documents and pasted text pass that refusal on
 * to the caller, while batches of résumés and contracts turn it into a failed entry for the file
 * concerned.
 */
import {
  employeeArchivesTable,
  type HrArchiveDocumentType,
  type HrArchiveFile,
  type HrArchiveProfileParseResult,
  type HrFileReading,
  hasArchiveValue,
} from '../../../../common/api/hr';
import { type Area, type Call, Refusal } from '../../kit';
import { askModel, modelSettings, readModelJson } from '../../model';
import { documentText, type ReadFile, readStored } from '../../storage';
import { hrAccess } from './access';
import { readContractByRules, readDocumentByRules, readProfileByRules } from './readingRules';

interface Paper {
  /**
   * What the rules work on; for a photo this is merely its file name.
   */
  text: string;
  images?: string[];
}

const education = '{schoolName,majorName,educationLevel,enrollmentDate,graduationDate}';
/**
 * Doubles as the list of accepted document types: the handler checks the requested type against
 * these keys.
 */
const documentShapes: Record<HrArchiveDocumentType, string> = {
  identity_front:
    '身份证正面：{base:{realName,gender(male|female),birthDate,ethnicity,householdAddress},document:{documentType(resident_id),documentNumber}}',
  identity_back: '身份证反面：{document:{validFrom,validUntil,isLongTermValid(布尔值)}}',
  bank_card: '银行卡：{bankAccount:{bankName,bankCardNumber}}',
  graduation_certificate: `毕业证书：{education:${education}}`,
};
const profileShape = `简历：{base:{realName,gender(male|female),birthDate,mobile,email,nativePlace,contactAddress},employment:{positionName},educations:[${education}],workExperiences:[{companyName,positionName,startDate,endDate}]}`;
const contractShape =
  '劳动合同：{agreementType(labor|internship|other),termType(fixed|open_ended|other),contractCompany,startDate,endDate}';

/** A picture is sent to the model. Without a model, only its textual parts can be read: the texts of a drawing and its file name. */
function paperOf(file: ReadFile): Paper {
  if (!file.type.startsWith('image/')) return { text: documentText(file) };
  // Underscores become spaces because the rules expect a space or colon between a label and its
  // value.
  const name = file.name.replace(/\.\w+$/, '').replaceAll('_', ' ');
  // Tags become line breaks rather than nothing, so that neighbouring texts do not run together
  // and line-based rules still work.
  if (file.type === 'image/svg+xml') return { text: `${file.content.toString('utf8').replace(/<[^>]*>/g, '\n')}\n${name}` };
  return { text: name, images: [`data:${file.type};base64,${file.content.toString('base64')}`] };
}

/**
 * Looks into nested objects and arrays, so { educations: [] } counts as empty although it has a
 * key.
 */
const holdsSomething = (value: unknown): boolean =>
  typeof value === 'object' && value !== null ? Object.values(value).some(holdsSomething) : hasArchiveValue(value);

async function readPaper<Result>(paper: Paper, shape: string, byRules: (text: string) => Result, signal?: AbortSignal): Promise<Result> {
  const task = `读取资料，只回答 JSON。值都是文本，日期写作 YYYY-MM-DD，读不到的字段不要写。${shape}`;
  const read = (text: string) => {
    try {
      return readModelJson<Result>(text);
    } catch {
      // The parser's message quotes the text, which holds personal numbers and would be logged.
      throw new Error('The model did not answer with JSON');
    }
  };
  const result = await askModel<Result>({ ...paper, task, read, rules: () => byRules(paper.text) }, signal);
  if (holdsSomething(result)) return result;
  // A photo read without a model gets its own message, since its file name was all the rules had
  // to go on.
  throw new Refusal(422, paper.images && !modelSettings() ? '开发服务器未配置模型，无法识别照片' : '未能识别出有效信息', 'NOTHING_READ');
}

export const readProfile = (paper: Paper, signal?: AbortSignal): Promise<HrArchiveProfileParseResult> =>
  readPaper(paper, profileShape, readProfileByRules, signal);

/** One result for each file; a file that cannot be read does not fail the others. */
async function readEach<Found>(files: HrArchiveFile[] = [], read: (fileUrl: string) => Promise<Found>) {
  // The reads all start at once, and Promise.all returns them in the order of the files.
  const results = files.map(({ fileUrl }) =>
    read(fileUrl).then(
      (found): HrFileReading => ({ ...found, status: 'success' }),
      (error): HrFileReading => {
        // Just refusals are turned into a failed entry. Another error rejects the whole batch, so
        // that a defect is not shown as an unreadable file.
        if (!(error instanceof Refusal)) throw error;
        return { status: 'failed', errorMessage: error.message };
      },
    ),
  );
  return { result: { results: await Promise.all(results) } };
}

/** AI recognition of an employee's documents. */
export const hrReading: Area = kit => {
  const enter = (call: Pick<Call, 'token'>) => hrAccess(kit).enter(call, 'records', 'archive-entry');
  const paperAt = (fileUrl: string) => paperOf(readStored(kit, fileUrl));

  kit.serve(employeeArchivesTable, {
    async parseHrEmployeeArchiveDocument(call) {
      enter(call);
      const { documentType, fileUrl } = call.body ?? {};
      // hasOwn also turns down a missing type and inherited names such as "toString", which a
      // plain lookup would find.
      if (!Object.hasOwn(documentShapes, documentType)) throw new Refusal(400, '不支持的证件类型', 'INVALID_TYPE');
      const byRules = (text: string) => readDocumentByRules(documentType, text);
      return { result: await readPaper(paperAt(fileUrl), documentShapes[documentType], byRules, call.signal) };
    },
    async parseHrEmployeeArchiveText(call) {
      enter(call);
      return { result: await readProfile({ text: call.body?.text ?? '' }, call.signal) };
    },
    parseHrEmployeeArchiveResumes(call) {
      enter(call);
      // The callback has to be async: paperAt runs synchronously, and only inside an async
      // function does a refusal thrown there become a rejection that readEach can catch.
      return readEach(call.body?.files, async fileUrl => ({ result: await readProfile(paperAt(fileUrl), call.signal) }));
    },
    parseHrEmployeeArchiveContracts(call) {
      enter(call);
      // contractUrl comes after the spread, so the address of the uploaded file wins over a field
      // of that name in the answer.
      return readEach(call.body?.files, async fileUrl => ({
        contract: { ...(await readPaper(paperAt(fileUrl), contractShape, readContractByRules, call.signal)), contractUrl: fileUrl },
      }));
    },
  });
};
