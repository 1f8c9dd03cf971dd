/*
 * Describes the HTTP contract of bookkeeping and finance records: the shapes that come back, the
 * queries and bodies that go out, and the tables that tie both to a method and a path. Responses
 * arrive in one envelope, so callers read the payload from `data`. An entry starts from the
 * options, may be drafted by recognition from vouchers, is booked, and then shows up as a ledger
 * row. Receivables, payables and advances are documents that stay open until settlements,
 * addressed by source type and id, cover their amount.
 */
import { type ApplicationAccess, type ApplicationMember, operation, type PageQuery } from '../contract';

/** Where the finance service lives below the server origin. */
export const financeBase = '/api/enterprise/finance';

/** Every response of the finance service: one record, report or list in `data`; some lists come in `list`. */
export interface FinanceEnvelope<Data> {
  /**
   * The delete operations declare null here, and `listLedgerEntries` nests its own `list` and
   * `total` inside it.
   */
  data: Data;
  total?: number;
  message?: string;
  error?: string;
}

/**
 * `parentCode` refers to another company's `code`, not to its `id`, whereas accounts, entries and
 * documents point to a company by numeric `id`.
 */
export interface FinanceCompany {
  id: number;
  code: string;
  parentCode: string;
  name: string;
  type: string;
  unifiedSocialCreditCode?: string;
  taxNo?: string;
  contact?: string;
  phone?: string;
  address?: string;
  remark?: string;
}

export interface FinanceAccount {
  id: number;
  name: string;
  type: string;
  bankType: string;
  bankName: string;
  accountNo: string;
  /**
   * Null, not absent, when the account has no company, so compare with null rather than looking
   * for a missing key.
   */
  companyId: number | null;
  currency: string;
  remark?: string;
}

/**
 * Comes flat, linked by `parentCode`, or nested through `children`. A recursive walk has to accept
 * nodes without `children`. Entries refer to a subject by `code`, while update and delete address
 * it by `id`.
 */
export interface AccountSubject {
  id: number;
  code: string;
  name: string;
  direction: string;
  parentCode: string;
  remark?: string;
  children?: AccountSubject[];
}

export interface FinancePartner {
  id: number;
  name: string;
  type: string;
  taxNo?: string;
  bankName?: string;
  bankAccount?: string;
}

/** The pages of the finance application, by which menus are granted. */
export const financeMenuKeys = [
  'quickentry',
  'dashboard',
  'journal',
  'report',
  'receivablepayable',
  'receivable',
  'payable',
  'advancepayment',
  'advancereceipt',
  'advancepaymentout',
  'partner',
  'company',
  'account',
  'accountsubject',
  'permission',
  'settings',
] as const;
/**
 * Derived from the array, whose `as const` keeps the literal strings: 'journal' is accepted and an
 * unlisted word is a compile error. Adding a page to the array extends this union as well.
 */
export type FinanceMenuKey = (typeof financeMenuKeys)[number];

/** The pages that the menu `settings` opens besides itself. */
export const financeSettingsKeys = ['company', 'account', 'accountsubject', 'partner', 'permission'] as const;

/**
 * `income` and `expense` are cash entries; the other four create an open amount that is settled
 * later.
 */
export type BookkeepingEntryType = 'income' | 'expense' | 'receivable' | 'payable' | 'advance_receipt' | 'advance_payment';

/**
 * Gives an entry form its choices in one request. `paymentTypes` is untyped, so its elements must
 * be narrowed before a name is taken for `paymentTypeName`.
 */
export interface BookkeepingOptions {
  companies: FinanceCompany[];
  accounts: FinanceAccount[];
  subjects: AccountSubject[];
  paymentTypes: unknown[];
  partners: FinancePartner[];
}

/** What is sent to book one entry. */
export interface BookkeepingEntryBody {
  entryType: BookkeepingEntryType;
  /** Yuan. */
  amount?: number;
  /**
   * Required, like `entryType` and `voucherUrls`; the remaining fields are optional, which lets a
   * draft with gaps use the same shape.
   */
  entryDate: string;
  companyId?: number;
  companyName?: string;
  accountId?: number;
  accountName?: string;
  subjectCode?: string;
  subjectName?: string;
  counterpartyId?: number;
  /** A name without an id becomes a new trading partner. */
  counterpartyName?: string;
  paymentTypeName?: string;
  summary?: string;
  dueDate?: string;
  /**
   * An entry without vouchers sends an empty array, not undefined.
   */
  voucherUrls: string[];
}

