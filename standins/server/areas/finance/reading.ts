/*
 * Turns stored vouchers and a user's note into bookkeeping drafts without booking anything.
 * readVouchers gathers the texts and images and gives askModel two ways to an answer: parsing a
 * model's JSON, or reading the text with the patterns in draftsIn. Both ways match names against
 * the team's archives and end in withMissing, so a draft lists its open fields in the same way
 * whichever produced it.
 */
import type {
  AccountSubject,
  BookkeepingEntryDraft,
  BookkeepingEntryType,
  FinanceAccount,
  FinanceCompany,
  FinancePartner,
} from '../../../../common/api/finance';
import { beijingDay } from '../../beijingDay';
import type { ServerKit } from '../../kit';
import { askModel, readModelJson } from '../../model';
import { documentText, readStored } from '../../storage';

interface Known {
  companies: FinanceCompany[];
  accounts: FinanceAccount[];
  subjects: AccountSubject[];
  partners: FinancePartner[];
}

/**
 * The first matching row wins, so the order matters. 收到定金 must meet the deposit row before 收到
 * makes it income, and 欠我 must be tried before the bare 欠 that means payable. A phrase that
 * matches none becomes an expense.
 */
const types: [RegExp, BookkeepingEntryType][] = [
  [/预收|收.{0,6}(定金|订金)/, 'advance_receipt'],
  [/预付|付.{0,6}(定金|订金)/, 'advance_payment'],
  [/应收|未收|还没收|欠我/, 'receivable'],
  [/应付|未付|还没付|欠/, 'payable'],
  [/收到|收入|到账|进账|卖/, 'income'],
];

function dateIn(text: string): string {
  const today = beijingDay(Date.now());
  // 今天 gives 0 and no word gives -1, and both go on to look for a written date. 昨天 and 前天 win over
  // a written date.
  const daysAgo = ['今天', '昨天', '前天'].findIndex(word => text.includes(word));
  if (daysAgo > 0) return beijingDay(Date.now() - daysAgo * 86_400_000);
  // Decimal amounts are removed first, since 12.5元 would otherwise read as 5 December. If nothing
  // matches, the empty array leaves all three parts undefined.
  const [, year, month, day] = /(?:(\d{4})[-年/.])?(\d{1,2})[-月/.](\d{1,2})[日号]?/.exec(text.replace(/\d+\.\d+\s*(元|块|万)/g, '')) ?? [];
  // 3月5日 becomes the fifth of March, written 03-05, in the current Beijing year. A month above 12
  // or a day above 31 falls back to today.
  return month && Number(month) <= 12 && Number(day) <= 31
    ? `${year ?? today.slice(0, 4)}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`
    : today;
}

/** One draft for each amount of money in a text; names are taken from the archives. */
export function draftsIn(text: string, { companies, accounts, subjects, partners }: Known): BookkeepingEntryDraft[] {
  // A Chinese comma splits only if the part up to the next one holds an amount with a unit. 快递费 20
  // 元，打印纸 30 元 gives two phrases, while 房租 36000 元，西湖店 stays whole and keeps its detail.
  return text.split(/[\n；;。]|，(?=[^，]*\d[\d,.]*\s*(?:元|块|万))/).flatMap(phrase => {
    // The unit is required, so a bare number yields no draft. Only the first amount of a phrase
    // counts.
    const [, digits, unit] = /(?:¥|￥)?\s*(\d[\d,]*(?:\.\d+)?)\s*(万元?|元|块)/.exec(phrase) ?? [];
    if (!digits) return [];
    // Rounds to whole fen and returns to yuan: 1.5万 is 1.5 * 1,000,000 = 1,500,000 fen, which
    // gives 15000.
    const amount = Math.round(Number(digits.replace(/,/g, '')) * (unit.startsWith('万') ? 1_000_000 : 100)) / 100;
    // The legal suffix is cut from the archive name, so a phrase may use the shorter form. The
    // first row in archive order wins.
    const named = <Row extends { name: string }>(rows: Row[]) =>
      rows.find(row => phrase.includes(row.name.replace(/(有限公司|专业合作社)$/, '')));
    const company = named(companies);
    const account = named(accounts);
    const subject = named(subjects);
    const partner = named(partners);
    const draft: BookkeepingEntryDraft = {
      entryType: types.find(([pattern]) => pattern.test(phrase))?.[1] ?? 'expense',
      amount,
      entryDate: dateIn(phrase),
      ...(company && { companyId: company.id, companyName: company.name }),
      ...(account && { accountId: account.id, accountName: account.name }),
      ...(subject && { subjectCode: subject.code, subjectName: subject.name }),
      ...(partner && { counterpartyId: partner.id, counterpartyName: partner.name }),
      summary: phrase.trim().slice(0, 60),
      voucherUrls: [],
      missingFields: [],
      confidence: partner ? 'high' : 'medium',
    };
    return [withMissing(draft)];
  });
}

