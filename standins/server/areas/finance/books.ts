/*
 * Keeps a team's finance entries in three stores, one per source, next to the archives of
 * companies, accounts, subjects and partners that the entries refer to. A request body goes
 * through `book`, which checks it, turns its amount into whole fen and adds the entry to the store
 * that its type selects. `toRow` goes the other way: it turns a stored entry into yuan and looks
 * up company, account and subject names at the moment of reading, while the partner's name is kept
 * in the entry itself. The small parsers at the top throw a `Refusal` on bad input, so they have
 * to run before the first change.
 */
import {
  type BookkeepingEntryBody,
  type BookkeepingEntryType,
  type FinanceEnvelope,
  financeMenuKeys,
  type LedgerEntryRow,
} from '../../../../common/api/finance';
import { multiply, round } from '../../../../common/decimal';
import { applicationAccess } from '../../applicationAccess';
import { company } from '../../company';
import { teamSeeds } from '../../companySeed';
import { Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { blankEntry, type Entry, isIncoming, type Source, sourceOf } from './entries';
import { accountSeeds, companySeeds, firstAccount, firstCompany, partnerSeeds, seedLedger, subjectSeeds } from './seed';

export type Owner = { id: string };

export const entryTypeLabels: Record<BookkeepingEntryType, string> = {
  income: '收入',
  expense: '支出',
  receivable: '应收',
  payable: '应付',
  advance_receipt: '预收',
  advance_payment: '预付',
};

export const yuan = (fen: number) => fen / 100;
export const sum = (entries: Entry[], part: (entry: Entry) => number) => entries.reduce((total, entry) => total + part(entry), 0);
/**
 * What is still unsettled, in fen: 10010 with 3337 settled leaves 6673.
 */
export const open = (entry: Entry) => entry.fen - entry.settledFen;
export const envelope = <Data>(data: Data, total?: number): FinanceEnvelope<Data> => ({ data, ...(total !== undefined && { total }) });
/**
 * An empty string or null counts as no id; `Number` alone would turn both into 0, which would then
 * be looked up as a record.
 */
export const idOf = (value: unknown) => (value === undefined || value === null || value === '' ? null : Number(value));
export const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

export function fenOf(amount: unknown): number {
  // Multiplied as a decimal and rounded to a whole fen: 100.1 becomes 10010, while 0.004 becomes 0
  // and is refused below.
  const fen = Number(round(multiply(String(amount), 100), 0));
  // Past the safe integers, neighbouring amounts can no longer be told apart and sums would stop
  // being exact.
  if (!Number.isSafeInteger(fen)) throw new Refusal(400, '金额过大', 'INVALID_AMOUNT');
  if (!(fen > 0)) throw new Refusal(400, '金额必须大于 0', 'INVALID_AMOUNT');
  return fen;
}

export function dateOf(value: unknown, title: string): string {
  const text = textOf(value);
  // The fixed width matters: `toRow` strips the dashes for the serial number, and documents take
  // their month from the first seven characters.
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) throw new Refusal(400, `请填写${title}`, 'INVALID_DATE');
  return text;
}

/**
 * `settings` is left out because it is one of the `grantingMenus` below, whose holders may hand
 * out menus to others.
 */
const accountantMenus = ['quickentry', 'journal', 'dashboard', 'report', 'receivablepayable', 'advancepayment'];
const seededGrants = { 谢慧敏: [...accountantMenus, 'settings'], 袁梦: accountantMenus };