/** One entry under confirmation, typed in or read from vouchers. */
export interface BookkeepingEntryDraft extends BookkeepingEntryBody {
  /**
   * This and `confidence` describe the draft and are not part of the booked entry. A draft is
   * still assignable to the body type, so the compiler does not object when they are sent along.
   */
  missingFields: string[];
  confidence: string;
}

/**
 * One row shape covers three kinds of record, so a list key or a selection needs `source` together
 * with `id`: journal 7 and accrual 7 are different rows. Deleting also depends on the kind, as
 * `financeTable` has a separate operation for each.
 */
export interface LedgerEntryRow {
  id: number;
  /** Ids are unique only within one source. */
  source: 'journal' | 'accrual' | 'advance';
  createdAt: string;
  entryDate: string;
  entryType: BookkeepingEntryType;
  entryTypeLabel: string;
  amount: number;
  /** What of a receivable, payable or advance is settled, and what is left; cash entries have neither. */
  settledAmount?: number;
  /**
   * A receivable of 1000 with 400 settled has 600 here and the status `partial`. For cash entries
   * the field is absent, which is different from 0, an amount that is fully settled.
   */
  openAmount?: number;
  settleStatus: 'none' | 'partial' | 'settled';
  /**
   * Null when there is no company, while the booking body expects an absent field. Copying a row
   * into a body therefore means turning null into undefined, here and in `accountId`.
   */
  companyId: number | null;
  companyName: string;
  accountId: number | null;
  accountName: string;
  counterpartyName: string;
  subjectCode: string;
  subjectName: string;
  paymentTypeName: string;
  summary: string;
  dueDate: string;
  serialNo: string;
  entrySource: string;
  voucherCount: number;
  /**
   * Check with `Array.isArray` before iterating: a string also has a `length` and would be walked
   * character by character.
   */
  voucherUrls: string[] | string;
}

export interface MonthlyLedgerReport {
  rows: LedgerEntryRow[];
  /**
   * The keys are in camel case, unlike the entry types: rows of type `advance_receipt` belong to
   * `advanceReceipt`, so an `entryType` cannot index this record directly.
   */
  totals: Record<'income' | 'expense' | 'receivable' | 'payable' | 'advanceReceipt' | 'advancePayment', number>;
  availableMonths: string[];
}

export interface AccountBalanceReport {
  totalBalance: number;
  receivable: number;
  payable: number;
  advanceReceipt: number;
  advancePayment: number;
  /**
   * Summaries rather than `FinanceAccount` records: the identifier is `accountId`, not `id`.
   */
  accounts: {
    accountId: number;
    accountName: string;
    bankName: string;
    accountNo: string;
    currency: string;
    income: number;
    expense: number;
    balance: number;
    txCount: number;
    lastTxDate: string;
  }[];
}

export interface LedgerQuery extends PageQuery {
  startDate?: string;
  endDate?: string;
  /**
   * Query ids are strings, although the records hold numbers; convert before comparing a filter
   * with a row.
   */
  companyId?: string;
  accountId?: string;
  /** The partner's name. */
  counterparty?: string;
  subjectCode?: string;
  /**
   * A plain string, so a misspelt entry type compiles.
   */
  entryType?: string;
}