function withMissing(draft: BookkeepingEntryDraft): BookkeepingEntryDraft {
  // Only undefined counts as missing, so an amount of 0 would pass. Type and date are not listed
  // because both readers give them a default.
  const wanted = ['amount', 'companyId', 'accountId', 'subjectCode', 'counterpartyName'] as const;
  return { ...draft, missingFields: wanted.filter(field => draft[field] === undefined) };
}

/** Reads vouchers and the user's note. Without a model, only an image's file name is read. */
export async function readVouchers(
  kit: ServerKit,
  urls: string[],
  hint: string,
  known: Known,
  signal: AbortSignal,
): Promise<BookkeepingEntryDraft[]> {
  const files = urls.map(url => readStored(kit, url));
  // A file without readable text contributes its name without the extension, so a telling file
  // name can still produce a draft.
  const texts = files.map(file => documentText(file) || file.name.replace(/\.\w+$/, ''));
  const names = (rows: { name: string }[]) => rows.map(row => row.name).join('、');
  const drafts = await askModel<BookkeepingEntryDraft[]>(
    {
      task: `从凭证和说明中读出每一笔账，只回答 JSON 数组。字段：entryType（income、expense、receivable、payable、advance_receipt 或 advance_payment）、amount（元）、entryDate（YYYY-MM-DD）、counterpartyName、summary、dueDate、accountName、subjectName。今天是 ${beijingDay(Date.now())}。账户：${names(known.accounts)}。科目：${names(known.subjects)}。往来企业：${names(known.partners)}。`,
      text: [hint, ...texts].join('\n'),
      images: files
        .filter(file => file.type.startsWith('image/'))
        .map(file => `data:${file.type};base64,${file.content.toString('base64')}`),
      // The model returns names, not ids, so its answer passes through matchNames before it is
      // used.
      read: text => readModelJson<Partial<BookkeepingEntryDraft>[]>(text).map(draft => matchNames(draft, known)),
      rules: () => draftsIn([hint, ...texts].join('\n'), known),
    },
    signal,
  );
  // Every draft carries all the vouchers, since neither reader records which file an amount came
  // from.
  return drafts.map(draft => ({ ...draft, voucherUrls: urls }));
}

/** Resolves the names that the model read to archive ids. */
function matchNames(read: Partial<BookkeepingEntryDraft>, { accounts, subjects, partners }: Known): BookkeepingEntryDraft {
  // Names must be equal here, unlike the partial match in draftsIn. The prompt lists the archive
  // names for this reason.
  const account = accounts.find(row => row.name === read.accountName);
  const subject = subjects.find(row => row.name === read.subjectName);
  const partner = partners.find(row => row.name === read.counterpartyName);
  // No company is read, so companyId is always reported missing. An amount of 0 or one that is not
  // a number becomes undefined and is reported too. A counterparty unknown to the archives keeps
  // its name but gets no id.
  return withMissing({
    entryType: read.entryType ?? 'expense',
    amount: Number(read.amount) || undefined,
    entryDate: read.entryDate || beijingDay(Date.now()),
    summary: read.summary,
    dueDate: read.dueDate,
    accountId: account?.id,
    accountName: account?.name,
    subjectCode: subject?.code,
    subjectName: subject?.name,
    counterpartyId: partner?.id,
    counterpartyName: read.counterpartyName || undefined,
    voucherUrls: [],
    missingFields: [],
    confidence: 'medium',
  });
}