/** Each team's entries and archives, and `book`, the only function that adds an entry. */
export function openBooks(kit: ServerKit) {
  const access = applicationAccess(kit, 'finance', '财务管理', financeMenuKeys, {
    seededGrants,
    grantingMenus: ['settings', 'permission'],
  });
  const archive = <Row extends { id: number }>(name: string, title: string, seeds: Row[], first?: (team: Owner) => Row) =>
    teamRecords<Row>(kit, `finance-${name}`, title, {
      numbered: true,
      // A copy, so that changing a stored record cannot alter the seed constants of the module.
      seed: () => structuredClone(seeds),
      // Any team but the first gets one record of its own where `first` is given, as for companies
      // and accounts, and otherwise an empty list.
      start: team => (first && team.id !== teamSeeds[0].id ? [first(team)] : []),
    });
  const companies = archive('companies', '公司主体', companySeeds, team =>
    firstCompany(company(kit).teams.find(({ id }) => id === team.id)?.name),
  );
  const accounts = archive('accounts', '银行账户', accountSeeds, firstAccount);
  const subjects = archive('subjects', '会计科目', subjectSeeds);
  const partners = archive('partners', '往来企业', partnerSeeds);
  // Wrapped in a function, so that the ledger is built when a store asks for its seed and not
  // before.
  const seeds = (source: Source) => () => seedLedger().entries[source];
  const books = {
    journal: teamRecords<Entry>(kit, 'finance-journal', '流水', { numbered: true, seed: seeds('journal') }),
    accrual: teamRecords<Entry>(kit, 'finance-accruals', '应收应付单', { numbered: true, seed: seeds('accrual') }),
    advance: teamRecords<Entry>(kit, 'finance-advances', '预收预付单', { numbered: true, seed: seeds('advance') }),
  };
  // The cast holds because the keys of `books` are the values of `Source`; a new source needs a
  // store above and a branch in `sourceOf`.
  const sources = Object.keys(books) as Source[];

  function toRow(team: Owner, source: Source, entry: Entry): LedgerEntryRow {
    // What is named here does not reach the row through `...shown`. A field added to `Entry` is
    // sent out with the row unless it is named here too.
    const { fen, settledFen, settlementId: _settlement, remark: _remark, businessNo, ...shown } = entry;
    // A record that is not found gives an empty name. Without a business number the serial is
    // built from source, date and id: accrual 12 of 2026-03-07 becomes AC202603070012.
    return {
      ...shown,
      source,
      entryTypeLabel: entryTypeLabels[entry.entryType],
      amount: yuan(fen),
      ...(source !== 'journal' && { settledAmount: yuan(settledFen), openAmount: yuan(open(entry)) }),
      settleStatus: settledFen === 0 ? 'none' : open(entry) > 0 ? 'partial' : 'settled',
      companyName: companies.all(team).find(row => row.id === entry.companyId)?.name ?? '',
      accountName: accounts.all(team).find(row => row.id === entry.accountId)?.name ?? '',
      subjectName: subjects.all(team).find(row => row.code === entry.subjectCode)?.name ?? '',
      serialNo: businessNo || `${source.slice(0, 2).toUpperCase()}${entry.entryDate.replace(/-/g, '')}${String(entry.id).padStart(4, '0')}`,
      voucherCount: entry.voucherUrls.length,
    };
  }

  // Newest first by time of creation, not by entry date. The times are ISO text of one width, so
  // comparing text compares times.
  const allRows = (team: Owner) =>
    sources
      .flatMap(source => books[source].all(team).map(entry => toRow(team, source, entry)))
      .sort((one, other) => other.createdAt.localeCompare(one.createdAt));

  /** The stored name of a partner; an unknown one becomes a new partner. */
  function partnerName(team: Owner, id: unknown, typed: unknown, type: BookkeepingEntryType): string {
    // A given id wins, and the typed name is then ignored.
    if (idOf(id) !== null) return partners.find(team, Number(id)).name;
    const name = textOf(typed);
    // An empty name adds no partner and leaves the entry without a counterparty.
    if (name && !partners.all(team).some(partner => partner.name === name))
      partners.add(team, { name, type: isIncoming(type) ? 'customer' : 'service_supplier' });
    return name;
  }

  /** Checks everything before anything is changed, so that a refused entry leaves nothing behind. */
  function book(team: Owner, body: Partial<BookkeepingEntryBody>, more: Partial<Entry> = {}): LedgerEntryRow {
    const { entryType } = body;
    // The label table doubles as the list of known types.
    if (!entryType || !entryTypeLabels[entryType]) throw new Refusal(400, '请选择记账类型', 'INVALID_TYPE');
    const fields = {
      entryType,
      fen: fenOf(body.amount),
      entryDate: dateOf(body.entryDate, '日期'),
      companyId: idOf(body.companyId) === null ? null : companies.find(team, Number(body.companyId)).id,
      accountId: idOf(body.accountId) === null ? null : accounts.find(team, Number(body.accountId)).id,
      subjectCode: textOf(body.subjectCode),
      summary: textOf(body.summary),
      dueDate: textOf(body.dueDate),
      paymentTypeName: textOf(body.paymentTypeName),
      voucherUrls: body.voucherUrls ?? [],
    };
    // A cash entry without an account would be missing from every balance.
    if (sourceOf(entryType) === 'journal' && fields.accountId === null) throw new Refusal(400, '请选择银行账户', 'FIELD_REQUIRED');
    // The subject may be left empty; a given code must exist, as rows find the subject's name by
    // it.
    if (fields.subjectCode && !subjects.all(team).some(subject => subject.code === fields.subjectCode))
      throw new Refusal(400, '会计科目不存在', 'SUBJECT_NOT_FOUND');
    // May add a partner, so it follows the checks above; a refusal after it would leave a partner
    // without an entry.
    const counterpartyName = partnerName(team, body.counterpartyId, body.counterpartyName, entryType);
    const source = sourceOf(entryType);
    // `more` comes last, so that it can set what is not read from the body, such as `entrySource`
    // and `remark`.
    const entry = { ...blankEntry, ...fields, counterpartyName, createdAt: new Date().toISOString(), ...more };
    return toRow(team, source, books[source].add(team, entry));
  }

  /** Whether an entry of any kind refers to a record. */
  const isUsed = (team: Owner, refers: (entry: Entry) => boolean) => sources.some(source => books[source].all(team).some(refers));

  return { access, companies, accounts, subjects, partners, books, sources, toRow, allRows, book, isUsed };
}
export type Books = ReturnType<typeof openBooks>;
