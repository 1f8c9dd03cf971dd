/*
 * Keeps purchase orders from draft through receipt, return and payment, working directly on the
 * order objects held in the shared `books`. Goods received are booked into stock through
 * `receive`, and inspections may follow; a decision to return goods comes back here as a reduction
 * of the order line. Functions that change quantities or payments finish with `recount`, which
 * derives the amounts from lines and payments and, for a running order, the status through
 * `progressOf`. Between submission and closing, the status is therefore a result of the figures
 * rather than something to set by hand.
 */
import {
  type InspectionDecision,
  openPurchaseQty,
  type PaymentPayload,
  type PaymentPlan,
  type PaymentPlanPayload,
  type PaymentRecord,
  type ProcurementSummary,
  type PurchaseOrder,
  type PurchaseOrderLine,
  type PurchaseOrderPayload,
  type PurchaseReceipt,
  type StoredPurchaseReceipt,
} from '../../../../common/api/supplyChain';
import { add, type Decimal, divide, exceeds, greatest, isPositive, multiply, round, subtract, sumOf } from '../../../../common/decimal';
import {
  activeRecord,
  type Books,
  day,
  documentNumber,
  found,
  type Inspection,
  invalid,
  newId,
  now,
  price,
  quantity,
  requireStatus,
  someLines,
  today,
} from './books';
import { decideInspection, raiseInspection } from './inspections';
import { documentAmount, type NewBatch, receive } from './stock';

const awaitingGoods = ['SUBMITTED', 'PART_RECEIVED'];
/**
 * `recount` recomputes the status just for orders in this list, so DRAFT, CLOSED and VOIDED stay
 * as they were set.
 */
const running = [...awaitingGoods, 'RECEIVED', 'PART_PAID', 'PAID'];

export const purchaseOrder = (books: Books, id: string) => found(books.purchaseOrders, id, '采购订单');

export function createPurchaseOrder(books: Books, sent: PurchaseOrderPayload): PurchaseOrder {
  const supplier = activeRecord(books, 'suppliers', sent.supplierId);
  const warehouse = activeRecord(books, 'warehouses', sent.receiptWarehouseId);
  const orderDate = day(sent.orderDate) || today();
  // The zero amounts are placeholders: `recount` prices the lines before the order is returned,
  // and it leaves the DRAFT status alone.
  const order: PurchaseOrder = {
    id: newId(),
    purchaseOrderNo: documentNumber(books, 'CG', orderDate),
    status: 'DRAFT',
    supplierId: supplier.id,
    supplierName: supplier.supplierName,
    receiptWarehouseId: warehouse.id,
    warehouseName: warehouse.warehouseName,
    orderDate,
    expectedDate: day(sent.expectedDate),
    remark: sent.remark ?? '',
    closeReason: '',
    totalAmount: '0',
    paidAmount: '0',
    unpaidAmount: '0',
    lines: someLines(sent.lines).map(line => toLine(books, line)),
    receipts: [],
    paymentPlans: [],
    payments: [],
    createdAt: now(),
  };
  books.purchaseOrders.unshift(order);
  return recount(order);
}

export function submitPurchaseOrder(books: Books, id: string): PurchaseOrder {
  const order = purchaseOrder(books, id);
  requireStatus(order, ['DRAFT'], '提交');
  order.status = 'SUBMITTED';
  return order;
}

/** Closes the quantities that have not been received. A draft is voided instead. */
export function closePurchaseOrder(books: Books, id: string, reason = ''): PurchaseOrder {
  const order = purchaseOrder(books, id);
  requireStatus(order, ['DRAFT', ...running], '关闭');
  // Plain assignment is enough, because `closedQty` starts at '0' and an order that was closed or
  // voided no longer passes the status check above.
  for (const line of order.lines) line.closedQty = openPurchaseQty(line);
  // The new status is in place before `recount` runs and survives it, since neither value counts
  // as running.
  return recount(Object.assign(order, { status: order.status === 'DRAFT' ? 'VOIDED' : 'CLOSED', closeReason: reason }));
}

