// The only module that changes batches. Whatever changes a quantity also writes its document, so that the stock is always
// the sum of the movements.
import type { BatchAllocation, Direction, StockMovementDocument, StoredMovementLine } from '../../../../common/api/supplyChain';
import { add, type Decimal, divide, exceeds, isPositive, least, multiply, round, subtract, sumOf } from '../../../../common/decimal';
import { Refusal } from '../../kit';
import {
  type Batch,
  type Books,
  day,
  daysLater,
  documentNumber,
  found,
  invalid,
  masterRecord,
  newId,
  nextNumber,
  price,
  type Quality,
  today,
} from './books';

/**
 * What the caller decides about a document. `write` adds the number, the warehouse names and the
 * status, and uses today where the business date is blank.
 */
interface MovementHead {
  movementType: string;
  warehouseId: string;
  businessDate?: string;
  reason: string;
  remark?: string;
}

/**
 * Fields left out are filled in by `toBatch`: a drawn batch number, the item's shelf life, an
 * expiry date worked out from it, and the quality QUALIFIED.
 */
export interface NewBatch {
  itemId: string;
  qty: Decimal;
  unitCost: Decimal;
  unit?: string;
  batchNo?: string;
  producedDate?: string;
  expiryDate?: string;
  shelfLifeDays?: number;
  quality?: Quality;
}

interface Portion {
  batchId: string;
  qty: Decimal;
}

export interface Demand {
  itemId: string;
  qty: Decimal;
}

/**
 * Marks the batch that carries negative stock, at most one created per item and warehouse.
 * findShortfall recognises it by this number.
 */
const shortfallBatchNo = '负库存';

export const batchOf = (books: Books, id: string | undefined): Batch => found(books.batches, id, '批次');
export const documentAmount = (document: StockMovementDocument): Decimal => sumOf(document.lines, line => line.amount);

/** Each line becomes a batch of its own. */
export function receive(books: Books, head: MovementHead, lines: NewBatch[]): StockMovementDocument {
  const inboundDate = day(head.businessDate) || today();
  const written = lines.map(line => {
    const batch = toBatch(books, head.warehouseId, inboundDate, line);
    // The batch must be in the books before `toLine`, which looks it up by its id.
    books.batches.push(batch);
    const stored = toLine(books, [{ batchId: batch.id, qty: line.qty }]);
    // Comes after the line is made, so the document states the full quantity even if part of the
    // batch is used up at once. Goods under inspection cover nothing until they pass.
    if (batch.quality === 'QUALIFIED') coverShortfall(books, batch);
    // Changes the label of the unit alone; the quantity is not converted.
    return { ...stored, unit: line.unit || stored.unit };
  });
  return write(books, 'IN', head, written);
}

/** Sets what the goods of a line that has just been received have cost together. */
export function revalue(books: Books, line: StoredMovementLine, amount: Decimal): void {
  // 100 for 3 pieces gives 33.333333 each. The amount is then worked out again as 99.999999, so
  // that it equals quantity times unit cost exactly, as the batch is valued.
  const unitCost = round(divide(amount, line.qty), 6);
  // The line, its allocations and the stored batches each hold a copy of the cost. Leaving one out
  // would make the stock value differ from the documents.
  for (const valued of [line, ...line.batchAllocations, ...line.batchAllocations.map(({ batchId }) => batchOf(books, batchId))])
    valued.unitCost = unitCost;
  line.amount = multiply(line.qty, unitCost);
}

/** Issues unreserved, qualified stock, oldest first. Expired stock is included only with `expiredToo`. */
export function issue(books: Books, head: MovementHead, demands: Demand[], { expiredToo = false } = {}): StockMovementDocument {
  const { allowNegativeStock } = masterRecord(books, 'warehouses', head.warehouseId);
  // Demands are met in turn, so a second line for the same item sees what the first has left. A
  // shortage on a later line is thrown after earlier batches were lowered, so undoing that is up
  // to the caller.
  const written = demands.map(demand => {
    const { portions, missing } = choose(books, head.warehouseId, demand, expiredToo);
    if (isPositive(missing)) {
      if (!allowNegativeStock) throw shortage(books, head.warehouseId, demand, missing);
      // What is missing is booked on the shortfall batch, which sinks below zero: issuing 4 from
      // an empty warehouse leaves it at -4.
      portions.push({ batchId: shortfallBatch(books, head.warehouseId, demand.itemId).id, qty: missing });
    }
    for (const { batchId, qty } of portions) shift(batchOf(books, batchId), 'qty', subtract(0, qty));
    return toLine(books, portions);
  });
  return write(books, 'OUT', head, written);
}

