/*
 * Runs production orders from draft through release, material movements and completions to closing
 * or cancelling. Each order carries its own material counts, its accumulated material cost and
 * links to the stock documents that note records. Issues and losses raise that cost and returns
 * lower it, while completions pass it on to the finished goods through their unit cost.
 * Differences between plan and result become exceptions, which are worked out anew when an order
 * completes, closes or has materials moved after completion. Status checks at the start of each
 * step keep the order of the calls.
 */
import type {
  CompletionPayload,
  ExceptionResolution,
  MaterialActionBody,
  ProductionException,
  ProductionMaterial,
  ProductionMovement,
  ProductionOrder,
  ProductionOrderPayload,
  ProductionSummary,
  StockMovementDocument,
} from '../../../../common/api/supplyChain';
import { add, type Decimal, divide, exceeds, greatest, isZero, multiply, round, subtract, sumOf } from '../../../../common/decimal';
import { Refusal } from '../../kit';
import { componentsFor } from './boms';
import {
  activeRecord,
  type Books,
  day,
  documentNumber,
  found,
  invalid,
  masterRecord,
  newId,
  now,
  quantity,
  requireStatus,
  someLines,
  today,
} from './books';
import { raiseInspection } from './inspections';
import { availableQty, batchOf, type Demand, documentAmount, issue, putBack, receive } from './stock';

/**
 * States reached once material has been issued; completions are accepted only in these.
 */
const producing = ['IN_PROGRESS', 'PART_COMPLETED'];
/**
 * Adds RELEASED, in which the first issue may take place.
 */
const running = ['RELEASED', ...producing];

export const productionOrder = (books: Books, id: string) => found(books.productionOrders, id, '生产工单');

/** An order with the present state of its inspections. */
export function withInspections(books: Books, order: ProductionOrder): ProductionOrder {
  // A stored completion keeps the quality state from the moment of receipt; the later decision
  // lives in the inspection, so the two are merged on reading.
  const completions = order.completions.map(completion => {
    const inspection = books.inspections.find(({ id }) => id === completion.qualityInspectionId);
    if (!inspection) return completion;
    // The pending state has a different name in completions. The other results are taken over
    // unchanged.
    return {
      ...completion,
      heldQty: inspection.heldQty,
      qualityStatus: inspection.result === 'PENDING' ? 'PENDING_INSPECTION' : inspection.result,
    };
  });
  return { ...order, completions };
}

export function createProductionOrder(books: Books, sent: ProductionOrderPayload): ProductionOrder {
  const { bom, version } = versionInForce(books, sent.bomVersionId);
  const item = activeRecord(books, 'items', sent.itemId);
  // An item that consumed itself would be issued and received by the same order.
  if (version.lines.some(line => line.componentItemId === item.id)) throw invalid('产出商品不能是这份 BOM 的子项');
  const warehouse = activeRecord(books, 'warehouses', sent.receiptWarehouseId);
  // The start falls back on today, while the end may stay empty and is then not compared.
  const [plannedStartDate, plannedEndDate] = [day(sent.plannedStartDate) || today(), day(sent.plannedEndDate)];
  if (plannedEndDate && plannedEndDate < plannedStartDate) throw invalid('计划完工日期不能早于计划开工日期');
  // Quantities and costs start as decimal texts and are changed through the decimal helpers, which
  // avoids binary rounding. The materials stay empty until release.
  const order: ProductionOrder = {
    id: newId(),
    productionOrderNo: documentNumber(books, 'SC', plannedStartDate),
    status: 'DRAFT',
    bomId: bom.id,
    bomVersionId: version.id,
    bomName: `${bom.bomName} ${version.versionNo}`,
    itemId: item.id,
    itemCodeSnapshot: item.itemCode,
    itemNameSnapshot: item.itemName,
    plannedQty: quantity(sent.plannedQty, '计划数量'),
    completedQty: '0',
    materialCost: '0',
    issueWarehouseId: sent.issueWarehouseId ? activeRecord(books, 'warehouses', sent.issueWarehouseId).id : '',
    receiptWarehouseId: warehouse.id,
    receiptWarehouseName: warehouse.warehouseName,
    plannedStartDate,
    plannedEndDate,
    remark: sent.remark ?? '',
    closeReason: '',
    materials: [],
    movements: [],
    completions: [],
    createdAt: now(),
  };
  books.productionOrders.unshift(order);
  return order;
}

