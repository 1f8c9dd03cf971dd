/*
 * Keeps a team's books: archives, entries, settlements of open documents, and reports drawn from
 * them. Each new entry passes through book, which checks the body, picks the journal, accrual or
 * advance book from the entry type and returns a ledger row. Settling a document books the moved
 * money in the journal, stores a settlement that links the two and raises the document's settled
 * amount; deleting the settlement undoes all three. Amounts enter and leave in yuan but are stored
 * and added up in fen. The bookkeeping and archive handlers take their team from access.enter.
 */
import {
  type AccountBalanceReport,
  type AccountSubject,
  type AccrualRecord,
  type AdvancePayment,
  type BookkeepingEntryBody,
  type BookkeepingEntryType,
  bookkeepingTable,
  type FinanceAccount,
  type FinanceCompany,
  type FinanceEnvelope,
  type FinancePartner,
  financeAccessTable,
  financeMenuKeys,
  financeTable,
  type LedgerEntryRow,
  type SettlementBody,
  type SettlementRow,
} from '../../../common/api/finance';
import { applicationAccess } from '../applicationAccess';
import type { Caller } from '../company';
import { type Area, type OperationCall, Refusal } from '../kit';
import { matches, pageOf } from '../paging';
import { teamRecords } from '../teamRecords';
import { readVouchers } from './financeReading';
import { accountSeeds, companySeeds, entrySeeds, partnerSeeds, subjectSeeds } from './financeSeed';

type Owner = { id: string };
/**
 * Names the book that holds an entry: journal, accrual or advance. Entry ids are counted per book,
 * so an id identifies an entry only together with its source.
 */
type Source = LedgerEntryRow['source'];

/** One entry as it is kept. Money is whole fen, so that sums stay exact. */
interface Entry {
  id: number;
  entryType: BookkeepingEntryType;
  fen: number;
  /**
   * The part of fen already settled. settle raises it and never lets it pass fen; deleteSettlement
   * lowers it again.
   */
  settledFen: number;
  /**
   * Text in the form YYYY-MM-DD, so comparing or sorting it as text follows the calendar, and its
   * first seven characters are the month.
   */
  entryDate: string;
  createdAt: string;
  companyId: number | null;
  accountId: number | null;
  /**
   * Entries refer to a subject by code and to a partner by name, not by id. A change of either key
   * therefore has to be refused or carried into the entries.
   */
  subjectCode: string;
  counterpartyName: string;
  paymentTypeName: string;
  summary: string;
  dueDate: string;
  entrySource: string;
  voucherUrls: string[];
  remark: string;
  /** The settlement that booked it. */
  settlementId?: number;
}

/**
 * Ties a document to the journal entry that records its money. Both ids are needed to undo the
 * settlement, and fen says by how much to open the document again.
 */
interface Settlement {
  id: number;
  sourceType: 'accrual' | 'advance';
  /**
   * Looked up in the book that sourceType names; the same number may also exist in the other book.
   */
  sourceId: number;
  journalId: number;
  fen: number;
  settleDate: string;
  accountId: number;
  remark: string;
}

export const entryTypeLabels: Record<BookkeepingEntryType, string> = {
  income: '收入',
  expense: '支出',
  receivable: '应收',
  payable: '应付',
  advance_receipt: '预收',
  advance_payment: '预付',
};
/**
 * Decides the direction of money for all six types: a settled receivable or advance receipt
 * becomes income, the other two document types become expense.
 */
const isIncoming = (type: BookkeepingEntryType) => ['income', 'receivable', 'advance_receipt'].includes(type);
/**
 * Two types share each book: income and expense go to the journal, receivable and payable to
 * accrual, and both advance types to advance.
 */
const sourceOf = (type: BookkeepingEntryType): Source =>
  type === 'income' || type === 'expense' ? 'journal' : type === 'receivable' || type === 'payable' ? 'accrual' : 'advance';

const yuan = (fen: number) => fen / 100;
const sum = (entries: Entry[], part: (entry: Entry) => number) => entries.reduce((total, entry) => total + part(entry), 0);
/**
 * What is still unsettled, in fen. A document of 100000 fen with 40000 settled has 60000 open.
 */
const open = (entry: Entry) => entry.fen - entry.settledFen;
/**
 * The total is left out when it is not given, but a total of 0 is kept, because the test is
 * against undefined and not for truth.
 */