/** Takes from the named batches: what was reserved there (`locked`), or what an inspection has held back. */
export function issueFrom(books: Books, head: MovementHead, portions: Portion[], { locked = false } = {}): StockMovementDocument {
  // Each portion is checked against what the ones before it have left, so a batch named twice
  // cannot be overdrawn. Neither expiry nor quality is looked at here.
  for (const { batchId, qty } of portions) {
    const batch = batchOf(books, batchId);
    if (exceeds(qty, locked ? batch.lockedQty : freeQty(batch))) throw invalid(`批次 ${batch.batchNo} 的库存不足`);
    shift(batch, 'qty', subtract(0, qty));
    // Both figures fall together, so the free quantity stays the same: 30 with 25 locked becomes
    // 20 with 15 locked after shipping 10, and 5 are free before and after.
    if (locked) shift(batch, 'lockedQty', subtract(0, qty));
  }
  return write(books, 'OUT', head, linesFor(books, portions));
}

/** Puts goods back into the batches that they were issued from. */
export function putBack(books: Books, head: MovementHead, portions: Portion[]): StockMovementDocument {
  // The batches keep their inbound dates, so returned goods regain their place in the issuing
  // order. How much may go back is for the caller to check.
  for (const { batchId, qty } of portions) shift(batchOf(books, batchId), 'qty', qty);
  return write(books, 'IN', head, linesFor(books, portions));
}

/** Locks stock that may be sold, the earliest inbound first; all of the demand or nothing. */
export function reserve(books: Books, warehouseId: string, demand: Demand): Portion[] {
  const { portions, missing } = choose(books, warehouseId, demand, false);
  // Applies even in a warehouse that allows negative stock: a reservation needs goods that are
  // there.
  if (isPositive(missing)) throw shortage(books, warehouseId, demand, missing);
  for (const { batchId, qty } of portions) shift(batchOf(books, batchId), 'lockedQty', qty);
  return portions;
}

export function unlock(books: Books, { batchId, qty }: Portion): void {
  shift(batchOf(books, batchId), 'lockedQty', subtract(0, qty));
}

/** Ends an inspection: the passed quantity becomes a qualified batch of the same number, and the rest stays isolated. */
export function passInspection(books: Books, batchId: string, passedQty: Decimal): void {
  const held = batchOf(books, batchId);
  held.quality = 'ISOLATED';
  if (!isPositive(passedQty)) return;
  // Copied before the held batch is lowered, so number, dates and cost carry over. Of 10 held with
  // 8 passed, 8 become usable and 2 stay isolated. No document is needed, as the total does not
  // change.
  const passed: Batch = { ...held, id: newId(), qty: passedQty, quality: 'QUALIFIED' };
  shift(held, 'qty', subtract(0, passedQty));
  // Inserted right before the held batch, because batches with the same inbound date are issued in
  // list order.
  books.batches.splice(books.batches.indexOf(held), 0, passed);
  coverShortfall(books, passed);
}

/**
 * Cannot fall below zero: the shortfall batch has no positive free quantity and is left out.
 */
export const availableQty = (books: Books, warehouseId: string, itemId: string): Decimal =>
  sumOf(usableBatches(books, warehouseId, itemId, false), freeQty);

const freeQty = (batch: Batch) => subtract(batch.qty, batch.lockedQty);

function shift(batch: Batch, field: 'qty' | 'lockedQty', by: Decimal): void {
  batch[field] = add(batch[field], by);
}

function usableBatches(books: Books, warehouseId: string, itemId: string, expiredToo: boolean): Batch[] {
  // Dates are compared as text in year-month-day form, and goods may still leave on their expiry
  // day itself. Filtering makes a new array, so sorting it does not reorder the books.
  return books.batches
    .filter(batch => batch.itemId === itemId && batch.warehouseId === warehouseId && batch.quality === 'QUALIFIED')
    .filter(batch => isPositive(freeQty(batch)) && (expiredToo || !batch.expiryDate || batch.expiryDate >= today()))
    .sort((one, other) => one.inboundDate.localeCompare(other.inboundDate));
}

/**
 * Only plans and changes nothing. A demand of 0.25 against batches of 0.2 and 0.1 yields portions
 * of 0.2 and 0.05; whatever no batch can cover comes back as `missing`.
 */
function choose(books: Books, warehouseId: string, demand: Demand, expiredToo: boolean) {
  const portions: Portion[] = [];
  let missing = demand.qty;
  for (const batch of usableBatches(books, warehouseId, demand.itemId, expiredToo)) {
    if (!isPositive(missing)) break;
    const qty = least(missing, freeQty(batch));
    portions.push({ batchId: batch.id, qty });
    missing = subtract(missing, qty);
  }
  return { portions, missing };
}

