/*
 * Carries sales orders from draft through confirmation, allocation, shipment and return, changing
 * the order objects in the shared `books`. Allocation reserves stock batch by batch; `ship`
 * consumes those reservations and notes on the shipment which batches were used, and `takeBack`
 * relies on that record to bring goods back with their cost and dates. Orders that are cancelled
 * or closed go through `end`, which unlocks what was not shipped. Quantities live on the lines and
 * the order's own figures are sums made by `recount`, whereas the status is set explicitly.
 */
import {
  openSalesQty,
  type SalesOrder,
  type SalesOrderLine,
  type SalesOrderPayload,
  type SalesReservation,
  type SalesReturn,
  type SalesReturnPayload,
  type SalesShipment,
  type SalesShipmentLine,
  type SalesSummary,
  type ShipmentPayload,
} from '../../../../common/api/supplyChain';
import { add, type Decimal, divide, exceeds, isPositive, least, multiply, round, subtract, sumOf } from '../../../../common/decimal';
import { Refusal } from '../../kit';
import { componentsFor, recipeOf } from './boms';
import {
  activeRecord,
  type Books,
  day,
  documentNumber,
  found,
  invalid,
  masterRecord,
  newId,
  price,
  quantity,
  requireStatus,
  someLines,
  today,
} from './books';
import { raiseInspection } from './inspections';
import { batchOf, type Demand, issueFrom, type NewBatch, receive, reserve, unlock } from './stock';

/**
 * Makes the optional fields of `SalesOrder` mandatory, so that lists such as `reservations` can be
 * used without checks.
 */
type Order = Required<SalesOrder>;

/**
 * Shipping needs an allocation first, because `shipLine` draws its batches from the reservations.
 */
const shippable = ['ALLOCATED', 'PART_SHIPPED'];
const toFulfil = ['CONFIRMED', ...shippable];

export const salesOrder = (books: Books, id: string) => found(books.salesOrders, id, '销售订单');
/**
 * `flatMap` builds a new array, so sorting it by descending number does not reorder the shipments
 * inside the orders.
 */
export const allShipments = (books: Books) =>
  books.salesOrders.flatMap(order => order.shipments).sort((one, other) => other.shipmentNo.localeCompare(one.shipmentNo));

export function createSalesOrder(books: Books, sent: SalesOrderPayload): Order {
  const customer = activeRecord(books, 'customers', sent.customerId);
  const warehouse = activeRecord(books, 'warehouses', sent.shipWarehouseId);
  const orderDate = day(sent.orderDate) || today();
  const lines = someLines(sent.lines).map(line => toLine(books, line));
  const order: Order = {
    id: newId(),
    salesOrderNo: documentNumber(books, 'XS', orderDate),
    status: 'DRAFT',
    customerId: customer.id,
    customerName: customer.customerName,
    shipWarehouseId: warehouse.id,
    shipWarehouseName: warehouse.warehouseName,
    orderDate,
    requiredShipDate: day(sent.requiredShipDate),
    externalId: sent.externalId ?? '',
    remark: sent.remark ?? '',
    closeReason: '',
    totalQty: sumOf(lines, line => line.orderedQty),
    totalAmount: sumOf(lines, amountOf),
    allocatedQty: '0',
    shippedQty: '0',
    returnedQty: '0',
    lines,
    reservations: [],
    shipments: [],
  };
  books.salesOrders.unshift(order);
  return order;
}

export function actOnOrder(books: Books, id: string, action: string, reason = ''): Order {
  const order = salesOrder(books, id);
  switch (action) {
    case 'confirm':
      requireStatus(order, ['DRAFT'], '确认订单');
      return Object.assign(order, { status: 'CONFIRMED' });
    case 'allocate':
      requireStatus(order, ['CONFIRMED'], '分配库存');
      return allocate(books, order);
    case 'cancel':
      // Partly shipped orders can be cancelled too; they end as SHIPPED instead of CANCELLED.
      requireStatus(order, ['DRAFT', ...toFulfil], '取消订单');
      // What was delivered stays sold.
      return end(books, order, isPositive(order.shippedQty) ? 'SHIPPED' : 'CANCELLED', reason);
    case 'close':
      requireStatus(order, [...toFulfil, 'SHIPPED'], '关闭订单');
      return end(books, order, 'CLOSED', reason);
    default:
      throw new Refusal(404, '没有这项订单操作', 'NOT_FOUND');
  }
}

