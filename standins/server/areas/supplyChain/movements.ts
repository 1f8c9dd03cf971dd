/*
 * Books stock documents that are entered by hand, and finds and summarises stored ones for lists.
 * An outbound entry becomes a single issue of the items named by id. An inbound entry first
 * resolves each line to an item, creating what is missing, then receives the goods, and finally
 * issues the components of received items that have a recipe. The names of records created on the
 * way are gathered in one list that the helpers append to and the result returns.
 */
import type {
  ListedMovement,
  MovementPayload,
  MovementPayloadLine,
  MovementQuery,
  PostedMovement,
  StockMovementDocument,
  SupplyChainItem,
} from '../../../../common/api/supplyChain';
import { isPositive, sumOf } from '../../../../common/decimal';
import { matches } from '../../paging';
import { componentsFor, recipeOf } from './boms';
import { activeRecord, type Books, invalid, masterRecord, price, quantity, someLines } from './books';
import { createRecord, recordByName } from './masterData';
import { documentAmount, issue, receive, revalue } from './stock';

/**
 * Serves both as the search key and as the input for creation; the remaining fields come from the
 * warehouse defaults.
 */
const defaultWarehouse = { warehouseCode: 'DEFAULT', warehouseName: '默认仓库' };

/** Books a document that was entered by hand. An inbound one creates the items, brands and groups that it names. */
export function postMovement(books: Books, sent: MovementPayload): PostedMovement {
  const createdMasterData: { name: string }[] = [];
  const warehouse = sent.warehouseId ? activeRecord(books, 'warehouses', sent.warehouseId) : usualWarehouse(books, createdMasterData);
  const head = { warehouseId: warehouse.id, businessDate: sent.businessDate, remark: sent.remark };
  const lines = someLines(sent.lines);

  if (sent.direction === 'OUT') {
    // Outbound lines are taken by id alone: nothing is looked up by name or created for them.
    const demands = lines.map(line => ({ itemId: line.itemId ?? '', qty: quantity(line.qty) }));
    const document = issue(books, { ...head, movementType: 'MANUAL_ISSUE', reason: '手工出库' }, demands, { expiredToo: true });
    return { document, createdMasterData };
  }
  if (sent.direction !== 'IN') throw invalid('请选择出入库方向');

  // Lines are resolved in order, so when two lines name the same new item, the first creates it
  // and the second finds it.
  const arrivals = lines.map(line => {
    const item = knownItem(books, line) ?? newItem(books, line, createdMasterData);
    return {
      ...line,
      item,
      itemId: item.id,
      qty: quantity(line.qty),
      unitCost: price(line.unitCost ?? item.referenceCost),
      quality: undefined,
    };
  });
  // The receipt comes before the issue of components because the assembled lines below refer to
  // its lines by index, which needs one line per arrival in the same order.
  const document = receive(books, { ...head, movementType: 'MANUAL_RECEIPT', reason: '手工入库' }, arrivals);
  // A combination item that comes into stock is assembled from its components.
  const assembled = arrivals.flatMap(({ item, qty, unitCost }, index) => {
    const recipe = recipeOf(books, item);
    // A line counts as priced if a cost was sent, even 0, or if the item's reference cost is
    // positive. Other lines take their cost from the components.
    const isPriced = lines[index].unitCost !== undefined || isPositive(unitCost);
    return recipe ? [{ line: document.lines[index], isPriced, components: componentsFor(recipe, qty) }] : [];
  });
  if (assembled.length === 0) return { document, createdMasterData };
  const bomHead = { ...head, movementType: 'BOM_ISSUE', reason: '按 BOM 扣减子项', remark: `随入库单 ${document.documentNo} 扣减` };
  const bomDocument = issue(
    books,
    bomHead,
    assembled.flatMap(({ components }) => components),
  );
  // A copy, because the loop below consumes it.
  const issued = [...bomDocument.lines];
  for (const { line, isPriced, components } of assembled) {
    const cost = sumOf(issued.splice(0, components.length), ({ amount }) => amount);
    if (!isPriced) revalue(books, line, cost);
  }
  return { document, createdMasterData, bomDocument };
}

/** Finds a line's item by its id, else its code, else its name, which may also be a scanned code. */
export function knownItem(books: Books, { itemId, itemCode, itemName }: Partial<MovementPayloadLine>): SupplyChainItem | undefined {
  const { items } = books.master;
  if (itemId) return masterRecord(books, 'items', itemId);
  // A typed code that matches nothing does not fall back on the name, so the inbound path creates
  // an item with that code.
  if (itemCode?.trim()) return items.find(item => item.itemCode === itemCode.trim());
  return items.find(item => item.itemName === itemName?.trim()) ?? items.find(item => item.itemCode === itemName?.trim());
}

export function listMovements(books: Books, query: Partial<Record<keyof MovementQuery, string>>): StockMovementDocument[] {
  const exact = (['direction', 'status', 'warehouseId'] as const).filter(key => query[key]);
  // Dates are compared as text and both ends are included. The empty default for the start lets
  // each date pass.
  const { keyword, dateFrom = '', dateTo } = query;
  return books.documents
    .filter(document => exact.every(key => document[key] === query[key]))
    .filter(({ businessDate }) => businessDate >= dateFrom && (!dateTo || businessDate <= dateTo))
    .filter(
      ({ documentNo, remark, reason, lines }) =>
        matches(keyword, documentNo, remark, reason) || lines.some(line => matches(keyword, line.itemNameSnapshot, line.itemCodeSnapshot)),
    )
    .sort((one, other) => other.businessDate.localeCompare(one.businessDate));
}

export function toListed(document: StockMovementDocument): ListedMovement {
  const { lines, ...head } = document;
  // Distinct names, of which the summary shows five at most. The line count below counts distinct
  // items: three lines for two items give 2.
  const names = [...new Set(lines.map(line => line.itemNameSnapshot))];
  return {
    ...head,
    itemSummary: names.slice(0, 5).join('、'),
    lineCount: new Set(lines.map(line => line.itemId)).size,
    totalQty: sumOf(lines, line => line.qty),
    totalAmount: documentAmount(document),
  };
}

function usualWarehouse(books: Books, created: { name: string }[]) {
  const known = books.master.warehouses.find(warehouse => warehouse.warehouseCode === defaultWarehouse.warehouseCode);
  if (!known) created.push({ name: defaultWarehouse.warehouseName });
  return known ?? createRecord(books, 'warehouses', defaultWarehouse);
}

function newItem(books: Books, line: MovementPayloadLine, created: { name: string }[]): SupplyChainItem {
  // Returns an empty id for a blank name, and notes the record only if it had to be created.
  const idOf = (resource: 'brands' | 'groups', name: string | undefined, extra = {}) => {
    if (!name?.trim()) return '';
    const record = recordByName(books, resource, name, extra);
    if (record.created) created.push({ name: record.name });
    return record.id;
  };
  // The brand comes first because the group is searched for, or created, under it.
  const brandId = idOf('brands', line.brandName);
  // Fields that the line leaves undefined keep the item defaults. The code stands in for a missing
  // name, and the shelf life is cut to whole days: 30.9 becomes 30, -2 becomes 0.
  const item = createRecord(books, 'items', {
    brandId,
    itemGroupId: idOf('groups', line.groupName, { brandId }),
    itemName: line.itemName || line.itemCode,
    itemCode: line.itemCode,
    baseUnit: line.unit,
    referenceCost: line.unitCost,
    shelfLifeDays: Math.max(0, Math.trunc(line.shelfLifeDays ?? 0)),
  });
  created.push({ name: item.itemName });
  return item;
}