function shortage(books: Books, warehouseId: string, { itemId, qty }: Demand, missing: Decimal): Refusal {
  const { itemName } = masterRecord(books, 'items', itemId);
  const { warehouseName } = masterRecord(books, 'warehouses', warehouseId);
  const message = `「${itemName}」在${warehouseName}的可用库存不足：需要 ${qty}，可用 ${subtract(qty, missing)}`;
  return new Refusal(400, message, 'INSUFFICIENT_STOCK');
}

const findShortfall = (books: Books, warehouseId: string, itemId: string) =>
  books.batches.find(batch => batch.batchNo === shortfallBatchNo && batch.itemId === itemId && batch.warehouseId === warehouseId);

function shortfallBatch(books: Books, warehouseId: string, itemId: string): Batch {
  const known = findShortfall(books, warehouseId, itemId);
  if (known) return known;
  // No purchase has set a price for goods that are not there, so the reference cost stands in.
  const unitCost = price(masterRecord(books, 'items', itemId).referenceCost);
  const batch = toBatch(books, warehouseId, today(), { itemId, qty: '0', unitCost, batchNo: shortfallBatchNo });
  books.batches.push(batch);
  return batch;
}

/** Incoming goods first offset negative stock. */
function coverShortfall(books: Books, arrived: Batch): void {
  const shortfall = findShortfall(books, arrived.warehouseId, arrived.itemId);
  // A shortfall batch that is back at zero stays in the books and is used again next time.
  if (!shortfall || !exceeds(0, shortfall.qty)) return;
  // With -4 in the books and 10 arriving, 4 are covered: the shortfall ends at 0 and the new batch
  // at 6. The total stays the same.
  const covered = least(arrived.qty, subtract(0, shortfall.qty));
  shift(shortfall, 'qty', covered);
  shift(arrived, 'qty', subtract(0, covered));
}

function toBatch(books: Books, warehouseId: string, inboundDate: string, line: NewBatch): Batch {
  const { itemId, qty, unitCost, quality = 'QUALIFIED' } = line;
  const shelfLifeDays = Math.trunc(line.shelfLifeDays ?? masterRecord(books, 'items', itemId).shelfLifeDays);
  const producedDate = day(line.producedDate);
  // A stated expiry date wins. Otherwise it is production date plus shelf life, and without either
  // of these the batch has no expiry.
  const expiryDate = day(line.expiryDate) || (producedDate && shelfLifeDays > 0 ? daysLater(producedDate, shelfLifeDays) : '');
  if (expiryDate && expiryDate < producedDate) throw invalid('到期日期不能早于生产日期');
  const batchNo = line.batchNo?.trim() || nextNumber(books, inboundDate.replaceAll('-', ''), 6);
  return { id: newId(), batchNo, itemId, warehouseId, qty, lockedQty: '0', unitCost, inboundDate, producedDate, expiryDate, quality };
}

const linesFor = (books: Books, portions: Portion[]) => portions.map(portion => toLine(books, [portion]));

/** The document line for the batch portions of one item. */
function toLine(books: Books, portions: Portion[]): StoredMovementLine {
  // All portions must belong to the same item, because name, code and unit are taken from the
  // first batch.
  const batches = portions.map(({ batchId }) => batchOf(books, batchId));
  const batchAllocations = portions.map(
    (portion, index): BatchAllocation => ({ ...portion, batchNo: batches[index].batchNo, unitCost: batches[index].unitCost }),
  );
  const item = masterRecord(books, 'items', batches[0].itemId);
  const qty = sumOf(portions, portion => portion.qty);
  const amount = sumOf(batchAllocations, taken => multiply(taken.qty, taken.unitCost));
  const only = batches.length === 1 ? batches[0] : undefined;
  return {
    id: newId(),
    itemId: item.id,
    itemNameSnapshot: item.itemName,
    itemCodeSnapshot: item.itemCode,
    qty,
    unit: item.baseUnit,
    unitCost: round(divide(amount, qty), 6),
    amount,
    batchNo: [...new Set(batches.map(batch => batch.batchNo))].join('、'),
    producedDate: only?.producedDate ?? '',
    expiryDate: only?.expiryDate ?? '',
    batchAllocations,
  };
}

/**
 * The head is spread first, so that the normalised date and remark replace the raw ones.
 */
function write(books: Books, direction: Direction, head: MovementHead, lines: StoredMovementLine[]): StockMovementDocument {
  const { warehouseName, warehouseCode } = masterRecord(books, 'warehouses', head.warehouseId);
  const businessDate = day(head.businessDate) || today();
  const document: StockMovementDocument = {
    ...head,
    id: newId(),
    documentNo: documentNumber(books, direction === 'IN' ? 'RK' : 'CK', businessDate),
    direction,
    businessDate,
    warehouseName,
    warehouseCode,
    remark: head.remark ?? '',
    status: 'COMPLETED',
    lines,
  };
  // The newest document stands first in the list.
  books.documents.unshift(document);
  return document;
}