export function ship(books: Books, id: string, sent: ShipmentPayload): SalesShipment {
  const order = salesOrder(books, id);
  requireStatus(order, shippable, '发货');
  // `shipLine` updates the order line and its reservations as it goes, so a line sent twice is
  // checked against what the first one left open.
  const lines = someLines(sent.lines).map(line => shipLine(order, line.salesOrderLineId, quantity(line.shippedQty, '发货数量')));
  const shipmentDate = day(sent.shipmentDate) || today();
  // Virtual lines have no batches. If a shipment holds nothing else, `portions` is empty, no stock
  // document is issued and its number stays blank.
  const portions = lines.flatMap(line => line.batches).map(({ batchId, qty }) => ({ batchId, qty }));
  const head = {
    movementType: 'SALES_ISSUE',
    warehouseId: order.shipWarehouseId,
    businessDate: shipmentDate,
    reason: `销售发货 ${order.salesOrderNo}`,
  };
  // The stock was reserved when the order was allocated, which is why `issueFrom` is called with
  // `locked`.
  const shipment: SalesShipment = {
    id: newId(),
    shipmentNo: documentNumber(books, 'FH', shipmentDate),
    salesOrderId: order.id,
    status: 'COMPLETED',
    customerName: order.customerName,
    warehouseId: order.shipWarehouseId,
    warehouseName: order.shipWarehouseName,
    shipmentDate,
    inventoryDocumentNo: portions.length > 0 ? issueFrom(books, head, portions, { locked: true }).documentNo : '',
    lines,
  };
  order.shipments.push(shipment);
  // Read after `shipLine` has raised `shippedQty`; any earlier, the last shipment would still look
  // partial.
  order.status = order.lines.some(line => isPositive(openSalesQty(line))) ? 'PART_SHIPPED' : 'SHIPPED';
  recount(order);
  return shipment;
}

/** Returned goods become new batches with the cost and the dates of those that they were shipped from. */
export function takeBack(books: Books, sent: SalesReturnPayload): SalesReturn {
  const shipment = found(allShipments(books), sent.shipmentId, '发货单');
  const order = salesOrder(books, shipment.salesOrderId);
  // A value other than QUALIFIED, or none, sends the goods to inspection.
  const quality = sent.qualityStatus === 'QUALIFIED' ? 'QUALIFIED' : 'PENDING_INSPECTION';
  // A returned line may span several batches and becomes one arrival per batch, since cost and
  // dates can differ between them.
  const arrivals = someLines(sent.lines).flatMap(({ shipmentLineId, returnQty }) =>
    returnLine(order, found(shipment.lines, shipmentLineId, '发货明细'), quantity(returnQty, '退货数量')).map(
      ({ source, qty }): NewBatch => {
        const { itemId, unitCost, producedDate, expiryDate } = batchOf(books, source.batchId);
        return { itemId, qty, unitCost, producedDate, expiryDate, shelfLifeDays: 0, quality };
      },
    ),
  );
  const head = {
    movementType: 'SALES_RETURN',
    warehouseId: sent.receiptWarehouseId || shipment.warehouseId,
    businessDate: sent.returnDate,
  };
  const document = receive(books, { ...head, reason: `销售退货 ${order.salesOrderNo}` }, arrivals);
  const taken: SalesReturn = {
    id: newId(),
    returnNo: documentNumber(books, 'XT', document.businessDate),
    shipmentId: shipment.id,
    status: 'COMPLETED',
    customerName: order.customerName,
    warehouseName: document.warehouseName,
    returnDate: document.businessDate,
    reasonCode: sent.reasonCode || 'CUSTOMER_RETURN',
    inventoryDocumentNo: document.documentNo,
  };
  // Comes after the return is built, because the inspections refer to its number.
  if (quality !== 'QUALIFIED')
    for (const line of document.lines) raiseInspection(books, line, { sourceType: 'SALES_RETURN', sourceNo: taken.returnNo });
  books.salesReturns.unshift(taken);
  // `returnLine` has already raised `returnedQty` on the order lines; this carries it up to the
  // order.
  recount(order);
  return taken;
}