export function receiveGoods(books: Books, id: string, sent: PurchaseReceipt): StoredPurchaseReceipt {
  const order = purchaseOrder(books, id);
  requireStatus(order, awaitingGoods, '收货');
  const warehouse = activeRecord(books, 'warehouses', sent.warehouseId || order.receiptWarehouseId);
  const overReceipts: string[] = [];
  const arrivals = someLines(sent.lines).map(({ batchNo, producedDate, expiryDate, ...arrival }): NewBatch => {
    const line = found(order.lines, arrival.purchaseOrderLineId, '订单明细');
    const qty = quantity(arrival.receivedQty, '收货数量');
    // Receiving more than is open is allowed with a reason, which ends up in the remark of both
    // the stock document and the receipt. A blank reason is refused.
    if (exceeds(qty, openPurchaseQty(line))) {
      if (!arrival.overReceiptReason?.trim()) throw invalid(`「${line.itemNameSnapshot}」超过待收数量，请填写超收原因`);
      overReceipts.push(`${line.itemNameSnapshot}超收：${arrival.overReceiptReason.trim()}`);
    }
    // Updated inside the loop, so two sent lines for the same order line are checked one after the
    // other: with 10 open, a 6 followed by another 6 exceeds the remaining 4 and needs a reason.
    line.receivedQty = add(line.receivedQty, qty);
    const quality = arrival.inspectionRequired ? 'PENDING_INSPECTION' : 'QUALIFIED';
    // `??` falls back just when no cost was sent, so a 0 is not replaced by the order price. This
    // cost goes to the stock batch; the amount payable stays based on the order line's price and
    // tax rate.
    return { itemId: line.itemId, qty, unitCost: price(arrival.unitCost ?? line.unitPrice), batchNo, producedDate, expiryDate, quality };
  });
  const remark = [sent.remark, ...overReceipts].filter(Boolean).join('；');
  const head = { movementType: 'PURCHASE_RECEIPT', warehouseId: warehouse.id, businessDate: sent.receiptDate, remark };
  const document = receive(books, { ...head, reason: `采购收货 ${order.purchaseOrderNo}` }, arrivals);
  const receipt: StoredPurchaseReceipt = {
    id: newId(),
    receiptNo: documentNumber(books, 'SH', document.businessDate),
    purchaseOrderId: order.id,
    purchaseOrderNo: order.purchaseOrderNo,
    supplierName: order.supplierName,
    warehouseName: warehouse.warehouseName,
    receiptDate: document.businessDate,
    totalQty: sumOf(arrivals, arrival => arrival.qty),
    totalAmount: documentAmount(document),
    inventoryDocumentNo: document.documentNo,
    status: 'COMPLETED',
    remark,
  };
  // Matches by position, so the document must hold one line per sent line in the same order. It
  // runs after the receipt is built because the inspection carries the receipt number.
  for (const [index, { inspectionRequired, purchaseOrderLineId }] of sent.lines.entries())
    if (inspectionRequired)
      raiseInspection(books, document.lines[index], { sourceType: 'PURCHASE', sourceNo: receipt.receiptNo, purchaseOrderLineId });
  // Has to come before `recount`: `progressOf` looks at the number of receipts, and a first
  // partial delivery would otherwise remain SUBMITTED.
  order.receipts.push(receipt);
  recount(order);
  return receipt;
}

/** Decides an inspection; goods that go back to their supplier become a purchase return and reduce the amount payable. */
export function decideOnGoods(books: Books, id: string, sent: InspectionDecision): Inspection {
  const { inspection, document } = decideInspection(books, id, sent);
  // Other decisions, or a return without a stock document, leave the order untouched.
  if (sent.decision !== 'RETURN' || !document) return inspection;
  const order = books.purchaseOrders.find(({ lines }) => lines.some(line => line.id === inspection.purchaseOrderLineId))!;
  const line = found(order.lines, inspection.purchaseOrderLineId, '订单明细');
  const returnQty = document.lines[0].qty;
  // `receivedQty` is not reduced, so returned goods do not reopen the order for delivery; they
  // lower the amount. If the order was already paid, `unpaidAmount` can fall below zero.
  line.returnedQty = add(line.returnedQty, returnQty);
  recount(order);
  books.purchaseReturns.unshift({
    id: newId(),
    returnNo: documentNumber(books, 'CT'),
    purchaseOrderNo: order.purchaseOrderNo,
    supplierName: order.supplierName,
    itemName: line.itemNameSnapshot,
    returnDate: document.businessDate,
    returnQty,
    totalAmount: amountFor(line, returnQty),
    reason: sent.remark || '来料质检不合格',
    status: 'COMPLETED',
  });
  return inspection;
}

export function addPaymentPlan(books: Books, id: string, sent: PaymentPlanPayload): PaymentPlan {
  const order = purchaseOrder(books, id);
  requireStatus(order, running, '添加付款计划');
  // Rounded first, so that the amount compared with the limit is the one stored.
  const plannedAmount = quantity(round(sent.plannedAmount, 2), '计划金额');
  // Can be negative when returns or closing have lowered the order total after planning, hence the
  // floor of 0 in the message.
  const unplanned = subtract(order.totalAmount, ...order.paymentPlans.map(plan => plan.plannedAmount));
  if (exceeds(plannedAmount, unplanned)) throw invalid(`付款计划合计不能超过订单金额，还可计划 ${greatest(0, unplanned)} 元`);
  // A blank name becomes the next instalment number: with two plans present, 第 3 期.
  const planName = sent.planName?.trim() || `第 ${order.paymentPlans.length + 1} 期`;
  const plan = { id: newId(), planName, dueDate: day(sent.dueDate), plannedAmount, paidAmount: '0' };
  order.paymentPlans.push(plan);
  return plan;
}