/** Copies the BOM's current materials into the order and raises an exception for each shortage. */
export function releaseOrder(books: Books, id: string): ProductionOrder {
  const order = productionOrder(books, id);
  requireStatus(order, ['DRAFT'], '下达');
  // Checked again, since the BOM or its version may have changed state after the draft was made.
  const { version } = versionInForce(books, order.bomVersionId);
  order.materials = componentsFor(version, order.plannedQty).map(demand => toMaterial(books, order, demand));
  order.status = 'RELEASED';
  for (const { itemId, itemNameSnapshot, issueWarehouseId, requiredQty } of order.materials) {
    // A shortage is reported but does not stop the release. The comparison is strict: needing 10
    // with 10 available raises nothing.
    const available = availableQty(books, issueWarehouseId, itemId);
    if (exceeds(requiredQty, available))
      report(books, order, 'MATERIAL_SHORTAGE', `「${itemNameSnapshot}」需要 ${requiredQty}，可用 ${available}`);
  }
  return order;
}

/**
 * Maps the action in the request to the movement type, to the counter on the material that it
 * raises, and to the word used in messages.
 */
const materialActions = new Map<
  string,
  { type: ProductionMovement['movementType']; counts: 'issuedQty' | 'returnedQty' | 'scrappedQty'; name: string }
>([
  ['issue-materials', { type: 'ISSUE', counts: 'issuedQty', name: '领料' }],
  ['return-materials', { type: 'RETURN', counts: 'returnedQty', name: '退料' }],
  ['scrap-materials', { type: 'SCRAP', counts: 'scrappedQty', name: '损耗' }],
]);

/** Issues and losses leave the warehouse at the order's cost; returns go back into the batches that they came from. */
export function moveMaterials(books: Books, id: string, actionName: string, sent: MaterialActionBody): ProductionOrder {
  const action = materialActions.get(actionName);
  if (!action) throw new Refusal(404, '没有这项用料操作', 'NOT_FOUND');
  const order = productionOrder(books, id);
  // Material can be issued from release until completion. Returns and losses need an order that
  // has started, and stay possible after it is completed.
  requireStatus(order, action.type === 'ISSUE' ? running : [...producing, 'COMPLETED'], `登记${action.name}`);
  const lines = someLines(sent.lines).map(line => {
    const material = found(order.materials, line.materialId, '工单用料');
    // A document concerns one warehouse, so each line's material must be assigned to the one that
    // was sent.
    if (material.issueWarehouseId !== sent.warehouseId) throw invalid(`「${material.itemNameSnapshot}」不在这个仓库领用`);
    const qty = quantity(line.qty);
    material[action.counts] = add(material[action.counts], qty);
    return { itemId: material.itemId, qty, batchId: line.batchId ?? '' };
  });
  const head = {
    movementType: `PRODUCTION_${action.type}`,
    warehouseId: sent.warehouseId,
    businessDate: sent.businessDate,
    reason: `生产${action.name} ${order.productionOrderNo}`,
    remark: sent.reason,
  };
  if (action.type === 'RETURN') {
    // Must run before note records this return; otherwise the return would be counted among the
    // earlier ones and subtracted twice.
    requireIssued(books, order, lines);
    const portions = lines.map(({ batchId, qty }) => ({ batchId, qty }));
    // The amount comes from the stock document, so the order is credited with the value at which
    // the goods were put back. note hands the document through for this.
    order.materialCost = subtract(order.materialCost, documentAmount(note(order, 'RETURN', putBack(books, head, portions))));
  } else order.materialCost = add(order.materialCost, documentAmount(note(order, action.type, issue(books, head, lines))));
  // Only an issue can get here in RELEASED, so the first issue is what starts the order.
  if (order.status === 'RELEASED') order.status = 'IN_PROGRESS';
  // A return or loss after completion changes the usage and the cost, so the earlier variances no
  // longer hold.
  if (order.status === 'COMPLETED') reportVariances(books, order);
  return order;
}

export function completeOrder(books: Books, id: string, sent: CompletionPayload): ProductionOrder {
  const order = productionOrder(books, id);
  requireStatus(order, producing, '完工入库');
  const qty = quantity(sent.completedQty, '完工数量');
  const completionDate = day(sent.completionDate) || today();
  // Computed before this completion is added and the completed quantity is raised, as both enter
  // into the calculation.
  const unitCost = outputUnitCost(order, qty);
  const quality = sent.inspectionRequired ? 'PENDING_INSPECTION' : 'QUALIFIED';
  const head = {
    movementType: 'PRODUCTION_RECEIPT',
    warehouseId: order.receiptWarehouseId,
    businessDate: completionDate,
    remark: sent.remark,
  };
  const output = { itemId: order.itemId, qty, unitCost, batchNo: sent.batchNo, producedDate: completionDate, expiryDate: sent.expiryDate };
  const document = receive(books, { ...head, reason: `完工入库 ${order.productionOrderNo}` }, [{ ...output, quality }]);
  // One output was received, so the first line of the document is the one that the completion and
  // the inspection refer to.
  const [line] = note(order, 'COMPLETE', document).lines;
  const source = { sourceType: 'PRODUCTION', sourceNo: order.productionOrderNo } as const;
  order.completions.push({
    id: newId(),
    completionDate,
    completedQty: qty,
    outputUnitCost: unitCost,
    batchNo: line.batchNo,
    qualityInspectionId: sent.inspectionRequired ? raiseInspection(books, line, source).id : undefined,
    qualityStatus: quality,
    heldQty: '0',
  });
  order.completedQty = add(order.completedQty, qty);
  // With 100 planned, a completion of 60 gives PART_COMPLETED and a further 40 gives COMPLETED.
  // Making more than planned also completes the order.
  order.status = exceeds(order.plannedQty, order.completedQty) ? 'PART_COMPLETED' : 'COMPLETED';
  if (order.status === 'COMPLETED') reportVariances(books, order);
  return order;
}

