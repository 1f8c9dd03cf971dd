import type { AccountSubject, BookkeepingEntryBody, BookkeepingEntryDraft, BookkeepingEntryType, BookkeepingOptions } from '../../api';
import { accountStorage, readNumber } from '../../kit';

export const BOOKKEEPING_ENTRY_TYPES = [
  { key: 'income', label: '收入', hint: '钱已经到账了', tone: 'income' },
  { key: 'expense', label: '支出', hint: '钱已经付出去了', tone: 'expense' },
  { key: 'receivable', label: '应收', hint: '货已发／活已干，钱还没收', tone: 'income' },
  { key: 'payable', label: '应付', hint: '东西已收到，钱还没付', tone: 'expense' },
  { key: 'advance_receipt', label: '预收', hint: '先收了钱，还没交付', tone: 'income' },
  { key: 'advance_payment', label: '预付', hint: '先付了钱，还没收到货', tone: 'expense' },
] as const;

export const getEntryTypeMeta = (key?: string) => BOOKKEEPING_ENTRY_TYPES.find(type => type.key === key) ?? BOOKKEEPING_ENTRY_TYPES[1];
const isIncome = (key?: string) => getEntryTypeMeta(key).tone === 'income';
export const amountColor = (key?: string) => (isIncome(key) ? '#D92D20' : '#1F9254');
export const amountSign = (key?: string) => (isIncome(key) ? '+' : '−');
/** Receivables, payables and advances have a due date; cash entries don't. */
export const hasDueDate = (key?: string) => !!key && key !== 'income' && key !== 'expense';

export const noOptions: BookkeepingOptions = { companies: [], accounts: [], subjects: [], paymentTypes: [], partners: [] };

const pickFields = [
  'entryType',
  'companyId',
  'companyName',
  'accountId',
  'accountName',
  'subjectCode',
  'subjectName',
  'counterpartyId',
  'counterpartyName',
] as const;
/** The choices of the last booked entry, used to prefill the next one. */
type QuickEntryLastPick = Partial<Pick<BookkeepingEntryBody, (typeof pickFields)[number]>>;
const lastPickKey = 'finance.quickEntry.lastPick';

const loadLastPick = (): QuickEntryLastPick => accountStorage().get<QuickEntryLastPick | null>(lastPickKey, null) ?? {};
export const saveLastPick = (body: QuickEntryLastPick) =>
  accountStorage().set(lastPickKey, Object.fromEntries(pickFields.map(field => [field, body[field]])));

/** Without a date, which means the current day. */
export const newManualDraft = (entryType: BookkeepingEntryType, voucherUrls: string[] = []): BookkeepingEntryDraft => ({
  entryType,
  entryDate: '',
  voucherUrls,
  missingFields: [],
  confidence: 'high',
});

const subjectOf = ({ code, name }: AccountSubject) => ({ subjectCode: code, subjectName: name });

/**
 * Fills what is empty from the last pick. Names come from the records, which may have been renamed since. An income and an expense share no
 * subject, and what a voucher doesn't say about its subject and partner is unknown, so a read draft takes neither.
 */
function applyLastPick(
  draft: BookkeepingEntryDraft,
  { companies, accounts, subjects, partners }: BookkeepingOptions,
  isRead: boolean,
): BookkeepingEntryDraft {
  const last = loadLastPick();
  const isAlike = !isRead && last.entryType && isIncome(last.entryType) === isIncome(draft.entryType);
  const company = !draft.companyId && companies.find(({ id }) => id === last.companyId);
  const account = !draft.accountId && accounts.find(({ id }) => id === last.accountId);
  const subject = isAlike && !draft.subjectCode && subjects.find(({ code }) => code === last.subjectCode);
  // A partner that was typed before the archive had loaded may be a known one.
  const partner = draft.counterpartyName
    ? !draft.counterpartyId && partners.find(({ name }) => name === draft.counterpartyName)
    : !isRead && partners.find(({ id }) => id === last.counterpartyId);
  return {
    ...draft,
    ...(company && { companyId: company.id, companyName: company.name }),
    ...(account && { accountId: account.id, accountName: account.name }),
    ...(subject && subjectOf(subject)),
    ...(partner && { counterpartyId: partner.id, counterpartyName: partner.name }),
  };
}

/** Selects the only option of each field that has exactly one. */
function applySingleOptionDefaults(
  draft: BookkeepingEntryDraft,
  { companies, accounts, subjects }: BookkeepingOptions,
): BookkeepingEntryDraft {
  const [company] = !draft.companyId && companies.length === 1 ? companies : [];
  const [account] = !draft.accountId && accounts.length === 1 ? accounts : [];
  const [subject] = !draft.subjectCode && subjects.length === 1 ? subjects : [];
  return {
    ...draft,
    ...(company && { companyId: company.id, companyName: company.name }),
    ...(account && { accountId: account.id, accountName: account.name }),
    ...(subject && subjectOf(subject)),
  };
}

/** Fills the empty fields of a draft that the user types or that the AI has read (`isRead`). */
export const prefill = (draft: BookkeepingEntryDraft, options: BookkeepingOptions, isRead = false) =>
  applySingleOptionDefaults(applyLastPick(draft, options, isRead), options);

/** Merges a change. A draft that turns from an income into an expense, or back, loses its subject. */
export function changeDraft(
  draft: BookkeepingEntryDraft,
  change: Partial<BookkeepingEntryDraft>,
  options: BookkeepingOptions,
  isRead = false,
): BookkeepingEntryDraft {
  const next = { ...draft, ...change };
  if (isIncome(next.entryType) === isIncome(draft.entryType)) return next;
  return prefill({ ...next, subjectCode: undefined, subjectName: undefined }, options, isRead);
}

/** The missing fields that still block booking. Until the options are known, whatever they may offer is required. */
export function listMissingDraftFields(draft: BookkeepingEntryDraft, options?: BookkeepingOptions): string[] {
  const isOffered = (list: 'companies' | 'accounts' | 'subjects') => !options || options[list].length > 0;
  const rules: [missing: boolean, label: string][] = [
    [!draft.entryType, '记账类型'],
    [!(Number(draft.amount) > 0), '金额'],
    [!draft.entryDate, '日期'],
    [isOffered('companies') && !draft.companyId, '公司主体'],
    [isOffered('accounts') && !draft.accountId, '银行账户'],
    [isOffered('subjects') && !draft.subjectCode, '会计科目'],
    [!draft.counterpartyName, '往来企业'],
  ];
  return rules.filter(([missing]) => missing).map(([, label]) => label);
}

export function draftToEntryBody({
  missingFields: _missing,
  confidence: _confidence,
  ...body
}: BookkeepingEntryDraft): BookkeepingEntryBody {
  return body;
}

/**
 * Cleans a typed amount to digits, one dot and two decimals. Text with other characters, or with a dot after whole decimals, which may
 * stand between thousands, is kept for `amountOf` to reject.
 */
export function cleanAmount(typed: string): string {
  const plain = typed.normalize('NFKC').replaceAll('。', '.');
  if (/[^\d.]|\.\d\d+\./.test(plain)) return typed;
  const [whole, ...decimals] = plain.split('.');
  return decimals.length ? `${whole}.${decimals.join('').slice(0, 2)}` : whole;
}

/** Absent unless the whole text is an amount in yuan and fen. */
export function amountOf(text: string): number | undefined {
  const amount = readNumber(text);
  return amount !== undefined && amount >= 0 && Number(amount.toFixed(2)) === amount ? amount : undefined;
}
