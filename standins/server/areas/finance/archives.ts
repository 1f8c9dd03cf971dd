/*
 * Serves the archives that entries point to and keeps those references valid through edits and
 * deletions. Reading and creating are mostly open to a caller who may enter finance at all, while
 * changing or deleting goes through keeper and its menu check. Entries hold company and account
 * ids but subject codes and partner names, so the handlers guard codes and names against
 * duplicates and carry a partner's new name into the books. Deletions share one routine that takes
 * the archive, its menu and a test for entries in use.
 */
import { type AccountSubject, type FinanceAccount, type FinanceMenuKey, financeTable } from '../../../../common/api/finance';
import { type Call, type OperationCall, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import type { TeamRecords } from '../../teamRecords';
import { type Books, envelope, idOf, type Owner, textOf } from './books';
import type { Entry } from './entries';

/** What entries refer to: companies, bank accounts, accounting subjects and trading partners. */
export function serveArchives(kit: ServerKit, { access, companies, accounts, subjects, partners, books, sources, isUsed }: Books) {
  /** Any finance menu may read the archives and quick-create a record; editing and deleting need the archive's own menu. */
  const keeper = (call: Pick<Call, 'token'>, menu: FinanceMenuKey) => access.enter(call, menu, 'settings').team;

  function refuseKnownCode(team: Owner, code: string) {
    if (subjects.all(team).some(subject => subject.code === code)) throw new Refusal(409, '科目编码已存在', 'CODE_EXISTS');
  }

  /** Entries refer to a partner by name, so a second partner of that name would take them over. */
  function refuseKnownPartner(team: Owner, name: string) {
    if (partners.all(team).some(partner => partner.name === name)) throw new Refusal(409, '已有同名的往来企业', 'NAME_EXISTS');
  }

  /** Deletes a record that no entry refers to and that has no children. */
  function removal<Row extends { id: number; code?: string; parentCode?: string }>(
    archive: TeamRecords<Row>,
    menu: FinanceMenuKey,
    title: string,
    refers: (entry: Entry, row: Row) => boolean,
    check?: (team: Owner, row: Row) => void,
  ) {
    // Returns the handler itself, so the archive, menu and tests are fixed once at set-up. The
    // checks run in order of use, children and then the archive's own check, and the record goes
    // only after all have passed.
    return (call: Pick<Call, 'token' | 'params'>) => {
      const team = keeper(call, menu);
      const row = archive.find(team, call.params.id);
      refuseUsed(
        isUsed(team, entry => refers(entry, row)),
        `该${title}`,
      );
      // Accounts and partners may lack a code. Without the first test, two rows with neither code
      // nor parentCode would look like parent and child, as undefined equals undefined.
      if (row.code && archive.all(team).some(other => other.parentCode === row.code && other.id !== row.id))
        throw new Refusal(409, `请先删除下级${title}`, 'HAS_CHILDREN');
      check?.(team, row);
      archive.remove(team, row.id);
      return envelope(null);
    };
  }

  kit.serve(financeTable, {
    listCompanies: call => listing(companies.all(access.enter(call).team), call, row => [row.code, row.taxNo]),
    createCompany(call) {
      const { team } = access.enter(call);
      // Counts on from the highest number and not from the number of companies: C001 and C003 give
      // C004. The 0 covers an empty archive, which starts at C001. It relies on each code being
      // one letter followed by digits.
      const last = Math.max(0, ...companies.all(team).map(company => Number(company.code.slice(1))));
      const code = `C${String(last + 1).padStart(3, '0')}`;
      return envelope(companies.add(team, { parentCode: '', type: 'company', ...named(call.body), code }));
    },
    updateCompany(call) {
      const team = keeper(call, 'company');
      const { code: _kept, ...changes } = named(call.body);
      // Runs on the tree as it stands, before the change. A request without parentCode passes,
      // since there is no chain to follow.
      refuseLoop(companies.all(team), companies.find(team, call.params.id).code, changes.parentCode);
      return envelope(companies.change(team, call.params.id, changes));
    },
    deleteCompany: removal(
      companies,
      'company',
      '公司',
      (entry, { id }) => entry.companyId === id,
      (team, { id }) => {
        // Accounts hold the company's id too, and isUsed looks only at entries, so this link needs
        // its own check.
        if (accounts.all(team).some(account => account.companyId === id))
          throw new Refusal(409, '该公司下还有银行账户，不能删除', 'IN_USE');
      },
    ),

    listAccounts: call => listing(accounts.all(access.enter(call).team), call, row => [row.accountNo, row.bankName]),
    createAccount(call) {
      const start = { type: 'bank', bankType: '', bankName: '', accountNo: '', companyId: null, currency: 'CNY' };
      return envelope(accounts.add(access.enter(call).team, { ...start, ...cleanAccount(named(call.body)) } as Omit<FinanceAccount, 'id'>));
    },
    updateAccount: call => envelope(accounts.change(keeper(call, 'account'), call.params.id, cleanAccount(named(call.body)))),
    deleteAccount: removal(accounts, 'account', '账户', (entry, { id }) => entry.accountId === id),

    listSubjects(call) {
      const all = subjects.all(access.enter(call).team);
      if (call.filters.tree !== 'true') return listing(all, call, row => [row.code]);
      // Keeps a root with its whole branch when anything in it matches, so the pages below count
      // roots.
      const fits = (subject: AccountSubject): boolean =>
        matches(call.filters.search, subject.name, subject.code) || (subject.children ?? []).some(fits);
      const { items, total } = pageOf(nest(all).filter(fits), call);
      return envelope(items, total);
    },
    createSubject(call) {
      // Unlike the other archives, creating a subject already needs the subject menu or settings.
      const team = keeper(call, 'accountsubject');
      const code = textOf(call.body?.code);
      if (!code) throw new Refusal(400, '请填写科目编码', 'FIELD_REQUIRED');
      refuseKnownCode(team, code);
      return envelope(subjects.add(team, { direction: '', parentCode: '', ...named(call.body), code }));
    },
    updateSubject(call) {
      const team = keeper(call, 'accountsubject');
      const { code } = subjects.find(team, call.params.id);
      const wanted = textOf(call.body?.code) || code;
      // Built before the children are touched, because named may refuse the request and nothing
      // should have changed by then.
      const changes = { ...named(call.body), code: wanted };
      refuseLoop(subjects.all(team), code, call.body?.parentCode);
      if (wanted !== code) {
        // Asked only for a new code, as the subject would otherwise collide with itself.
        refuseKnownCode(team, wanted);
        if (isUsed(team, entry => entry.subjectCode === code)) throw new Refusal(409, '该科目已有账目，不能修改编码', 'IN_USE');
        // Children follow their parent's new code: when 1001 becomes 1002, a child with parentCode
        // 1001 now names 1002. Otherwise they would turn into roots in nest.
        for (const child of subjects.all(team)) if (child.parentCode === code) child.parentCode = wanted;
      }
      return envelope(subjects.change(team, call.params.id, changes));
    },
    deleteSubject: removal(subjects, 'accountsubject', '科目', (entry, { code }) => entry.subjectCode === code),

    listPartners: call => listing(partners.all(access.enter(call).team), call, row => [row.taxNo, row.bankName, row.bankAccount]),
    createPartner(call) {
      const { team } = access.enter(call);
      const fields = named(call.body);
      refuseKnownPartner(team, fields.name);
      return envelope(partners.add(team, { type: 'customer', ...fields }));
    },
    updatePartner(call) {
      const team = keeper(call, 'partner');
      const before = partners.find(team, call.params.id).name;
      const changes = named(call.body);
      // An unchanged name skips the test, which would find the partner itself and refuse every
      // edit of its other fields.
      if (changes.name !== before) refuseKnownPartner(team, changes.name);
      const partner = partners.change(team, call.params.id, changes);
      // Runs over all three books, because entries know the partner only by the old name and would
      // lose the link.
      for (const source of sources)
        for (const entry of books[source].all(team)) if (entry.counterpartyName === before) entry.counterpartyName = partner.name;
      return envelope(partner);
    },
    deletePartner: removal(partners, 'partner', '往来企业', (entry, { name }) => entry.counterpartyName === name),
  });
}

/** Refuses a parent from the record's own branch: the loop would detach that branch from the tree. */
function refuseLoop(all: { code: string; parentCode: string }[], code: string, parentCode: unknown) {
  // Collects the proposed parent and everything above it. If B is below A and C below B, giving A
  // the parent C collects C, B and A; A is among them, so it is refused. Giving C the parent A
  // collects only A and passes.
  const above = new Set<unknown>();
  // Stops at an empty or unknown parent, and at a code already collected, so a loop in stored data
  // cannot keep it running.
  for (let at = parentCode; at && !above.has(at); at = all.find(row => row.code === at)?.parentCode) above.add(at);
  if (above.has(code)) throw new Refusal(400, '不能把自己或自己的下级设为上级', 'PARENT_LOOP');
}

function refuseUsed(used: boolean, title: string) {
  if (used) throw new Refusal(409, `${title}已有账目，不能删除`, 'IN_USE');
}

/**
 * Requires a name and returns the fields fit for storing. Stored children would do harm: nest
 * returns a leaf as it is, so an old list would show up beneath it.
 */
function named(body: Record<string, unknown> | undefined): Record<string, unknown> & { name: string } {
  const name = textOf(body?.name);
  if (!name) throw new Refusal(400, '请填写名称', 'FIELD_REQUIRED');
  // An edit sends the listed row back including its `children`.
  const { children: _below, ...fields } = body ?? {};
  return { ...fields, name };
}

type Listing = OperationCall<{ query: { search?: string; type?: string } }>;
/**
 * Filters first and pages afterwards; the columns from texts are searched together with the name.
 */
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
  // Compares objects and not codes, so a subject that is its own parent still appears as a root.
  const isRoot = (subject: AccountSubject) => !all.some(other => other.code === subject.parentCode && other !== subject);
  return all
    .filter(subject => (parentCode ? subject.parentCode === parentCode && subject.code !== parentCode : isRoot(subject)))
    .map(subject => {
      // Each level searches the full list for its own children and stops where none are found.
      // Only parents are copied, so children never enter the stored records.
      const children = nest(all, subject.code);
      return children.length > 0 ? { ...subject, children } : subject;
    });
}

/**
 * The link is stored as a number because deleteCompany compares it strictly with the company's id;
 * '3' would not equal 3. When companyId was not sent, it stays out of the changes.
 */
const cleanAccount = (body: Record<string, unknown>) => ({ ...body, ...('companyId' in body && { companyId: idOf(body.companyId) }) });