export function closeOrder(books: Books, id: string, reason = ''): ProductionOrder {
  const order = productionOrder(books, id);
  requireStatus(order, [...producing, 'COMPLETED'], '关闭');
  // Closing a partly completed order settles it short, so the missing quantity is reported here.
  reportVariances(books, order);
  return Object.assign(order, { status: 'CLOSED', closeReason: reason });
}

export function cancelOrder(books: Books, id: string, reason = ''): ProductionOrder {
  const order = productionOrder(books, id);
  // Possible only before the first issue, which moves the order on to IN_PROGRESS; no stock has to
  // be put back.
  requireStatus(order, ['DRAFT', 'RELEASED'], '取消');
  return Object.assign(order, { status: 'CANCELLED', closeReason: reason });
}

export function resolveException(books: Books, id: string, { status, resolution = '' }: ExceptionResolution): ProductionException {
  const exception = found(books.productionExceptions, id, '生产异常');
  requireStatus(exception, ['OPEN'], '处理');
  // Any status other than IGNORED is stored as RESOLVED.
  return Object.assign(exception, { status: status === 'IGNORED' ? status : 'RESOLVED', resolution });
}

export function productionSummary({ productionOrders: orders, productionExceptions }: Books): ProductionSummary {
  return {
    orderCount: orders.length,
    runningCount: orders.filter(order => running.includes(order.status)).length,
    completedCount: orders.filter(order => !exceeds(order.plannedQty, order.completedQty)).length,
    openExceptionCount: productionExceptions.filter(exception => exception.status === 'OPEN').length,
    materialCost: sumOf(orders, order => order.materialCost),
  };
}

function versionInForce(books: Books, versionId: string) {
  // Orders refer to a version by its id, so the BOM is found through the versions that it
  // contains.
  const bom = books.master.boms.find(({ versions }) => versions.some(version => version.id === versionId));
  const version = bom?.versions.find(({ id }) => id === versionId);
  // Both must be in force: the BOM active and the version effective. An unknown id fails the same
  // test, because both values are then undefined.
  if (bom?.status !== 'ACTIVE' || version?.status !== 'EFFECTIVE') throw invalid('请选择已生效的 BOM 版本');
  return { bom, version };
}

function toMaterial(books: Books, order: ProductionOrder, { itemId, qty }: Demand): ProductionMaterial {
  const item = masterRecord(books, 'items', itemId);
  // Picks the warehouse with the most available stock, starting from the receipt warehouse, which
  // wins ties. With 5 there, 5 in a second and 8 in a third, the third is chosen.
  const fullest = books.master.warehouses
    .map(({ id }) => id)
    .reduce(
      (best, id) => (exceeds(availableQty(books, id, itemId), availableQty(books, best, itemId)) ? id : best),
      order.receiptWarehouseId,
    );
  // A warehouse set on the order takes precedence over the fullest one.
  const warehouse = masterRecord(books, 'warehouses', order.issueWarehouseId || fullest);
  return {
    id: newId(),
    itemId,
    itemCodeSnapshot: item.itemCode,
    itemNameSnapshot: item.itemName,
    issueWarehouseId: warehouse.id,
    issueWarehouseName: warehouse.warehouseName,
    requiredQty: qty,
    issuedQty: '0',
    returnedQty: '0',
    scrappedQty: '0',
  };
}

/** A return can't exceed what this order has taken from the batch and not yet returned. */
function requireIssued(books: Books, order: ProductionOrder, lines: (Demand & { batchId: string })[]): void {
  const ofBatch = (batchId: string, portions: { batchId: string; qty: Decimal }[]) =>
    sumOf(portions, portion => (portion.batchId === batchId ? portion.qty : 0));
  // Reads the batches from the stock documents behind the movements, because the order itself
  // keeps totals per material only.
  const moved = (type: string) =>
    order.movements
      .filter(movement => movement.movementType === type)
      .flatMap(movement => found(books.documents, movement.inventoryDocumentId, '库存单据').lines)
      .flatMap(line => line.batchAllocations);
  for (const { batchId, itemId } of lines) {
    if (!batchId || batchOf(books, batchId).itemId !== itemId) throw invalid('退料必须选择原领料批次');
    // Losses are left out: they are booked as separate issues and give nothing that could be
    // returned.
    const held = subtract(ofBatch(batchId, moved('ISSUE')), ofBatch(batchId, moved('RETURN')));
    // Adds up the request's lines for the same batch, so two lines of 6 are refused when only 10
    // are held.
    if (exceeds(ofBatch(batchId, lines), held)) throw invalid(`批次 ${batchOf(books, batchId).batchNo} 最多可退 ${held}`);
  }
}