/** A closed order can still be paid for the goods received. */
export function pay(books: Books, sent: PaymentPayload): PaymentRecord {
  const order = purchaseOrder(books, sent.purchaseOrderId);
  requireStatus(order, [...running, 'CLOSED'], '登记付款');
  const amount = quantity(round(sent.amount, 2), '付款金额');
  // The limit is the unpaid amount of the whole order, including goods not yet received, so paying
  // in advance is possible.
  if (exceeds(amount, order.unpaidAmount)) throw invalid(`付款金额不能超过未付金额 ${greatest(0, order.unpaidAmount)} 元`);
  const { paymentMethod = '', paymentPlanId = '', remark = '' } = sent;
  if (paymentPlanId) {
    const plan = found(order.paymentPlans, paymentPlanId, '付款计划');
    plan.paidAmount = add(plan.paidAmount, amount);
  }
  const paymentDate = day(sent.paymentDate) || today();
  const payment = {
    id: newId(),
    paymentNo: documentNumber(books, 'FK', paymentDate),
    paymentDate,
    amount,
    paymentMethod,
    paymentPlanId,
    remark,
  };
  order.payments.push(payment);
  // `paidAmount` is summed from `payments`, so the payment must be in the list by now.
  recount(order);
  return payment;
}

/**
 * Includes goods sent back by customers as well as purchases, since just production is excluded.
 */
export const incomingInspections = (books: Books) => books.inspections.filter(inspection => inspection.sourceType !== 'PRODUCTION');

export function procurementSummary(books: Books): ProcurementSummary {
  const placed = books.purchaseOrders.filter(order => order.status !== 'DRAFT');
  // Drafts count in `orderCount` but not in the amounts. An overpaid order counts as 0 unpaid
  // instead of offsetting others: 100 and -30 give 100, not 70.
  return {
    orderCount: books.purchaseOrders.length,
    pendingReceiptCount: placed.filter(order => awaitingGoods.includes(order.status)).length,
    pendingInspectionCount: incomingInspections(books).filter(inspection => inspection.result === 'PENDING').length,
    purchaseAmount: sumOf(placed, order => order.totalAmount),
    unpaidAmount: sumOf(placed, order => greatest(0, order.unpaidAmount)),
  };
}

/**
 * Code and name are copied, so later changes to the item do not alter the order.
 */
function toLine(books: Books, sent: PurchaseOrderPayload['lines'][number]): PurchaseOrderLine {
  const item = activeRecord(books, 'items', sent.itemId);
  return {
    id: newId(),
    itemId: item.id,
    itemCodeSnapshot: item.itemCode,
    itemNameSnapshot: item.itemName,
    orderedQty: quantity(sent.orderedQty),
    unitPrice: price(sent.unitPrice),
    taxRate: price(sent.taxRate, '税率'),
    lineAmount: '0',
    requiredDate: day(sent.requiredDate),
    receivedQty: '0',
    returnedQty: '0',
    closedQty: '0',
  };
}

/**
 * `taxRate` is a percentage on top of the price: 10 at 5 with a rate of 13 gives 50 × 1.13 = 56.5.
 * Rounding happens per line, so the order total is a sum of rounded amounts.
 */
const amountFor = ({ unitPrice, taxRate }: PurchaseOrderLine, qty: Decimal) =>
  round(multiply(multiply(qty, unitPrice), add(1, divide(taxRate, 100))), 2);

/** Recalculates amounts and status from the receipts, returns and payments. */
function recount(order: PurchaseOrder): PurchaseOrder {
  // What is billed is received plus still expected minus returned: 4 received, 6 open and 1
  // returned price 9. Over-receipts therefore raise the amount.
  for (const line of order.lines)
    line.lineAmount = amountFor(line, subtract(add(line.receivedQty, openPurchaseQty(line)), line.returnedQty));
  // The order of these steps matters: the total needs fresh line amounts, and `progressOf` reads
  // the paid and unpaid amounts.
  order.totalAmount = sumOf(order.lines, line => line.lineAmount);
  order.paidAmount = sumOf(order.payments, payment => payment.amount);
  order.unpaidAmount = subtract(order.totalAmount, order.paidAmount);
  if (running.includes(order.status)) order.status = progressOf(order);
  return order;
}

function progressOf({ lines, receipts, paidAmount, unpaidAmount }: PurchaseOrder): string {
  // Open quantities outrank payment: an order paid in full before delivery stays SUBMITTED or
  // PART_RECEIVED until nothing is open.
  if (lines.some(line => isPositive(openPurchaseQty(line)))) return receipts.length > 0 ? 'PART_RECEIVED' : 'SUBMITTED';
  if (!isPositive(paidAmount)) return 'RECEIVED';
  // A negative unpaid amount, as after a return of paid goods, also counts as PAID.
  return isPositive(unpaidAmount) ? 'PART_PAID' : 'PAID';
}