const envelope = <Data>(data: Data, total?: number): FinanceEnvelope<Data> => ({ data, ...(total !== undefined && { total }) });
/**
 * Turns an id from a form or query into a number. Undefined, null and the empty text mean "no
 * reference" and give null, where Number('') would give 0.
 */
const idOf = (value: unknown) => (value === undefined || value === null || value === '' ? null : Number(value));
/**
 * Anything that is not text counts as empty, so callers can test for a missing field by truth
 * alone.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

function fenOf(amount: unknown): number {
  // Rounding removes the binary error of the product: 19.99 * 100 is 1998.9999999999998 and
  // becomes 1999.
  const fen = Math.round(Number(amount) * 100);
  // Written as a negation so that NaN, from missing or unreadable amounts, is refused along with
  // zero and negatives. 0.004 is refused too, as it rounds to 0 fen.
  if (!(fen > 0)) throw new Refusal(400, '金额必须大于 0', 'INVALID_AMOUNT');
  return fen;
}

/**
 * Checks the shape YYYY-MM-DD that the date filters and month prefixes depend on. The title goes
 * into the message, so the caller names the field as the user knows it.
 */
function dateOf(value: unknown, title: string): string {
  const text = textOf(value);
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) throw new Refusal(400, `请填写${title}`, 'INVALID_DATE');
  return text;
}

