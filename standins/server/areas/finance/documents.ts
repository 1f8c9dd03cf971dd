/*
 * Answers the requests for accruals, advances, their settlements and the deletion of journal
 * entries. A request first passes an access check, whose menus for a document depend on its
 * direction, and then works on the stores of `openBooks`. A settlement ties three records
 * together: its own, the cash entry in the journal and the settled amount of the document.
 * `settle` and `deleteSettlement` change all three in one go, and the other deletions refuse
 * whatever would break that tie.
 */
import {
  type AccrualRecord,
  type AdvancePayment,
  type BookkeepingEntryBody,
  financeTable,
  type SettlementBody,
  type SettlementRow,
} from '../../../../common/api/finance';
import type { Caller } from '../../company';
import { type Call, type OperationCall, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { type Books, dateOf, entryTypeLabels, envelope, fenOf, type Owner, open, textOf, yuan } from './books';
import { type Entry, isIncoming, type Settlement } from './entries';
import { seedLedger } from './seed';

type DocumentSource = Settlement['sourceType'];
type Request = Pick<Call, 'token'>;

/** The menus that show each kind of document: both directions, or only one. */
const menus = {
  accrual: { both: 'receivablepayable', incoming: 'receivable', outgoing: 'payable' },
  advance: { both: 'advancepayment', incoming: 'advancereceipt', outgoing: 'advancepaymentout' },
};
/**
 * Either of the two is enough: an incoming accrual opens with `receivablepayable` or with
 * `receivable`.
 */
const menusFor = (source: DocumentSource, incoming: boolean) => [menus[source].both, menus[source][incoming ? 'incoming' : 'outgoing']];

/** Receivables, payables and advances, and the settlements that book their cash. */
export function serveDocuments(kit: ServerKit, finance: Books) {
  const { access, subjects, books, toRow, book } = finance;
  const { enterList, enterDocument } = documentAccess(finance);
  serveSettlements(kit, finance);

  kit.serve(financeTable, {
    /** Also allowed with the quick entry menu, which deletes an entry that it replaces after a lost response. */
    deleteJournalEntry(call) {
      const { team } = access.enter(call, 'journal', 'quickentry');
      // Removed alone, this entry would leave a document settled without its money.
      // `deleteSettlement` takes both back together.
      if (books.journal.find(team, call.params.id).settlementId)
        throw new Refusal(409, '这笔流水由核销生成，请在核销记录里冲销', 'FROM_SETTLEMENT');
      books.journal.remove(team, call.params.id);
      return envelope(null);
    },

    // The direction that picks the menus here also filters the rows in `documents`, so the menu of
    // one direction shows that direction alone.
    listAccruals: call => documents(enterList(call, 'accrual', call.filters.direction), 'accrual', call, toAccrual),
    createAccrual(call) {
      // The seller and the item are taken out by name because an entry keeps them as
      // `counterpartyName` and `summary`.
      const { direction, sellerName, accrualItem, ...fields } = call.body ?? {};
      // Anything but `payable`, even a missing direction, counts as receivable. The check below
      // uses this result, so the menu fits what is booked.
      const entryType = direction === 'payable' ? 'payable' : 'receivable';
      const caller = access.enter(call, ...menusFor('accrual', isIncoming(entryType)));
      return create(caller, 'accrual', { ...fields, entryType }, sellerName, accrualItem, toAccrual);
    },
    // As for a journal entry, the journal or quick entry menu is enough here, whatever the
    // direction of the document.
    deleteAccrual: call =>
      removeDocument(enterDocument(call, 'accrual', call.params.id, 'journal', 'quickentry'), 'accrual', call.params.id),

    listAdvances: call => documents(enterList(call, 'advance', call.filters.direction), 'advance', call, toAdvance),
    createAdvance(call) {
      const { direction, counterpartyName, advanceItem, ...fields } = call.body ?? {};
      // Here too an unknown direction falls to the incoming side.
      const entryType = direction === 'payment' ? 'advance_payment' : 'advance_receipt';
      const caller = access.enter(call, ...menusFor('advance', isIncoming(entryType)));
      return create(caller, 'advance', { ...fields, entryType }, counterpartyName, advanceItem, toAdvance);
    },
    deleteAdvance: call =>
      removeDocument(enterDocument(call, 'advance', call.params.id, 'journal', 'quickentry'), 'advance', call.params.id),
  });

  /** A document has only a month; its entry is dated the first of that month. */
  function create<Document>(
    { team }: Caller,
    source: 'accrual' | 'advance',
    fields: Record<string, unknown>,
    counterparty: unknown,
    item: unknown,
    to: (team: Owner, entry: Entry) => Document,
  ) {
    const period = textOf(fields.period);
    // `2026-03` becomes `2026-03-01`. Other text goes on unchanged: a full date is kept, and the
    // rest is refused by `dateOf` in `book`.
    const entryDate = /^\d{4}-\d{2}$/.test(period) ? `${period}-01` : period;
    // The request's fields are passed on unchecked, hence the cast; `book` picks out the ones it
    // knows, so `period` and the like are not stored.
    const body = { ...fields, entryDate, counterpartyName: textOf(counterparty), summary: textOf(item) } as Partial<BookkeepingEntryBody>;
    // `book` does not read `remark` and `businessNo` from the body, so they go in through its
    // third argument.
    const { id } = book(team, body, { entrySource: 'manual', remark: textOf(fields.remark), businessNo: textOf(fields.businessNo) });
    // `book` returns a row in yuan, whereas `to` needs the stored entry, so that is fetched by its
    // id.
    return envelope(to(team, books[source].find(team, id)));
  }

  // The part that accruals and advances share. The period is cut from the entry date, so a
  // document booked on 2026-03-07 shows 2026-03.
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
  // `businessNo` is the serial of the row: advance 7 of 2026-03-01 without a number of its own
  // shows AD202603010007.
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
    // `settled` keeps entries with nothing open; any other status keeps those with something open,
    // partly settled ones included. The search needs `toRow` because a generated serial is not
    // stored.
    const found = books[source]
      .all(team)
      .filter(entry => !settleStatus || (open(entry) === 0) === (settleStatus === 'settled'))
      .filter(entry => matches(search, entry.counterpartyName, entry.summary, entry.remark, toRow(team, source, entry).serialNo))
      .map(entry => to(team, entry))
      .filter(document => !direction || document.direction === direction);
    // Paged last, so that `total` counts the documents found and not the whole store.
    const { items, total } = pageOf(found, call);
    return envelope(items, total);
  }

  function removeDocument({ team }: Caller, source: 'accrual' | 'advance', id: string) {
    // Otherwise settlements and their cash entries would outlive the document that they point to.
    if (books[source].find(team, id).settledFen > 0) throw new Refusal(409, '单据已有核销，请先冲销后再删除', 'SETTLED');
    books[source].remove(team, id);
    return envelope(null);
  }
}