export function salesSummary({ salesOrders: orders }: Books): SalesSummary {
  // Consumed and released reservations are left out, and a partly shipped one counts with its
  // remainder: 10 reserved and 4 consumed add 6.
  const active = orders.flatMap(order => order.reservations).filter(reservation => reservation.status === 'ACTIVE');
  return {
    orderCount: orders.length,
    pendingFulfillmentCount: orders.filter(order => toFulfil.includes(order.status)).length,
    shippedCount: orders.filter(order => order.status === 'SHIPPED').length,
    activeReservedQty: sumOf(active, stillLocked),
    orderAmount: sumOf(
      orders.flatMap(order => order.lines),
      amountOf,
    ),
  };
}

function toLine(books: Books, sent: SalesOrderPayload['lines'][number]): SalesOrderLine {
  const item = activeRecord(books, 'items', sent.itemId);
  // ASSEMBLED and KIT are open to COMBO_SKU items alone. As other modes are refused here,
  // `demandsOf` can treat whatever is neither VIRTUAL nor KIT as a demand for the item itself.
  const modes = ['STANDARD', 'VIRTUAL', ...(item.itemType === 'COMBO_SKU' ? ['ASSEMBLED', 'KIT'] : [])];
  if (!modes.includes(sent.fulfillmentMode)) throw invalid(`「${item.itemName}」不能使用这种履约方式`);
  return {
    id: newId(),
    itemId: item.id,
    itemNameSnapshot: item.itemName,
    itemCodeSnapshot: item.itemCode,
    fulfillmentMode: sent.fulfillmentMode,
    unitPrice: price(sent.unitPrice),
    orderedQty: quantity(sent.orderedQty),
    allocatedQty: '0',
    shippedQty: '0',
    returnedQty: '0',
    closedQty: '0',
  };
}

function demandsOf(books: Books, { itemId, orderedQty, fulfillmentMode, itemNameSnapshot }: SalesOrderLine): Demand[] {
  if (fulfillmentMode === 'VIRTUAL') return [];
  if (fulfillmentMode !== 'KIT') return [{ itemId, qty: orderedQty }];
  // Looked up at allocation, so the recipe found then decides the components, not the one at order
  // entry. Later shipments follow the reservations and do not read it again.
  const recipe = recipeOf(books, masterRecord(books, 'items', itemId));
  if (!recipe) throw invalid(`「${itemNameSnapshot}」没有已生效的 BOM，无法按子件扣减`);
  return componentsFor(recipe, orderedQty);
}

function allocate(books: Books, order: Order): Order {
  for (const line of order.lines) {
    // One demand can be met from several batches, and each portion gets its own reservation. The
    // order line's id is kept on it because `shipLine` finds reservations that way, even for kit
    // components whose item differs from the line's.
    for (const demand of demandsOf(books, line))
      for (const { batchId, qty } of reserve(books, order.shipWarehouseId, demand))
        order.reservations.push({
          id: newId(),
          salesOrderLineId: line.id,
          itemId: demand.itemId,
          itemName: masterRecord(books, 'items', demand.itemId).itemName,
          batchId,
          batchNo: batchOf(books, batchId).batchNo,
          reservedQty: qty,
          consumedQty: '0',
          status: 'ACTIVE',
        });
    // Counted in units of the ordered item, not of its components, and set for virtual lines as
    // well, although nothing is reserved for them.
    line.allocatedQty = line.orderedQty;
  }
  order.status = 'ALLOCATED';
  return recount(order);
}

const stillLocked = (reservation: SalesReservation) => subtract(reservation.reservedQty, reservation.consumedQty);

/** Closes the unshipped quantities and releases their reserved stock. */
function end(books: Books, order: Order, status: string, closeReason: string): Order {
  for (const reservation of order.reservations.filter(({ status }) => status === 'ACTIVE')) {
    // Just the unconsumed part is unlocked; the rest has already left with a shipment.
    unlock(books, { batchId: reservation.batchId, qty: stillLocked(reservation) });
    reservation.status = 'RELEASED';
  }
  // With the reservations released, the allocated quantity shrinks to what was shipped.
  for (const line of order.lines) Object.assign(line, { closedQty: openSalesQty(line), allocatedQty: line.shippedQty });
  return recount(Object.assign(order, { status, closeReason }));
}