/** Bookkeeping: the archives, entries of six kinds, their settlements and reports. */
export const finance: Area = kit => {
  const access = applicationAccess(kit, 'finance', '财务管理', financeMenuKeys);
  const numbered = { numbered: true };
  const companies = teamRecords<FinanceCompany>(kit, 'finance-companies', '公司主体', {
    ...numbered,
    // A fresh copy each time, because records are edited after seeding and the edits must not
    // reach the shared seed constants. The three archives below do the same.
    seed: () => structuredClone(companySeeds),
  });
  const accounts = teamRecords<FinanceAccount>(kit, 'finance-accounts', '银行账户', {
    ...numbered,
    seed: () => structuredClone(accountSeeds),
  });
  const subjects = teamRecords<AccountSubject>(kit, 'finance-subjects', '会计科目', {
    ...numbered,
    seed: () => structuredClone(subjectSeeds),
  });
  const partners = teamRecords<FinancePartner>(kit, 'finance-partners', '往来企业', {
    ...numbered,
    seed: () => structuredClone(partnerSeeds),
  });
  const settlements = teamRecords<Settlement>(kit, 'finance-settlements', '核销记录', numbered);
  // Returns a seed function for one book: it keeps the entries that belong there, fills their gaps
  // from blankEntry and numbers them from 1. Filtering comes before numbering, so each book has
  // its own run of ids.
  const seeds = (source: Source) => () =>
    entrySeeds()
      .filter(entry => sourceOf(entry.entryType) === source)
      .map((entry, index) => ({ ...blankEntry, ...entry, id: index + 1 }));
  const books = {
    journal: teamRecords<Entry>(kit, 'finance-journal', '流水', { ...numbered, seed: seeds('journal') }),
    accrual: teamRecords<Entry>(kit, 'finance-accruals', '应收应付单', { ...numbered, seed: seeds('accrual') }),
    advance: teamRecords<Entry>(kit, 'finance-advances', '预收预付单', { ...numbered, seed: seeds('advance') }),
  };
  // Follows the key order of books. It is the list that allRows, isUsed and updatePartner walk, so
  // a book added above is covered by all three.
  const sources = Object.keys(books) as Source[];

  // Builds the outward form of an entry: fen become yuan, references become names and the settle
  // status is derived. A reference that matches no record gives an empty name.
  function toRow(team: Owner, source: Source, entry: Entry): LedgerEntryRow {
    // settlementId and remark are taken out here so that the spread below does not pass them on;
    // fen and settledFen are replaced by yuan amounts.
    const { fen, settledFen, settlementId: _settlement, remark: _remark, ...shown } = entry;
    return {
      ...shown,
      source,
      entryTypeLabel: entryTypeLabels[entry.entryType],
      amount: yuan(fen),
      settledAmount: yuan(settledFen),
      openAmount: yuan(open(entry)),
      settleStatus: settledFen === 0 ? 'none' : open(entry) > 0 ? 'partial' : 'settled',
      companyName: companies.all(team).find(row => row.id === entry.companyId)?.name ?? '',
      accountName: accounts.all(team).find(row => row.id === entry.accountId)?.name ?? '',
      subjectName: subjects.all(team).find(row => row.code === entry.subjectCode)?.name ?? '',
      serialNo: `${source.slice(0, 2).toUpperCase()}${entry.entryDate.replace(/-/g, '')}${String(entry.id).padStart(4, '0')}`,
      voucherCount: entry.voucherUrls.length,
    };
  }

  // Merges the three books, newest first by creation time and not by entry date. Rows with equal
  // times keep the order of sources, since the sort is stable.
  const allRows = (team: Owner) =>
    sources
      .flatMap(source => books[source].all(team).map(entry => toRow(team, source, entry)))
      .sort((one, other) => other.createdAt.localeCompare(one.createdAt));

  /** The stored name of a partner; an unknown one becomes a new partner. */
  function partnerName(team: Owner, id: unknown, typed: unknown, type: BookkeepingEntryType): string {
    // A given id wins over a typed name, and the stored spelling is what the entry keeps.
    if (idOf(id) !== null) return partners.find(team, Number(id)).name;
    const name = textOf(typed);
    // An empty name adds no partner. The new partner's type follows the money: an unknown name on
    // an income entry becomes a customer, on a payable a service supplier.
    if (name && !partners.all(team).some(partner => partner.name === name))
      partners.add(team, { name, type: isIncoming(type) ? 'customer' : 'service_supplier' });
    return name;
  }

  /** Checks everything before anything is changed, so that a refused entry leaves nothing behind. */
  function book(team: Owner, body: Partial<BookkeepingEntryBody>, more: Partial<Entry> = {}): LedgerEntryRow {
    const { entryType } = body;
    // The label table doubles as the list of permitted types at run time, since the body comes
    // from a request and its declared type proves nothing.
    if (!entryType || !entryTypeLabels[entryType]) throw new Refusal(400, '请选择记账类型', 'INVALID_TYPE');
    // Each value here is checked or normalised while the object is built, and none of these steps
    // adds a record. Company and account are looked up, so the entry stores the id of a found
    // record.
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
    // A subject is optional, but a code that is given must exist in the team's archive.
    if (fields.subjectCode && !subjects.all(team).some(subject => subject.code === fields.subjectCode))
      throw new Refusal(400, '会计科目不存在', 'SUBJECT_NOT_FOUND');
    // Has to come after the checks above, because it may add a partner; an earlier call would
    // leave that partner behind when the entry is refused.
    const counterpartyName = partnerName(team, body.counterpartyId, body.counterpartyName, entryType);
    const source = sourceOf(entryType);
    // Later spreads win: more overrides the default source 'quick_entry' and brings in the remark
    // of a manually created document.
    const entry = { ...blankEntry, ...fields, counterpartyName, createdAt: new Date().toISOString(), ...more };
    return toRow(team, source, books[source].add(team, entry));
  }

  // Passes the grants through to applicationAccess and only wraps the answers. Removal answers
  // with null data.
  kit.serve(financeAccessTable, {
    getAccess: call => envelope(access.access(call)),
    list: call => envelope(access.list(call)),
    save: call => envelope(access.save(call)),
    remove(call) {
      access.remove(call);
      return envelope(null);
    },
  });

  kit.serve(bookkeepingTable, {
    getOptions(call) {
      const { team } = access.enter(call);
      return envelope({
        companies: companies.all(team),
        accounts: accounts.all(team),
        subjects: subjects.all(team),
        paymentTypes: [],
        partners: partners.all(team),
      });
    },
    // Reads vouchers into drafts with the team's archives at hand. This handler books nothing; a
    // draft becomes an entry when it is sent to createEntry or importEntries.
    async recognize(call) {
      const { team } = access.enter(call, 'quickentry');
      const known = {
        companies: companies.all(team),
        accounts: accounts.all(team),
        subjects: subjects.all(team),
        partners: partners.all(team),
      };
      const { voucherUrls = [], hint = '' } = call.body ?? {};
      return envelope({ drafts: await readVouchers(kit, voucherUrls, hint, known, call.signal) });
    },
    createEntry: call => envelope(book(access.enter(call, 'quickentry').team, call.body ?? {})),
    importEntries(call) {
      const { team } = access.enter(call, 'quickentry');
      const rows = (call.body?.rows ?? []) as Partial<BookkeepingEntryBody>[];
      // Imported rows take the same path as a single entry, with the same checks and partner
      // handling; only the source differs.
      return envelope({ imported: rows.map(row => book(team, row, { entrySource: 'bank_import' })).length });
    },
    // A missing, zero or unreadable limit falls back to 20, as both NaN and 0 are falsy.
    listRecentEntries: call => envelope(allRows(access.enter(call).team).slice(0, Number(call.filters.limit) || 20)),
    listLedgerEntries(call) {
      const { team } = access.enter(call, 'journal');
      // Filters arrive as text, hence the String() around ids below. An empty filter is skipped,
      // both dates are inclusive, and the counterparty must match the whole name.
      const { startDate, endDate, companyId, accountId, counterparty, subjectCode, entryType } = call.filters;
      const found = allRows(team)
        .filter(row => (!startDate || row.entryDate >= startDate) && (!endDate || row.entryDate <= endDate))
        .filter(row => (!companyId || String(row.companyId) === companyId) && (!accountId || String(row.accountId) === accountId))
        .filter(row => (!subjectCode || row.subjectCode === subjectCode) && (!entryType || row.entryType === entryType))
        .filter(row => !counterparty || row.counterpartyName === counterparty);
      const { items, total } = pageOf(found, call);
      return envelope({ list: items, total });
    },
    getMonthlyLedger(call) {
      const { team } = access.enter(call, 'report');
      const rows = allRows(team);
      // Months such as 2024-03 sort correctly as text, so the reversed list starts with the latest
      // one.
      const availableMonths = [...new Set(rows.map(row => row.entryDate.slice(0, 7)))].sort().reverse();
      // Without a requested month the latest one with entries is shown. A team with no entries
      // gets an empty month, no rows and totals of 0.
      const month = call.filters.month ?? availableMonths[0] ?? '';
      // Sums one type within the month. The caller chooses what to add: the full amount for the
      // journal, the open part for documents. A receivable of 1000 with 400 settled adds 600 here,
      // while the 400 counts as income in the month it was settled.
      const inMonth = (source: Source, type: BookkeepingEntryType, part: (entry: Entry) => number) =>
        yuan(
          sum(
            books[source].all(team).filter(entry => entry.entryType === type && entry.entryDate.startsWith(month)),
            part,
          ),
        );
      return envelope({
        rows: rows.filter(row => row.entryDate.startsWith(month)),
        totals: {
          income: inMonth('journal', 'income', entry => entry.fen),
          expense: inMonth('journal', 'expense', entry => entry.fen),
          receivable: inMonth('accrual', 'receivable', open),
          payable: inMonth('accrual', 'payable', open),
          advanceReceipt: inMonth('advance', 'advance_receipt', open),
          advancePayment: inMonth('advance', 'advance_payment', open),
        },
        availableMonths,
      });
    },
    getAccountBalanceReport: call => envelope(balances(access.enter(call, 'dashboard').team)),
  });

  function balances(team: Owner): AccountBalanceReport {
    // Balances rest on the journal alone, because documents are claims and not money that moved.
    const moved = books.journal.all(team);
    const openOf = (source: Source, type: BookkeepingEntryType) =>
      yuan(
        sum(
          books[source].all(team).filter(entry => entry.entryType === type),
          open,
        ),
      );
    // Subtracting whatever is not income is correct only because the journal holds no types
    // besides income and expense.
    const signed = (entry: Entry) => (entry.entryType === 'income' ? entry.fen : -entry.fen);
    return {
      totalBalance: yuan(sum(moved, signed)),
      receivable: openOf('accrual', 'receivable'),
      payable: openOf('accrual', 'payable'),
      advanceReceipt: openOf('advance', 'advance_receipt'),
      advancePayment: openOf('advance', 'advance_payment'),
      accounts: accounts.all(team).map(({ id, name, bankName, accountNo, currency }) => {
        // An account without entries still gets a line, with sums of 0 and an empty last date.
        const own = moved.filter(entry => entry.accountId === id);
        const of = (type: BookkeepingEntryType) =>
          yuan(
            sum(
              own.filter(entry => entry.entryType === type),
              entry => entry.fen,
            ),
          );
        return {
          accountId: id,
          accountName: name,
          bankName,
          accountNo,
          currency,
          income: of('income'),
          expense: of('expense'),
          balance: yuan(sum(own, signed)),
          txCount: own.length,
          lastTxDate:
            own
              .map(entry => entry.entryDate)
              .sort()
              .at(-1) ?? '',
        };
      }),
    };
  }

  /** Whether an entry of any kind refers to a record. */
  const isUsed = (team: Owner, refers: (entry: Entry) => boolean) => sources.some(source => books[source].all(team).some(refers));

  function refuseUsed(used: boolean, title: string) {
    if (used) throw new Refusal(409, `${title}已有账目，不能删除`, 'IN_USE');
  }

  function named(body: Record<string, unknown> | undefined): Record<string, unknown> & { name: string } {
    // The trimmed name replaces the one sent, and a missing body is refused like an empty name.
    const name = textOf(body?.name);
    if (!name) throw new Refusal(400, '请填写名称', 'FIELD_REQUIRED');
    return { ...body, name };
  }

  type Listing = OperationCall<{ query: { search?: string; type?: string } }>;
  // Shared search and paging for the flat lists. Type must match exactly; the search runs over the
  // name plus whatever columns texts supplies. Filtering precedes paging so that pages are cut
  // from the matches.
  function listing<Row extends { name: string; type?: string }>(rows: Row[], call: Listing, texts: (row: Row) => unknown[]) {
    const { search, type } = call.filters;
    const { items, total } = pageOf(
      rows.filter(row => (!type || row.type === type) && matches(search, row.name, ...texts(row))),
      call,
    );
    return envelope(items, total);
  }

  /** The subjects below a code, nested. A subject whose parent is unknown is a root. */
  function nest(all: AccountSubject[], parentCode = ''): AccountSubject[] {
    // The identity test lets a subject that names itself as parent count as a root; the filter
    // below then keeps it from being its own child, which would recurse forever.
    const isRoot = (subject: AccountSubject) => !all.some(other => other.code === subject.parentCode && other !== subject);
    return all
      .filter(subject => (parentCode ? subject.parentCode === parentCode && subject.code !== parentCode : isRoot(subject)))
      .map(subject => {
        // With 1001 and 100101 below it, the first call picks 1001 as root, the second finds
        // 100101, and the third finds nothing, so 100101 gets no children key. Parents are copied,
        // which keeps children out of the stored records.
        const children = nest(all, subject.code);
        return children.length > 0 ? { ...subject, children } : subject;
      });
  }

  // Touches companyId only when it was sent, so an update without it does not clear the link. An
  // empty choice becomes null and '3' becomes 3.
  const cleanAccount = (body: Record<string, unknown>) => ({ ...body, ...('companyId' in body && { companyId: idOf(body.companyId) }) });

  kit.serve(financeTable, {
    listCompanies: call => listing(companies.all(access.enter(call).team), call, row => [row.code, row.taxNo]),
    createCompany(call) {
      const { team } = access.enter(call);
      const code = `C${String(companies.all(team).length + 1).padStart(3, '0')}`;
      // Spread order matters: the body may replace the two defaults, but the generated code comes
      // last and cannot be overridden by the client.
      return envelope(companies.add(team, { parentCode: '', type: 'company', ...named(call.body), code }));
    },
    updateCompany(call) {
      // The code is dropped from the changes because child companies point to it through
      // parentCode.
      const { code: _kept, ...changes } = named(call.body);
      return envelope(companies.change(access.enter(call).team, call.params.id, changes));
    },
    deleteCompany(call) {
      const { team } = access.enter(call);
      const { id, code } = companies.find(team, call.params.id);
      refuseUsed(
        isUsed(team, entry => entry.companyId === id),
        '该公司',
      );
      // Excluding the company's own id lets one that names itself as parent still be deleted.
      if (companies.all(team).some(row => row.parentCode === code && row.id !== id))
        throw new Refusal(409, '请先删除下级公司', 'HAS_CHILDREN');
      companies.remove(team, id);
      return envelope(null);
    },

    listAccounts: call => listing(accounts.all(access.enter(call).team), call, row => [row.accountNo, row.bankName]),
    createAccount(call) {
      const start = { type: 'bank', bankType: '', bankName: '', accountNo: '', companyId: null, currency: 'CNY' };
      return envelope(accounts.add(access.enter(call).team, { ...start, ...cleanAccount(named(call.body)) } as Omit<FinanceAccount, 'id'>));
    },
    updateAccount: call => envelope(accounts.change(access.enter(call).team, call.params.id, cleanAccount(named(call.body)))),
    deleteAccount(call) {
      const { team } = access.enter(call);
      const { id } = accounts.find(team, call.params.id);
      refuseUsed(
        isUsed(team, entry => entry.accountId === id),
        '该账户',
      );
      accounts.remove(team, id);
      return envelope(null);
    },

    listSubjects(call) {
      const all = subjects.all(access.enter(call).team);
      if (call.filters.tree !== 'true') return listing(all, call, row => [row.code]);
      // A root stays when it or anything beneath it matches, and it stays with its whole branch.
      // Paging therefore counts roots and not single subjects.
      const fits = (subject: AccountSubject): boolean =>
        matches(call.filters.search, subject.name, subject.code) || (subject.children ?? []).some(fits);
      const { items, total } = pageOf(nest(all).filter(fits), call);
      return envelope(items, total);
    },
    createSubject(call) {
      const { team } = access.enter(call);
      const code = textOf(call.body?.code);
      if (!code) throw new Refusal(400, '请填写科目编码', 'FIELD_REQUIRED');
      if (subjects.all(team).some(subject => subject.code === code)) throw new Refusal(409, '科目编码已存在', 'CODE_EXISTS');
      return envelope(subjects.add(team, { direction: '', parentCode: '', ...named(call.body), code }));
    },
    updateSubject(call) {
      const { team } = access.enter(call);
      const { code } = subjects.find(team, call.params.id);
      // An empty code in the request means "unchanged", so an edit of the name alone keeps the
      // code.
      const wanted = textOf(call.body?.code) || code;
      // Entries store the code itself, so a code in use may not change; other edits to a used
      // subject go through.
      if (wanted !== code)
        refuseUsed(
          isUsed(team, entry => entry.subjectCode === code),
          '该科目编码',
        );
      return envelope(subjects.change(team, call.params.id, { ...named(call.body), code: wanted }));
    },
    deleteSubject(call) {
      const { team } = access.enter(call);
      const { id, code } = subjects.find(team, call.params.id);
      refuseUsed(
        isUsed(team, entry => entry.subjectCode === code),
        '该科目',
      );
      if (subjects.all(team).some(row => row.parentCode === code && row.id !== id))
        throw new Refusal(409, '请先删除下级科目', 'HAS_CHILDREN');
      subjects.remove(team, id);
      return envelope(null);
    },

    listPartners: call => listing(partners.all(access.enter(call).team), call, row => [row.taxNo]),
    createPartner: call => envelope(partners.add(access.enter(call).team, { type: 'customer', ...named(call.body) })),
    updatePartner(call) {
      const { team } = access.enter(call);
      // Read before the change, since the old name is the only key by which the partner's entries
      // can be found.
      const before = partners.find(team, call.params.id).name;
      const partner = partners.change(team, call.params.id, named(call.body));
      // Carries the new name into all three books. It writes to the objects that all returns,
      // which relies on them being the stored records.
      for (const source of sources)
        for (const entry of books[source].all(team)) if (entry.counterpartyName === before) entry.counterpartyName = partner.name;
      return envelope(partner);
    },
    deletePartner(call) {
      const { team } = access.enter(call);
      const { id, name } = partners.find(team, call.params.id);
      refuseUsed(
        isUsed(team, entry => entry.counterpartyName === name),
        '该往来企业',
      );
      partners.remove(team, id);
      return envelope(null);
    },

    /** Who books entries also takes back the one whose answer was lost. */
    deleteJournalEntry(call) {
      const { team } = access.enter(call, 'journal', 'quickentry');
      // Removing such an entry alone would leave the document counted as settled with no money
      // behind it.
      if (books.journal.find(team, call.params.id).settlementId)
        throw new Refusal(409, '这笔流水由核销生成，请在核销记录里冲销', 'FROM_SETTLEMENT');
      books.journal.remove(team, call.params.id);
      return envelope(null);
    },

    listAccruals: call => documents(access.enter(call), 'accrual', call, toAccrual),
    createAccrual(call) {
      const { team } = access.enter(call);
      // The document's own field names are taken out here and handed to book under its names; the
      // rest passes through fromDocument.
      const { direction, sellerName, accrualItem, ...fields } = call.body ?? {};
      const row = book(
        team,
        {
          ...fromDocument(fields),
          entryType: direction === 'payable' ? 'payable' : 'receivable',
          counterpartyName: textOf(sellerName),
          summary: textOf(accrualItem),
        },
        manual(fields),
      );
      // Reads the entry again because the ledger row from book lacks the remark that the document
      // shows.
      return envelope(toAccrual(team, books.accrual.find(team, row.id)));
    },
    deleteAccrual: call => removeDocument(access.enter(call), 'accrual', call.params.id),
    listAccrualSettlements: call => history(access.enter(call), 'accrual', call.params.id),

    listAdvances: call => documents(access.enter(call), 'advance', call, toAdvance),
    createAdvance(call) {
      const { team } = access.enter(call);
      const { direction, counterpartyName, advanceItem, ...fields } = call.body ?? {};
      const row = book(
        team,
        {
          ...fromDocument(fields),
          entryType: direction === 'payment' ? 'advance_payment' : 'advance_receipt',
          counterpartyName: textOf(counterpartyName),
          summary: textOf(advanceItem),
        },
        manual(fields),
      );
      return envelope(toAdvance(team, books.advance.find(team, row.id)));
    },
    deleteAdvance: call => removeDocument(access.enter(call), 'advance', call.params.id),
    listAdvanceSettlements: call => history(access.enter(call), 'advance', call.params.id),

    createSettlement: call => envelope(settle(access.enter(call).team, call.body)),
    /** Takes the money out of the journal again and opens the document by the same amount. */
    deleteSettlement(call) {
      const { team } = access.enter(call);
      // Everything needed is read before the first change, as the steps below remove the records
      // it comes from.
      const { id, sourceType, sourceId, journalId, fen } = settlements.find(team, call.params.id);
      const document = books[sourceType].find(team, sourceId);
      // Subtracts only this settlement's share: with 400 and 300 settled, taking back the 400
      // leaves 300.
      books[sourceType].change(team, sourceId, { settledFen: document.settledFen - fen });
      // Goes straight to the book, since the deleteJournalEntry handler refuses entries that carry
      // a settlementId.
      books.journal.remove(team, journalId);
      settlements.remove(team, id);
      return envelope(null);
    },
  });

  /** A document names its month; the entry then stands on that month's first day. */
  function fromDocument(fields: Record<string, unknown>): Partial<BookkeepingEntryBody> {
    const period = textOf(fields.period);
    // '2024-03' becomes '2024-03-01'. Any other text is passed on as it is and left for dateOf in
    // book to accept or refuse.
    return { ...fields, entryDate: /^\d{4}-\d{2}$/.test(period) ? `${period}-01` : period } as Partial<BookkeepingEntryBody>;
  }
  // These helpers are constants set after kit.serve, like toAccrual and toAdvance below. That
  // works because the handlers reach them when a call comes in, not during set-up.
  const manual = ({ remark }: Record<string, unknown>) => ({ entrySource: 'manual', remark: textOf(remark) });

  // The part that accruals and advances have in common. The period is the month cut from the entry
  // date, the reverse of fromDocument.
  function toDocument(team: Owner, entry: Entry) {
    const { id, companyId, accountId, subjectCode, dueDate, remark } = entry;
    const subjectName = subjects.all(team).find(subject => subject.code === subjectCode)?.name ?? '';
    return {
      id,
      companyId,
      accountId,
      subjectCode,
      subjectName,
      dueDate,
      remark,
      period: entry.entryDate.slice(0, 7),
      amount: yuan(entry.fen),
      settledAmount: yuan(entry.settledFen),
    };
  }
  const toAccrual = (team: Owner, entry: Entry): AccrualRecord => ({
    ...toDocument(team, entry),
    direction: entry.entryType === 'payable' ? 'payable' : 'receivable',
    sellerName: entry.counterpartyName,
    accrualItem: entry.summary,
  });
  const toAdvance = (team: Owner, entry: Entry): AdvancePayment => ({
    ...toDocument(team, entry),
    direction: entry.entryType === 'advance_payment' ? 'payment' : 'receipt',
    balanceAmount: yuan(open(entry)),
    counterpartyName: entry.counterpartyName,
    advanceItem: entry.summary,
    businessNo: toRow(team, 'advance', entry).serialNo,
  });

  type DocumentCall = OperationCall<{ query: { search?: string; direction?: string; settleStatus?: string } }>;
  function documents<Document extends { direction: string }>(
    { team }: Caller,
    source: 'accrual' | 'advance',
    call: DocumentCall,
    to: (team: Owner, entry: Entry) => Document,
  ) {
    const { search, direction, settleStatus } = call.filters;
    const found = books[source]
      .all(team)
      .filter(entry => !settleStatus || (open(entry) === 0) === (settleStatus === 'settled'))
      .filter(entry => matches(search, entry.counterpartyName, entry.summary, entry.remark))
      .map(entry => to(team, entry))
      .filter(document => !direction || document.direction === direction);
    const { items, total } = pageOf(found, call);
    return envelope(items, total);
  }

  function removeDocument({ team }: Caller, source: 'accrual' | 'advance', id: string) {
    // Settlements look their document up by id, so it has to stay for as long as one refers to it.
    if (books[source].find(team, id).settledFen > 0) throw new Refusal(409, '单据已有核销，请先冲销后再删除', 'SETTLED');
    books[source].remove(team, id);
    return envelope(null);
  }

  function toSettlementRow(team: Owner, { id, sourceType, sourceId, fen, settleDate, accountId, remark }: Settlement): SettlementRow {
    const document = books[sourceType].find(team, sourceId);
    return {
      id,
      settleDate,
      direction: isIncoming(document.entryType) ? 'receivable' : 'payable',
      accountName: accounts.all(team).find(account => account.id === accountId)?.name ?? '',
      settleAmount: yuan(fen),
      counterparty: document.counterpartyName,
      remark,
    };
  }

  function history({ team }: Caller, sourceType: 'accrual' | 'advance', id: string) {
    // Both conditions are needed, as accrual 1 and advance 1 can exist side by side. The id comes
    // from the path as text.
    const own = settlements.all(team).filter(row => row.sourceType === sourceType && String(row.sourceId) === id);
    return envelope(own.map(row => toSettlementRow(team, row)));
  }

  /** A settlement takes at most what is open and books the money that moved. */
  function settle(team: Owner, body: SettlementBody): SettlementRow {
    const { sourceType, sourceId, remark = '' } = body ?? {};
    // Also stops a missing body, so the reads of body further down are reached only with one
    // present.
    if (sourceType !== 'accrual' && sourceType !== 'advance') throw new Refusal(400, '单据类型无效', 'INVALID_TYPE');
    const document = books[sourceType].find(team, sourceId);
    const fen = fenOf(body.settleAmount);
    // Compared in fen, so settling exactly the open amount is accepted without rounding trouble.
    if (fen > open(document)) throw new Refusal(409, `核销金额不能超过未核销的 ${yuan(open(document)).toFixed(2)} 元`, 'ABOVE_OPEN_AMOUNT');
    const account = accounts.find(team, body.accountId);
    const settleDate = dateOf(body.settleDate, '核销日期');
    // Comes after the settlement's own checks and before any other write: if book refuses, say for
    // an unknown subject, neither the settlement nor the document has been touched.
    const journal = book(
      team,
      {
        entryType: isIncoming(document.entryType) ? 'income' : 'expense',
        amount: yuan(fen),
        entryDate: settleDate,
        companyId: document.companyId ?? undefined,
        accountId: account.id,
        subjectCode: textOf(body.subjectCode) || document.subjectCode,
        counterpartyName: document.counterpartyName,
        summary: `核销：${document.summary || entryTypeLabels[document.entryType]}`,
      },
      { entrySource: 'settlement' },
    );
    // The journal entry must exist first because its id is stored here; the settlement's id can
    // only be written back to it afterwards.
    const settlement = settlements.add(team, {
      sourceType,
      sourceId: document.id,
      journalId: journal.id,
      fen,
      settleDate,
      accountId: account.id,
      remark,
    });
    // This mark is what makes deleteJournalEntry refuse the entry later.
    books.journal.change(team, journal.id, { settlementId: settlement.id });
    // For a document of 1000 with 400 already settled, settling 250 stores 650 and leaves 350
    // open.
    books[sourceType].change(team, document.id, { settledFen: document.settledFen + fen });
    return toSettlementRow(team, settlement);
  }
};

/**
 * Defaults for what an entry may leave out; id, type, amount and date have none and must be
 * supplied. Spreading copies only the reference to voucherUrls, so that list should be replaced
 * and not pushed to.
 */
const blankEntry: Omit<Entry, 'id' | 'entryType' | 'fen' | 'entryDate'> = {
  settledFen: 0,
  createdAt: '',
  companyId: null,
  accountId: null,
  subjectCode: '',
  counterpartyName: '',
  paymentTypeName: '',
  summary: '',
  dueDate: '',
  entrySource: 'quick_entry',
  voucherUrls: [],
  remark: '',
};