/** Who may use the finance application. */
export const financeAccessTable = {
  getAccess: operation('GET /api/enterprise/finance/access').takes<undefined>().returns<FinanceEnvelope<ApplicationAccess>>(),
  list: operation('GET /api/enterprise/finance/members').takes<undefined>().returns<FinanceEnvelope<ApplicationMember[]>>(),
  save: operation('PUT /api/enterprise/finance/members')
    .takes<Omit<ApplicationMember, 'id'>>()
    .returns<FinanceEnvelope<ApplicationMember>>(),
  remove: operation('DELETE /api/enterprise/finance/members/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
};

/**
 * Operations with a builder function take positional arguments and place them themselves:
 * `listRecentEntries()` sends a `limit` of 20, and `recognize` puts the addresses and the hint in
 * the body. Recognition returns drafts only; an entry is booked by passing its data to
 * `createEntry`.
 */
export const bookkeepingTable = {
  getOptions: operation('GET /api/enterprise/finance/bookkeeping/options')
    .takes<undefined>()
    .returns<FinanceEnvelope<BookkeepingOptions>>(),
  recognize: operation('POST /api/enterprise/finance/bookkeeping/recognize', (voucherUrls: string[], hint?: string) => ({
    body: { voucherUrls, hint },
  }))
    .unkeyed()
    .returns<FinanceEnvelope<{ drafts?: BookkeepingEntryDraft[] }>>(),
  createEntry: operation('POST /api/enterprise/finance/bookkeeping/entries')
    .takes<BookkeepingEntryBody>()
    .keyed()
    .returns<FinanceEnvelope<LedgerEntryRow>>(),
  importEntries: operation('POST /api/enterprise/finance/bookkeeping/entries/import', (rows: unknown[]) => ({ body: { rows } }))
    .keyed()
    .returns<FinanceEnvelope<unknown>>(),
  listRecentEntries: operation('GET /api/enterprise/finance/bookkeeping/entries', (limit: number = 20) => ({ query: { limit } })).returns<
    FinanceEnvelope<LedgerEntryRow[]>
  >(),
  getAccountBalanceReport: operation('GET /api/enterprise/finance/bookkeeping/reports/account-balance')
    .takes<undefined>()
    .returns<FinanceEnvelope<AccountBalanceReport>>(),
  getMonthlyLedger: operation('GET /api/enterprise/finance/bookkeeping/reports/ledger', (month?: string) => ({ query: { month } })).returns<
    FinanceEnvelope<MonthlyLedgerReport>
  >(),
  listLedgerEntries: operation('GET /api/enterprise/finance/bookkeeping/entries/all')
    .takes<LedgerQuery>()
    .returns<FinanceEnvelope<{ list: LedgerEntryRow[]; total: number }>>(),
};

/**
 * Shared by the lists of companies, accounts, subjects and partners. When nested, a page of 10
 * roots can contain more than 10 records, because descendants come with their root.
 */
export interface ArchiveQuery extends PageQuery {
  search?: string;
  type?: string;
  /** "true": nested, with the roots paged. */
  tree?: string;
}

export interface DocumentQuery extends PageQuery {
  search?: string;
  /**
   * Accruals use `receivable` and `payable`, advances `receipt` and `payment`. Both lists share
   * this loose type, so the compiler does not catch a value meant for the other one.
   */
  direction?: string;
  settleStatus?: string;
}

/**
 * Used to create and update archives and to create accruals and advances. Neither field names nor
 * value types are checked, so callers must match the record type themselves.
 */
type Changes = Record<string, unknown>;

/**
 * The part that accruals and advances have in common. The open amount is not a field here; it
 * follows from the two amounts, as 1000 less 400 settled leaves 600.
 */
export interface FinanceDocument {
  id: number;
  /** The month that it belongs to. */
  period: string;
  amount: number;
  settledAmount: number;
  companyId: number | null;
  accountId: number | null;
  subjectCode: string;
  subjectName: string;
  dueDate: string;
  remark: string;
}

export interface AccrualRecord extends FinanceDocument {
  direction: 'receivable' | 'payable';
  sellerName: string;
  accrualItem: string;
}

/**
 * Covers both directions despite its name: `receipt` for advances received and `payment` for
 * advances paid.
 */
export interface AdvancePayment extends FinanceDocument {
  direction: 'receipt' | 'payment';
  balanceAmount: number;
  counterpartyName: string;
  advanceItem: string;
  businessNo: string;
}

/** Settles part or all of a document's open amount and books the cash entry. */
export interface SettlementBody {
  /**
   * Together with `sourceId` it names the document, since an id alone could match both kinds.
   * Journal rows are excluded because cash entries have nothing to settle.
   */
  sourceType: 'accrual' | 'advance';
  sourceId: number;
  /**
   * With 600 open, settling 200 leaves 400 and settling 600 closes the document.
   */
  settleAmount: number;
  settleDate: string;
  accountId: number;
  subjectCode: string;
  remark: string;
}

/**
 * Does not name its document, so keep track of which one the list was requested for. `direction`
 * has only the accrual words, even in the settlements of an advance. `id` is what
 * `deleteSettlement` expects.
 */
export interface SettlementRow {
  id: number;
  settleDate: string;
  direction: 'receivable' | 'payable';
  accountName: string;
  settleAmount: number;
  counterparty: string;
  remark: string;
}

/** The archives, the documents and their settlements. */
export const financeTable = {
  listCompanies: operation('GET /api/enterprise/finance/companies').takes<ArchiveQuery>().returns<FinanceEnvelope<FinanceCompany[]>>(),
  createCompany: operation('POST /api/enterprise/finance/companies').takes<Changes>().keyed().returns<FinanceEnvelope<FinanceCompany>>(),
  updateCompany: operation('PUT /api/enterprise/finance/companies/:id').takes<Changes>().returns<FinanceEnvelope<FinanceCompany>>(),
  deleteCompany: operation('DELETE /api/enterprise/finance/companies/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
  listAccounts: operation('GET /api/enterprise/finance/accounts').takes<ArchiveQuery>().returns<FinanceEnvelope<FinanceAccount[]>>(),
  createAccount: operation('POST /api/enterprise/finance/accounts').takes<Changes>().keyed().returns<FinanceEnvelope<FinanceAccount>>(),
  updateAccount: operation('PUT /api/enterprise/finance/accounts/:id').takes<Changes>().returns<FinanceEnvelope<FinanceAccount>>(),
  deleteAccount: operation('DELETE /api/enterprise/finance/accounts/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
  listSubjects: operation('GET /api/enterprise/finance/account-subjects')
    .takes<ArchiveQuery>()
    .returns<FinanceEnvelope<AccountSubject[]>>(),
  createSubject: operation('POST /api/enterprise/finance/account-subjects')
    .takes<Changes>()
    .keyed()
    .returns<FinanceEnvelope<AccountSubject>>(),
  updateSubject: operation('PUT /api/enterprise/finance/account-subjects/:id').takes<Changes>().returns<FinanceEnvelope<AccountSubject>>(),
  deleteSubject: operation('DELETE /api/enterprise/finance/account-subjects/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
  listPartners: operation('GET /api/enterprise/finance/partners').takes<ArchiveQuery>().returns<FinanceEnvelope<FinancePartner[]>>(),
  createPartner: operation('POST /api/enterprise/finance/partners').takes<Changes>().keyed().returns<FinanceEnvelope<FinancePartner>>(),
  updatePartner: operation('PUT /api/enterprise/finance/partners/:id').takes<Changes>().returns<FinanceEnvelope<FinancePartner>>(),
  deletePartner: operation('DELETE /api/enterprise/finance/partners/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),

  deleteJournalEntry: operation('DELETE /api/enterprise/finance/fund/fund-journal/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
  listAccruals: operation('GET /api/enterprise/finance/accrual-records').takes<DocumentQuery>().returns<FinanceEnvelope<AccrualRecord[]>>(),
  createAccrual: operation('POST /api/enterprise/finance/accrual-records')
    .takes<Changes>()
    .keyed()
    .returns<FinanceEnvelope<AccrualRecord>>(),
  deleteAccrual: operation('DELETE /api/enterprise/finance/accrual-records/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
  listAccrualSettlements: operation('GET /api/enterprise/finance/accrual-records/:id/settlements')
    .takes<undefined>()
    .returns<FinanceEnvelope<SettlementRow[]>>(),
  listAdvances: operation('GET /api/enterprise/finance/advance-payments')
    .takes<DocumentQuery>()
    .returns<FinanceEnvelope<AdvancePayment[]>>(),
  createAdvance: operation('POST /api/enterprise/finance/advance-payments')
    .takes<Changes>()
    .keyed()
    .returns<FinanceEnvelope<AdvancePayment>>(),
  deleteAdvance: operation('DELETE /api/enterprise/finance/advance-payments/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
  listAdvanceSettlements: operation('GET /api/enterprise/finance/advance-payments/:id/settlements')
    .takes<undefined>()
    .returns<FinanceEnvelope<SettlementRow[]>>(),
  createSettlement: operation('POST /api/enterprise/finance/settlements')
    .takes<SettlementBody>()
    .books({ record: ['sourceType', 'sourceId'] })
    .returns<FinanceEnvelope<SettlementRow>>(),
  deleteSettlement: operation('DELETE /api/enterprise/finance/settlements/:id').takes<undefined>().returns<FinanceEnvelope<null>>(),
};