/**
 * The material cost that the completions so far have taken up, at the unit cost given to each.
 */
const completedCost = ({ completions }: ProductionOrder) =>
  sumOf(completions, completion => multiply(completion.completedQty, completion.outputUnitCost));

/** The material cost not yet allocated to earlier completions is spread over the remaining quantity. */
function outputUnitCost(order: ProductionOrder, qty: Decimal): Decimal {
  // The larger quantity is used so that output beyond the plan shares the cost and the divisor
  // does not fall to zero once the plan is met.
  const toMake = greatest(qty, subtract(order.plannedQty, order.completedQty));
  // With a cost of 1000 and 100 planned, the first 40 cost 10 each and take up 400. If a further
  // issue raises the cost to 1060, the last 60 cost (1060 - 400) / 60 = 11 each. Returns can push
  // the rest below zero, which then counts as 0.
  return round(divide(greatest(0, subtract(order.materialCost, completedCost(order))), toMake), 6);
}

/**
 * Links a stock document to the order and returns it, so that callers can go on using its amount
 * or lines.
 */
function note(order: ProductionOrder, movementType: ProductionMovement['movementType'], document: StockMovementDocument) {
  const { id: inventoryDocumentId, documentNo: inventoryDocumentNo, businessDate, status } = document;
  order.movements.push({ movementType, status, businessDate, inventoryDocumentId, inventoryDocumentNo });
  return document;
}

/** Says how much of the material cost the finished goods lack or carry too much, apart from the rounding of their unit cost. */
function costNote(order: ProductionOrder): string {
  const missing = subtract(order.materialCost, completedCost(order));
  const excess = subtract(0, missing);
  // Tolerates a millionth per finished unit, since unit costs are rounded to 6 places, but at
  // least half a cent: 100 units give 0.005, 10000 units give 0.01.
  const rounding = greatest('0.005', multiply(order.completedQty, '0.000001'));
  if (exceeds(missing, rounding)) return `，用料成本 ¥${round(missing, 2)} 没有计入成品`;
  return exceeds(excess, rounding) ? `，成品多计了用料成本 ¥${round(excess, 2)}` : '';
}

/** Replaces what was reported before and is still open: materials can also be returned or lost after the last completion. */
function reportVariances(books: Books, order: ProductionOrder): void {
  // Matches open variances of this order; shortages and exceptions already dealt with stay.
  const isOutdated = ({ productionOrderId, exceptionType, status }: ProductionException) =>
    productionOrderId === order.id && status === 'OPEN' && exceptionType.endsWith('_VARIANCE');
  books.productionExceptions = books.productionExceptions.filter(exception => !isOutdated(exception));

  const { plannedQty, completedQty } = order;
  const cost = costNote(order);
  // Reported when either the quantity or the cost is off, so an order finished exactly to plan can
  // still get one for its cost.
  if (cost || !isZero(subtract(plannedQty, completedQty)))
    report(books, order, 'COMPLETION_VARIANCE', `计划 ${plannedQty}，实际完工 ${completedQty}${cost}`);
  for (const material of order.materials) {
    // Usage is judged by what was really made. With 200 required for 100 planned and 60 completed,
    // 120 are due.
    const due = round(divide(multiply(material.requiredQty, completedQty), plannedQty), 6);
    // Losses count as usage, and returned material does not.
    const used = subtract(add(material.issuedQty, material.scrappedQty), material.returnedQty);
    if (!isZero(subtract(used, due)))
      report(books, order, 'MATERIAL_VARIANCE', `「${material.itemNameSnapshot}」应耗 ${due}，实际耗用 ${used}`);
  }
}

function report(books: Books, order: ProductionOrder, exceptionType: ProductionException['exceptionType'], description: string): void {
  const source = { productionOrderId: order.id, productionOrderNo: order.productionOrderNo };
  // What somebody has already dealt with is not reported again.
  if (books.productionExceptions.some(known => known.productionOrderId === order.id && known.description === description)) return;
  // Reached when no exception of this order has the same text. The texts contain the figures, so a
  // variance with changed amounts counts as new even if an earlier one was resolved.
  books.productionExceptions.unshift({
    ...source,
    id: newId(),
    exceptionType,
    description,
    status: 'OPEN',
    resolution: '',
    createdAt: now(),
  });
}