/**
 * Shared by documents and settlements, so that both judge a document by the same menus.
 */
function documentAccess({ access, books }: Books) {
  /** A list of one direction is also open to that direction's own menu. */
  function enterList(call: Request, source: DocumentSource, direction: string | undefined): Caller {
    // Without a direction the list holds both, so the menu of one direction is not enough.
    if (!direction) return access.enter(call, menus[source].both);
    // Accruals call the incoming side `receivable`, advances call it `receipt`.
    return access.enter(call, ...menusFor(source, direction === 'receivable' || direction === 'receipt'));
  }

  /** The caller, provided that a menu of theirs shows this document or is one of `otherMenus`. */
  function enterDocument(call: Request, source: DocumentSource, id: string | number, ...otherMenus: string[]): Caller {
    // Entered first without a menu, to learn the team whose store holds the document. Its stored
    // type then decides the menus, not anything that the request says about it.
    const { entryType } = books[source].find(access.enter(call).team, id);
    return access.enter(call, ...menusFor(source, isIncoming(entryType)), ...otherMenus);
  }

  return { enterList, enterDocument };
}

function serveSettlements(kit: ServerKit, finance: Books) {
  const { access, accounts, subjects, books, book } = finance;
  const { enterDocument } = documentAccess(finance);
  const settlements = teamRecords<Settlement>(kit, 'finance-settlements', '核销记录', {
    numbered: true,
    // A data folder whose journal was seeded without these settlements gets none.
    seed: team => seedLedger().settlements.filter(({ id }) => books.journal.all(team).some(entry => entry.settlementId === id)),
  });

  kit.serve(financeTable, {
    // No other menus are passed here: the journal menu lets a member delete a document, but not
    // see its settlements.
    listAccrualSettlements: call => history(enterDocument(call, 'accrual', call.params.id), 'accrual', call.params.id),
    listAdvanceSettlements: call => history(enterDocument(call, 'advance', call.params.id), 'advance', call.params.id),
    createSettlement(call) {
      // Comes before the body is looked at, so that a refusal of the caller precedes any complaint
      // about the body.
      access.enter(call);
      const { sourceType, sourceId } = call.body ?? {};
      // `sourceType` becomes a key of `books`, where `journal` would fit as well, so it is checked
      // at run time despite its declared type.
      if (sourceType !== 'accrual' && sourceType !== 'advance') throw new Refusal(400, '单据类型无效', 'INVALID_TYPE');
      return envelope(settle(enterDocument(call, sourceType, sourceId).team, call.body));
    },
    /** Removes the settlement's cash entry and reopens the document by that amount. */
    deleteSettlement(call) {
      const { team } = access.enter(call);
      const { id, sourceType, sourceId, journalId, fen } = settlements.find(team, call.params.id);
      // Called for its refusal alone, and before the first change: the menus depend on the settled
      // document, which the request does not name.
      enterDocument(call, sourceType, sourceId);
      const document = books[sourceType].find(team, sourceId);
      // Takes back what `settle` added: 10010 settled less 6673 leaves 3337.
      books[sourceType].change(team, sourceId, { settledFen: document.settledFen - fen });
      books.journal.remove(team, journalId);
      settlements.remove(team, id);
      return envelope(null);
    },
  });

  function toSettlementRow(team: Owner, { id, sourceType, sourceId, fen, settleDate, accountId, remark }: Settlement): SettlementRow {
    // Direction and counterparty are read from the document, not stored with the settlement. An
    // advance receipt is shown as `receivable` as well.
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
    // `id` is text and `sourceId` a number, hence the `String`. The type is compared too, as an
    // accrual and an advance in their separate stores may have the same id.
    const own = settlements.all(team).filter(row => row.sourceType === sourceType && String(row.sourceId) === id);
    return envelope(own.map(row => toSettlementRow(team, row)));
  }

  /** Settles at most the open amount and books the matching cash entry. */
  function settle(team: Owner, body: SettlementBody): SettlementRow {
    const { sourceType, sourceId, remark = '' } = body;
    const document = books[sourceType].find(team, sourceId);
    const fen = fenOf(body.settleAmount);
    // Compared in fen: with 10010 open, 100.11 yuan is 10011 and refused, while 100.1 closes the
    // document. A fully settled one has 0 open and refuses any amount.
    if (fen > open(document)) throw new Refusal(409, `核销金额不能超过未核销的 ${yuan(open(document)).toFixed(2)} 元`, 'ABOVE_OPEN_AMOUNT');
    const account = accounts.find(team, body.accountId);
    const settleDate = dateOf(body.settleDate, '核销日期');
    // As the settlement dialog says: without a chosen subject it is booked under that of the receivables or payables.
    const direction = isIncoming(document.entryType) ? 'receivable' : 'payable';
    // Takes the first subject of that direction. If there is none, the cash entry gets the subject
    // of the document below.
    const subjectCode = textOf(body.subjectCode) || subjects.all(team).find(subject => subject.direction === direction)?.code;
    // Booked before the settlement is stored, which needs the id of this entry. `book` expects
    // yuan and turns 66.73 back into the same 6673 fen.
    const journal = book(
      team,
      {
        entryType: isIncoming(document.entryType) ? 'income' : 'expense',
        amount: yuan(fen),
        entryDate: settleDate,
        companyId: document.companyId ?? undefined,
        accountId: account.id,
        subjectCode: subjectCode ?? document.subjectCode,
        counterpartyName: document.counterpartyName,
        summary: `核销：${document.summary || entryTypeLabels[document.entryType]}`,
      },
      { entrySource: 'settlement' },
    );
    const settlement = settlements.add(team, {
      sourceType,
      sourceId: document.id,
      journalId: journal.id,
      fen,
      settleDate,
      accountId: account.id,
      remark,
    });
    // Each of the two records holds the other's id, so this one can be filled in only now. Without
    // it `deleteJournalEntry` would let the cash entry go alone.
    books.journal.change(team, journal.id, { settlementId: settlement.id });
    // There is no `await` between reading the document and this line, so no other request can
    // change `settledFen` in the meantime and have its amount overwritten.
    books[sourceType].change(team, document.id, { settledFen: document.settledFen + fen });
    return toSettlementRow(team, settlement);
  }
}
