/*
 * Serves the finance area's endpoints over one ledger, opened when the area starts and shared with
 * the archive and document modules. Each bookkeeping handler first passes the call through
 * access.enter, which yields the team, and then works on that team's rows. Sums run in integer
 * fen, and yuan converts the finished total. The monthly report picks rows by the day they were
 * booked, while the balance report covers the whole journal.
 */
import {
  type AccountBalanceReport,
  type BookkeepingEntryBody,
  type BookkeepingEntryType,
  bookkeepingTable,
  financeAccessTable,
} from '../../../../common/api/finance';
import { beijingDay } from '../../beijingDay';
import type { Area } from '../../kit';
import { pageOf } from '../../paging';
import { serveArchives } from './archives';
import { envelope, type Owner, open, openBooks, sum, yuan } from './books';
import { serveDocuments } from './documents';
import type { Entry, Source } from './entries';
import { readVouchers } from './reading';

/** The journal and the monthly report use the Beijing day on which an entry was booked. */
const bookedOn = (entry: { createdAt: string }) => beijingDay(entry.createdAt);

/** Bookkeeping: the archives, entries of six kinds, their settlements and reports. */
export const finance: Area = kit => {
  const ledger = openBooks(kit);
  const { access, companies, accounts, subjects, partners, books, allRows, book } = ledger;
  serveArchives(kit, ledger);
  serveDocuments(kit, ledger);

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
      // No menu key is passed here, while the other bookkeeping handlers name the menus that open
      // them.
      const { team } = access.enter(call);
      return envelope({
        companies: companies.all(team),
        accounts: accounts.all(team),
        subjects: subjects.all(team),
        paymentTypes: [],
        partners: partners.all(team),
      });
    },
    async recognize(call) {
      const { team } = access.enter(call, 'quickentry');
      // Only this team's archives are handed over, so a name found in a voucher can resolve only
      // to an id of the same team.
      const known = {
        companies: companies.all(team),
        accounts: accounts.all(team),
        subjects: subjects.all(team),
        partners: partners.all(team),
      };
      // A call without a body reads as no vouchers and an empty note. The result is drafts only;
      // nothing is booked until createEntry is called.
      const { voucherUrls = [], hint = '' } = call.body ?? {};
      return envelope({ drafts: await readVouchers(kit, voucherUrls, hint, known, call.signal) });
    },
    createEntry: call => envelope(book(access.enter(call, 'quickentry').team, call.body ?? {})),
    importEntries(call) {
      const { team } = access.enter(call, 'quickentry');
      // The cast checks nothing at run time. A missing rows list counts as empty and reports 0
      // imported.
      const rows = (call.body?.rows ?? []) as Partial<BookkeepingEntryBody>[];
      // Rows are booked one after another in the order given, and the third argument marks them as
      // bank imports. The count is reached only if no call to book throws.
      return envelope({ imported: rows.map(row => book(team, row, { entrySource: 'bank_import' })).length });
    },
    // A missing, non-numeric or zero limit falls back to 20, because NaN and 0 are both falsy. The
    // rows keep the order in which allRows returns them.
    listRecentEntries: call =>
      envelope(allRows(access.enter(call, 'quickentry', 'journal').team).slice(0, Number(call.filters.limit) || 20)),
    listLedgerEntries(call) {
      const { team } = access.enter(call, 'journal');
      const { startDate, endDate, companyId, accountId, counterparty, subjectCode, entryType } = call.filters;
      // The filters combine with AND, and an empty one lets every row through. Both date bounds
      // are inclusive and compare as text, which works for YYYY-MM-DD. Ids are turned into strings
      // because filters compare as text, and the counterparty must match the full name.
      const found = allRows(team)
        .filter(row => (!startDate || bookedOn(row) >= startDate) && (!endDate || bookedOn(row) <= endDate))
        .filter(row => (!companyId || String(row.companyId) === companyId) && (!accountId || String(row.accountId) === accountId))
        .filter(row => (!subjectCode || row.subjectCode === subjectCode) && (!entryType || row.entryType === entryType))
        .filter(row => !counterparty || row.counterpartyName === counterparty);
      const { items, total } = pageOf(found, call);
      return envelope({ list: items, total });
    },
    getMonthlyLedger(call) {
      const { team } = access.enter(call, 'report');
      const rows = allRows(team);
      // Months such as 2025-03 sort correctly as text, so the reversed list starts with the latest
      // one.
      const availableMonths = [...new Set(rows.map(row => bookedOn(row).slice(0, 7)))].sort().reverse();
      // Without a month in the call the latest booked month is used. With no rows either, month is
      // the empty string, which startsWith accepts for any day, and the totals are sums over
      // nothing.
      const month = call.filters.month ?? availableMonths[0] ?? '';
      // Sums one entry type of one book within the month. Income and expense add the whole fen,
      // while the four document types pass open as the part to add, so a document counts in the
      // month it was booked, whatever its due date.
      const inMonth = (source: Source, type: BookkeepingEntryType, part: (entry: Entry) => number) =>
        yuan(
          sum(
            books[source].all(team).filter(entry => entry.entryType === type && bookedOn(entry).startsWith(month)),
            part,
          ),
        );
      return envelope({
        rows: rows.filter(row => bookedOn(row).startsWith(month)),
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

  // Has no date filter. As a function declaration it is hoisted, so the handler above can refer to
  // it.
  function balances(team: Owner): AccountBalanceReport {
    // Only journal entries move a balance. Accruals and advances are reported beside it as open
    // amounts and are not added in.
    const moved = books.journal.all(team);
    const openOf = (source: Source, type: BookkeepingEntryType) =>
      yuan(
        sum(
          books[source].all(team).filter(entry => entry.entryType === type),
          open,
        ),
      );
    // Anything but income is subtracted. The seeded rows of account 3 give 3200 + 12120 - 126 =
    // 15194 yuan.
    const signed = (entry: Entry) => (entry.entryType === 'income' ? entry.fen : -entry.fen);
    return {
      totalBalance: yuan(sum(moved, signed)),
      receivable: openOf('accrual', 'receivable'),
      payable: openOf('accrual', 'payable'),
      advanceReceipt: openOf('advance', 'advance_receipt'),
      advancePayment: openOf('advance', 'advance_payment'),
      accounts: accounts.all(team).map(({ id, name, bankName, accountNo, currency }) => {
        // Entries are assigned by account id. totalBalance is summed over the whole journal
        // instead, so it also holds entries whose accountId matches no account in this list.
        const own = moved.filter(entry => entry.accountId === id);
        const of = (type: BookkeepingEntryType) =>
          yuan(
            sum(
              own.filter(entry => entry.entryType === type),
              entry => entry.fen,
            ),
          );
        // The last date comes from entryDate, not from the booking day, and is found by text
        // order. An account without entries gets an empty string.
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
};