function shipLine(order: Order, lineId: string, shippedQty: Decimal): SalesShipmentLine {
  const line = found(order.lines, lineId, '订单明细');
  // Taken before `shippedQty` is raised, because `shareOf` needs the quantity open before this
  // shipment as its whole.
  const open = openSalesQty(line);
  if (exceeds(shippedQty, open)) throw invalid(`「${line.itemNameSnapshot}」最多可发 ${open}`);
  const reservations = order.reservations.filter(reservation => reservation.salesOrderLineId === line.id);
  // For a kit line with 5 open and reservations of 10 and 5 for two components, shipping 2 takes
  // 10 × 2 / 5 = 4 and 5 × 2 / 5 = 2.
  const batches = shareOf(reservations, stillLocked, shippedQty, open).map(({ source, qty }) => {
    source.consumedQty = add(source.consumedQty, qty);
    // A used-up reservation stops being ACTIVE, so `end` and `salesSummary` pass over it.
    if (!isPositive(stillLocked(source))) source.status = 'CONSUMED';
    return { itemId: source.itemId, batchId: source.batchId, qty, returnedQty: '0' };
  });
  line.shippedQty = add(line.shippedQty, shippedQty);
  const { itemNameSnapshot: itemName, fulfillmentMode } = line;
  return { id: newId(), salesOrderLineId: line.id, itemName, fulfillmentMode, shippedQty, returnedQty: '0', batches };
}

function returnLine(order: Order, line: SalesShipmentLine, returnQty: Decimal) {
  // The limit comes from this shipment's line, so goods cannot be returned against another
  // delivery of the same order line.
  const returnable = subtract(line.shippedQty, line.returnedQty);
  // Without batches on the line there would be nothing to put back into stock.
  if (line.fulfillmentMode === 'VIRTUAL') throw invalid('虚拟履约的明细不能退货');
  if (exceeds(returnQty, returnable)) throw invalid(`「${line.itemName}」最多可退 ${returnable}`);
  const shares = shareOf(line.batches, batch => subtract(batch.qty, batch.returnedQty), returnQty, returnable);
  for (const { source, qty } of shares) source.returnedQty = add(source.returnedQty, qty);
  // The return is counted twice on purpose: on the shipment line, where it caps further returns,
  // and on the order line, which feeds the order's own figure.
  for (const counted of [line, found(order.lines, line.salesOrderLineId, '订单明细')])
    counted.returnedQty = add(counted.returnedQty, returnQty);
  return shares;
}

/** Takes the fraction `part / whole` of each item's remaining quantity, from its sources in order. A kit has several items. */
function shareOf<Source extends { itemId: string }>(sources: Source[], leftIn: (source: Source) => Decimal, part: Decimal, whole: Decimal) {
  // Grouped by item because a kit needs its components in proportion; one pooled quantity could be
  // filled from a single component.
  return [...new Set(sources.map(source => source.itemId))].flatMap(itemId => {
    const ofItem = sources.filter(source => source.itemId === itemId);
    // Both the stock and `whole` are remainders, not original quantities, so the final step takes
    // what is left. With 10 units reserved for 3 kits, the first kit takes 3.333333 and leaves
    // 6.666667; the last kit has a fraction of 1 / 1 and clears the rounding remainder.
    let wanted = round(divide(multiply(sumOf(ofItem, leftIn), part), whole), 6);
    return ofItem.flatMap(source => {
      // Sources are drained in order: 7 wanted from 5 and 4 takes 5, then 2. Those that give
      // nothing are left out.
      const qty = least(wanted, leftIn(source));
      wanted = subtract(wanted, qty);
      return isPositive(qty) ? [{ source, qty }] : [];
    });
  });
}

/** What was cancelled is no longer part of the amount. */
const amountOf = ({ orderedQty, closedQty, unitPrice }: SalesOrderLine) => round(multiply(subtract(orderedQty, closedQty), unitPrice), 2);

/**
 * Sums the lines as they stand, so it has to run after their quantities have changed. It leaves
 * the status to its callers.
 */
function recount(order: Order): Order {
  for (const figure of ['allocatedQty', 'shippedQty', 'returnedQty'] as const) order[figure] = sumOf(order.lines, line => line[figure]);
  // Depends on ordered and closed quantities, so shipments and returns do not change it.
  order.totalAmount = sumOf(order.lines, amountOf);
  return order;
}
