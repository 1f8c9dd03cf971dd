/*
 * Runs the supply chain through its API client and checks quantities, costs, access and the
 * reading of sheets. Most tests call openWarehouse, which opens a server and adds an empty
 * warehouse and a customer, so that exact stock figures can be expected. Its `stock` helper also
 * compares the whole stock with the sum of the movement documents, which makes each call a check
 * of the books as well. Steps within a test build on each other, and many refusals are followed by
 * a step that would fail if the refusal had left something behind. The expiry rules and the reader
 * for plain text are tested directly as functions.
 */
import { describe, expect, test } from 'vitest';
import { joinTables } from '../../../../common/api/contract';
import { RequestKey } from '../../../../common/api/requestKey';
import {
  defaultExpiryRules,
  type FulfillmentMode,
  masterDataTable,
  procurementTable,
  productionTable,
  salesTable,
  stockTable,
  supplyFrameTable,
} from '../../../../common/api/supplyChain';
import { subtract, sumOf } from '../../../../common/decimal';
import { openServer } from '../../../../tests/support/server';
import { storeFile } from '../../storage';
import { daysLater, today } from './books';
import { expiryStatusOf } from './inventory';
import { readByRules } from './reading';

/**
 * One table for all areas, so that a single signed-in client can reach every endpoint used here.
 */
const table = joinTables(supplyFrameTable, masterDataTable, stockTable, procurementTable, productionTable, salesTable);

/** The owner's client with a new warehouse, and shortcuts to stock and query it. */
async function openWarehouse(fields = {}) {
  // A server of its own for each call, so tests share no books.
  const server = await openServer();
  const api = server.signedIn('林晓').client(table);
  const make = async (resource: string, record: Record<string, unknown>) => (await api.createSupplyChainRecord(resource, record)).item.id;
  const warehouseId = await make('warehouses', { warehouseName: '试验仓', ...fields });
  const customerId = await make('customers', { customerName: '试验客户' });
  return {
    server,
    api,
    make,
    warehouseId,
    // `line` is spread last, so a test can add a cost, batch number or production date, or
    // override what is set here.
    move: (direction: 'IN' | 'OUT', itemId: string, qty: number, line = {}, businessDate = today()) =>
      api.createStockMovementDocument({ direction, businessDate, warehouseId, lines: [{ itemId, qty, ...line }] }),
    // Creates a bill with one version, puts it into effect and returns the id of the version,
    // which is what a production order asks for.
    async bill(record: Record<string, unknown>, outputQty: number, parts: [string, number][]) {
      const id = await make('boms', { bomName: '配方', ...record });
      const lines = parts.map(([componentItemId, requiredQty]) => ({ componentItemId, requiredQty, unitPrice: 0 }));
      const [version] = (await api.createBomVersion(id, { versionNo: 'V1', outputQty, lines })).item.versions;
      await api.setBomVersionStatus(id, version.id, 'effective');
      return version.id;
    },
    // Creates, confirms and allocates in three requests. If the stock falls short, the last one is
    // refused while the confirmed order remains, which the sales figures further down count on.
    async sell(itemId: string, orderedQty: number, fulfillmentMode: FulfillmentMode = 'STANDARD') {
      const lines = [{ itemId, orderedQty, unitPrice: 99, fulfillmentMode }];
      const { item } = await api.createSalesOrder({
        customerId,
        shipWarehouseId: warehouseId,
        orderDate: today(),
        taxIncluded: true,
        lines,
      });
      await api.runSalesOrderAction(item.id, 'confirm', {});
      return (await api.runSalesOrderAction(item.id, 'allocate', {})).item;
    },
    /** The quantities by item name, after checking that the whole stock is the sum of the movements. */
    async stock() {
      // Asked without a warehouse, this covers all stock in the books, as the documents below do.
      // The page size must be large enough for every document, or the sums would differ.
      const { summary } = await api.queryInventoryBalances({ dimension: 'brand' });
      const { items: documents } = await api.listStockMovementDocuments({ pageSize: 500 });
      const net = (figure: 'totalQty' | 'totalAmount') =>
        sumOf(documents, row => (row.direction === 'IN' ? row[figure] : subtract(0, row[figure])));
      // Quantities are decimal strings, so `toBe` demands exact equality without any rounding
      // tolerance.
      expect(summary.totalQty).toBe(net('totalQty'));
      expect(summary.totalValue).toBe(net('totalAmount'));
      // Limited to the test's own warehouse, so other stock does not show up in the expected
      // figures.
      const { items } = await api.queryInventoryBalances({ dimension: 'item', warehouseId });
      return Object.fromEntries(items.map(row => [row.title, row.totalQty]));
    },
  };
}

test('materials are bought, inspected and made into a product, which is sold, shipped in part and returned', async () => {
  const { api, make, warehouseId, stock, sell, bill, move } = await openWarehouse();
  const group = await make('groups', { groupName: '试验组' });
  const [leaf, tin] = [await make('items', { itemName: '毛茶' }), await make('items', { itemName: '罐茶', itemGroupId: group })];

  const supplierId = await make('suppliers', { supplierName: '茶农' });
  const lines = [{ itemId: leaf, orderedQty: 10, unitPrice: 100, taxRate: 13 }];
  const { item: purchase } = await api.createPurchaseOrder({ supplierId, receiptWarehouseId: warehouseId, lines });
  await api.submitPurchaseOrder(purchase.id);
  const arrive = (receivedQty: number, key?: RequestKey) =>
    api.createPurchaseReceipt(
      purchase.id,
      { receiptDate: today(), warehouseId, lines: [{ purchaseOrderLineId: purchase.lines[0].id, receivedQty, inspectionRequired: true }] },
      key,
    );
  // 11 against 10 ordered is more than was bought, which needs a stated reason.
  await expect(arrive(11)).rejects.toThrow('超收原因');
  // The same key is sent twice, as when a client repeats a request. The goods must be received
  // once, which the stock of 10 rather than 20 proves.
  const once = new RequestKey('once');
  await arrive(10, once);
  await arrive(10, once);
  expect(await stock()).toEqual({ 毛茶: '10' });
  // The goods count as stock while they wait for inspection, but none of them may leave.
  await expect(move('OUT', leaf, 1)).rejects.toThrow('可用 0');

  const [inspection] = (await api.listQualityInspections({ result: 'PENDING' })).items;
  // Isolating 2 releases the other 8. The inspection can still be decided again, and the return
  // below then takes the 2 out of stock.
  await api.decideQualityInspection(inspection.id, { decision: 'ISOLATE', unqualifiedQty: 2 });
  await expect(move('OUT', leaf, 9)).rejects.toThrow('可用 8');
  await api.decideQualityInspection(inspection.id, { decision: 'RETURN', unqualifiedQty: 2 });
  expect(await stock()).toEqual({ 毛茶: '8' });
  const payment = { purchaseOrderId: purchase.id, paymentDate: today() };
  // The 8 that were kept cost 8 × 100 plus 13% tax, which is 904. One cent more is refused.
  await expect(api.createPaymentRecord({ ...payment, amount: 904.01 })).rejects.toThrow('不能超过未付金额 904');
  await api.createPaymentRecord({ ...payment, amount: 904 });
  expect((await api.getPurchaseOrder(purchase.id)).item.status).toBe('PAID');

  // 1 of tea makes 10 tins, so the 30 planned below need 3.
  const bomVersionId = await bill({ parentGroupId: group }, 10, [[leaf, 1]]);
  const { id } = (await api.createProductionOrder({ bomVersionId, itemId: tin, plannedQty: 30, receiptWarehouseId: warehouseId })).item;
  const [material] = (await api.releaseProductionOrder(id)).item.materials;
  expect(material.requiredQty).toBe('3');
  const use = (action: 'issue-materials' | 'return-materials', qty: number, batchId?: string) =>
    api.runProductionMaterialAction(id, action, {
      warehouseId,
      businessDate: today(),
      reason: '',
      lines: [{ materialId: material.id, qty, batchId }],
    });
  const [issued] = (await use('issue-materials', 3.5)).item.movements;
  // A return has to name the batch it goes back to, so the batch is read from the document that
  // the issue wrote.
  const [{ batchId }] = (await api.getStockMovementDocument(issued.inventoryDocumentId)).item.lines[0].batchAllocations;
  await use('return-materials', 0.5, batchId);
  // 3.5 issued less 0.5 returned leaves 3 that could still come back.
  await expect(use('return-materials', 3.1, batchId)).rejects.toThrow('最多可退 3');
  const { item: made } = await api.completeProductionOrder(id, { completionDate: today(), completedQty: 30 });
  // The 3 used cost 100 each without tax, so 300 spread over 30 tins is 10 per tin.
  expect([made.status, made.completions[0].outputUnitCost]).toEqual(['COMPLETED', '10']);
  expect(await stock()).toEqual({ 毛茶: '5', 罐茶: '30' });

  // Read beforehand so that the check below measures the change alone, whatever orders are already
  // in the books.
  const soldBefore = (await api.getSalesSummary()).summary.orderAmount;
  const sale = await sell(tin, 25);
  // 25 of the 30 are locked for the first order. The remaining 5 limit a further sale and a plain
  // issue alike.
  await expect(sell(tin, 6)).rejects.toThrow('可用 5');
  await expect(move('OUT', tin, 6)).rejects.toThrow('可用 5');
  const shipped = [{ salesOrderLineId: sale.lines![0].id, shippedQty: 10 }];
  const { item: shipment } = await api.createSalesShipment(sale.id, { shipmentDate: today(), lines: shipped });
  const takeBack = (returnQty: number) =>
    api.createSalesReturn({
      shipmentId: shipment.id,
      receiptWarehouseId: warehouseId,
      returnDate: today(),
      reasonCode: '',
      qualityStatus: 'QUALIFIED',
      lines: [{ shipmentLineId: shipment.lines[0].id, returnQty }],
    });
  await takeBack(1);
  // 1 of the 10 shipped has come back, so 9 are the most that can follow.
  await expect(takeBack(10)).rejects.toThrow('最多可退 9');
  expect(await stock()).toEqual({ 毛茶: '5', 罐茶: '21' });
  // Cancelling after a part shipment cuts the order down to what was shipped: 10 × 99 = 990, with
  // the status SHIPPED instead of a cancelled one.
  const { item: ended } = await api.runSalesOrderAction(sale.id, 'cancel', { reason: '不要了' });
  const { orderAmount } = (await api.getSalesSummary()).summary;
  // The refused sale of 6 counts too, because it was confirmed before its allocation failed. That
  // makes 594 + 990.
  expect([ended.status, ended.totalAmount, subtract(orderAmount, soldBefore)]).toEqual(['SHIPPED', '990', String(6 * 99 + 10 * 99)]);
  // Works only if cancelling has released the 15 still locked, since it takes all 21 left. At 10
  // each they are worth 210.
  expect((await move('OUT', tin, 21)).document.lines[0].amount).toBe('210');
});

// In each case 10 of tea at 45.8 are issued and one tin needs one, so 2 too many are worth 91.6.
// Below plan, 8 tins carry the cost of 8 and the rest stays uncosted. With the plan reached, they
// carry all 10, so a later return of 2 leaves them valued too high. Returning the 2 also clears
// the report of excess use.
test.each([
  ['8 of 10 made', 10, 8, 0, ['计划 10，实际完工 8，用料成本 ¥91.6 没有计入成品', '「毛茶」应耗 8，实际耗用 10']],
  ['8 of 10 made, 2 returned afterwards', 10, 8, 2, ['计划 10，实际完工 8']],
  ['2 returned after the last completion', 8, 8, 2, ['计划 8，实际完工 8，成品多计了用料成本 ¥91.6']],
  ['2 not returned', 8, 8, 0, ['「毛茶」应耗 8，实际耗用 10']],
])('a closed production order reports what differs at the end: %s', async (_case, plannedQty, completedQty, returnedQty, expected) => {
  const { api, make, move, warehouseId, bill } = await openWarehouse();
  const group = await make('groups', { groupName: '试验组' });
  const [leaf, tin] = [await make('items', { itemName: '毛茶' }), await make('items', { itemName: '罐茶', itemGroupId: group })];
  // The receipt's own allocation gives the batch id that the return needs later.
  const [{ batchAllocations }] = (await move('IN', leaf, 10, { unitCost: 45.8 })).document.lines;
  const bomVersionId = await bill({ parentGroupId: group }, 1, [[leaf, 1]]);
  const { id } = (await api.createProductionOrder({ bomVersionId, itemId: tin, plannedQty, receiptWarehouseId: warehouseId })).item;
  const [{ id: materialId }] = (await api.releaseProductionOrder(id)).item.materials;
  const use = (action: 'issue-materials' | 'return-materials', qty: number) =>
    api.runProductionMaterialAction(id, action, {
      warehouseId,
      businessDate: today(),
      reason: '',
      lines: [{ materialId, qty, batchId: batchAllocations[0].batchId }],
    });
  await use('issue-materials', 10);
  await api.completeProductionOrder(id, { completionDate: today(), completedQty });
  // Comes after the completion on purpose: the cost of the tins is settled by then, which is what
  // the return cases are about.
  if (returnedQty) await use('return-materials', returnedQty);
  await api.closeProductionOrder(id, '');
  const { items } = await api.listProductionExceptions({ pageSize: 100 });
  // The list covers other orders as well, so it is narrowed to this one. Both sides are sorted
  // because the order of the reports does not matter.
  const own = items.filter(({ productionOrderId }) => productionOrderId === id).map(({ description }) => description);
  expect(own.sort()).toEqual(expected.sort());
});

test('goods that go back after they were paid leave a negative amount to pay', async () => {
  const { api, make, warehouseId } = await openWarehouse();
  const supplierId = await make('suppliers', { supplierName: '茶农' });
  const lines = [{ itemId: await make('items', { itemName: '毛茶' }), orderedQty: 10, unitPrice: 100, taxRate: 0 }];
  const { item } = await api.createPurchaseOrder({ supplierId, receiptWarehouseId: warehouseId, lines });
  await api.submitPurchaseOrder(item.id);
  const received = [{ purchaseOrderLineId: item.lines[0].id, receivedQty: 10, inspectionRequired: true }];
  await api.createPurchaseReceipt(item.id, { receiptDate: today(), warehouseId, lines: received });
  // Taken while the 1000 for this order is still owed.
  const { unpaidAmount: before } = (await api.getProcurementSummary()).summary;
  await api.createPaymentRecord({ purchaseOrderId: item.id, paymentDate: today(), amount: 1000 });
  const [inspection] = (await api.listQualityInspections({ result: 'PENDING' })).items;
  await api.decideQualityInspection(inspection.id, { decision: 'RETURN', unqualifiedQty: 2 });
  // 1000 was paid, and returning 2 of 10 lowers the total to 800, so 200 is owed back. The order
  // still counts as paid.
  expect((await api.getPurchaseOrder(item.id)).item).toMatchObject({ status: 'PAID', totalAmount: '800', unpaidAmount: '-200' });
  // One supplier's debt pays no other supplier.
  expect((await api.getProcurementSummary()).summary.unpaidAmount).toBe(subtract(before, 1000));
});

test('quantities are exact, the earliest inbound batch leaves first, and a refused document changes nothing', async () => {
  const { api, make, move, stock, warehouseId } = await openWarehouse();
  const tea = await make('items', { itemName: '散茶' });
  await move('IN', tea, 0.1, { unitCost: 30, batchNo: '新' });
  // Posted second but dated three days earlier, so it is the date and not the order of entry that
  // makes it leave first.
  await move('IN', tea, 0.2, { unitCost: 10, batchNo: '旧' }, daysLater(today(), -3));
  // Floating-point addition would give 0.30000000000000004 here.
  expect(await stock()).toEqual({ 散茶: '0.3' });
  // Each line alone would fit into 0.3, but together they ask for 0.4. The first line must be
  // undone when the second fails, which the full 0.3 available to the next issue shows.
  const twice = [0.2, 0.2].map(qty => ({ itemId: tea, qty }));
  await expect(api.createStockMovementDocument({ direction: 'OUT', businessDate: '', warehouseId, lines: twice })).rejects.toThrow(
    '库存不足',
  );
  // 0.2 at 10 from the older batch and 0.05 at 30 from the newer one make 2 + 1.5 = 3.5.
  expect((await move('OUT', tea, 0.25)).document.lines).toMatchObject([{ batchNo: '旧、新', amount: '3.5' }]);
  expect(await stock()).toEqual({ 散茶: '0.05' });
});

test('a warehouse that allows it goes below zero, and what arrives next is not sold twice', async () => {
  const { make, move, stock, sell } = await openWarehouse({ allowNegativeStock: true });
  const tea = await make('items', { itemName: '散茶' });
  await move('OUT', tea, 4);
  expect(await stock()).toEqual({ 散茶: '-4' });
  await move('IN', tea, 10);
  // Of the 10 that arrived, 4 went to make up the negative stock, so 6 can be sold.
  await expect(sell(tea, 7)).rejects.toThrow('可用 6');
});

test('expired goods can be written off but not sold', async () => {
  const { make, move, sell, stock } = await openWarehouse();
  const tea = await make('items', { itemName: '陈茶', shelfLifeDays: 10 });
  // Made 11 days ago with a shelf life of 10, so it expired yesterday.
  await move('IN', tea, 5, { producedDate: daysLater(today(), -11) });
  await expect(sell(tea, 1)).rejects.toThrow('可用 0');
  await move('OUT', tea, 5);
  // An item with nothing left drops out of the balances instead of showing 0.
  expect(await stock()).toEqual({});
});

test('a combination item consumes its components when it is stocked and when it is shipped as a kit', async () => {
  const { api, make, move, stock, sell, bill } = await openWarehouse();
  const group = await make('groups', { groupName: '礼盒组' });
  const cup = await make('items', { itemName: '杯' });
  const box = await make('items', { itemName: '对杯', itemType: 'COMBO_SKU', itemGroupId: group });
  await bill({ parentGroupId: group }, 1, [[cup, 2]]);
  await move('IN', cup, 10, { unitCost: 3 });
  // Stocking one box uses up 2 cups at 3 each, so it is worth 6 and 8 cups remain.
  expect((await move('IN', box, 1)).document.lines).toMatchObject([{ unitCost: '6', amount: '6' }]);
  const sale = await sell(box, 3, 'KIT');
  // 3 kits lock 6 cups. Shipping 2 kits takes 4 of them, and the box already in stock is not
  // touched.
  await api.createSalesShipment(sale.id, { shipmentDate: today(), lines: [{ salesOrderLineId: sale.lines![0].id, shippedQty: 2 }] });
  expect(await stock()).toEqual({ 杯: '4', 对杯: '1' });
  // Two boxes need 4 cups. 4 are there, but 2 are locked for the third kit.
  await expect(move('IN', box, 2)).rejects.toThrow('可用 2');
});

test('an inbound document creates what it names, but nothing when it is refused', async () => {
  const { api, warehouseId } = await openWarehouse();
  const line = { itemName: '矿泉水 550ml', brandName: '清泉', groupName: '饮用水', qty: 1 };
  const post = (...lines: (typeof line)[]) =>
    api.createStockMovementDocument({ direction: 'IN', businessDate: today(), warehouseId, lines });
  // The first line is valid and would create brand, group and item. That the next post reports all
  // three as new proves that nothing was kept.
  await expect(post(line, { ...line, qty: 0 })).rejects.toThrow('数量必须大于 0');
  // The same new names stand on both lines, yet each record is created once and both lines share
  // one item code.
  const { createdMasterData, document } = await post(line, line);
  expect(createdMasterData.map(({ name }) => name)).toEqual(['清泉', '饮用水', '矿泉水 550ml']);
  expect(document.lines.map(({ itemCodeSnapshot }) => itemCodeSnapshot)).toEqual(['QQYYS-KQS-550ML', 'QQYYS-KQS-550ML']);
});

test('a code rule numbers the items of its group as previewed, and an old version is refused', async () => {
  const { api, make } = await openWarehouse();
  const itemGroupId = await make('groups', { groupName: '编号组' });
  await api.saveItemGroupCodeRule(itemGroupId, { prefix: 'BH', sequenceLength: 3, separator: '-', allowManualCode: false });
  // A preview must not use up the number: the item created below still gets BH-001, even after a
  // refused attempt in between.
  expect(await api.previewItemGroupCode(itemGroupId)).toEqual({ preview: 'BH-001' });
  await expect(make('items', { itemName: '甲', itemGroupId, itemCode: 'X' })).rejects.toThrow('不允许手工');
  const { item } = await api.createSupplyChainRecord('items', { itemName: '甲', itemGroupId });
  expect(item).toMatchObject({ itemCode: 'BH-001' });
  await api.updateSupplyChainRecord('items', item.id, { remark: '一', version: 1 });
  // The update before this one was made against version 1, so a second change that still names
  // version 1 rests on an old state and is refused.
  await expect(api.updateSupplyChainRecord('items', item.id, { remark: '二', version: 1 })).rejects.toThrow('已被其他人修改');
});

test('everybody may work until the first member is listed; then only the granted menus are open', async () => {
  const { server, api } = await openWarehouse();
  const [keeper, designer] = ['邓志强', '叶知秋'].map(name => server.signedIn(name).client(table));
  // Nobody is listed yet, so the designer sees all 14 menus.
  expect((await designer.getSupplyChainAccess()).menuKeys).toHaveLength(14);
  const userId = server.people.accounts.find(account => account.displayName === '邓志强')!.id;
  // Listing the first member closes the area to everyone who was not granted anything, which is
  // why the designer is refused next.
  await api.saveSupplyChainMemberMenus(userId, ['movements']);
  await expect(designer.loadSupplyChainOptions()).rejects.toThrow('暂未开通');
  await expect(keeper.listSalesOrders()).rejects.toThrow('暂未开通');
  await expect(keeper.listSupplyChainRecords('suppliers')).rejects.toThrow('暂未开通');
  // The movements menu opens the records that a movement needs, such as items and warehouses, but
  // not suppliers or customers.
  expect((await keeper.listSupplyChainRecords('items')).total).toBeGreaterThan(0);
  await expect(keeper.createSupplyChainRecordByName('customers', '新客户')).rejects.toThrow('暂未开通');
  expect((await keeper.createSupplyChainRecordByName('warehouses', '二号仓')).item.created).toBe(true);
  // With the last member gone the list is empty again, so everybody may work.
  await api.removeSupplyChainMember(userId);
  expect((await designer.getSupplyChainAccess()).allowed).toBe(true);
});

// By days, the expiry day itself is not yet expired, 30 days left is near, 31 is a warning and 91
// is normal. By percentage, 8 of the 10 days between the two dates are left, and these dates count
// before the stated life of 1000. Without a production date the stated life is used: 8 of 20 is
// 40%. With a life of 0 no share can be formed, and 8 days left is near.
test.each([
  ['DAYS', '', '', 0, 'NO_EXPIRY'],
  ['DAYS', '', '2025-02-28', 0, 'EXPIRED'],
  ['DAYS', '', '2025-03-01', 0, 'NEAR_EXPIRY'],
  ['DAYS', '', '2025-03-31', 0, 'NEAR_EXPIRY'],
  ['DAYS', '', '2025-04-01', 0, 'WARNING'],
  ['DAYS', '', '2025-05-31', 0, 'NORMAL'],
  ['PERCENT', '2025-02-27', '2025-03-09', 1000, 'NORMAL'],
  ['PERCENT', '', '2025-03-09', 20, 'WARNING'],
  ['PERCENT', '', '2025-03-09', 0, 'NEAR_EXPIRY'],
] as const)(
  'by %s, made "%s" and good until "%s" with a shelf life of %d is %s on 1 March',
  (expiryRuleMode, producedDate, expiryDate, life, state) => {
    // The current date is passed in, so the cases hold on any day.
    expect(expiryStatusOf({ producedDate, expiryDate }, life, { ...defaultExpiryRules, expiryRuleMode }, '2025-03-01')).toBe(state);
  },
);

test('without a model, tables are read by their columns and notes by their phrases', () => {
  // Covers a title line above the header that carries the date, a quoted name with a comma in it,
  // a date without leading zeros, and a total row that must not become a line.
  const sheet = '送货单 2025年3月5日,,,\n品名,数量,单价,生产日期\n"龙井, 特级",20,68.5,2025/1/2\n合计,20,,';
  expect(readByRules(sheet, [])).toMatchObject({
    direction: 'IN',
    businessDate: '2025-03-05',
    lines: [{ itemName: '龙井, 特级', qty: '20', unitCost: '68.5', producedDate: '2025-01-02' }],
  });
  // The weight in the product name must not be taken for the quantity, and a phrase without a
  // price gives a line without a cost. The warehouse is matched against the names passed in.
  expect(readByRules('今天一号仓出库：红茶 150g 2.5 箱，单价 38；盖碗12只', ['一号仓'])).toEqual({
    direction: 'OUT',
    businessDate: today(),
    warehouseName: '一号仓',
    lines: [
      { itemName: '红茶 150g', qty: 2.5, unit: '箱', unitCost: 38 },
      { itemName: '盖碗', qty: 12, unit: '只' },
    ],
  });
});

describe('a stock-take sheet is read as the differences', () => {
  // Compares name and quantity alone, so the cases need not list the other fields of a line.
  const difference = (itemName: string, qty: number) => expect.objectContaining({ itemName, qty });
  // Each case runs against 180 of 龙井 in stock. Where the sheet has book quantities, those count:
  // 182 - 180 = 2, while equal rows drop out. Without them, the rows of an item are added up in
  // its base unit first: 100 + 7 × 12 = 184, so 4 more than the stock. An item not yet known has
  // no stock, so all 3 are surplus. A stock take is told by its columns, by a title in the sheet
  // or by the file name.
  test.each([
    [
      'surpluses, with the shortages in the remark',
      '商品名称,账面数量,实盘数量,盘盈数量,账面金额\n龙井,180,182,2,9000\n红茶,50,48,,\n盖碗,6,6,,',
      '盘点表.csv',
      {
        direction: 'IN',
        remark: '盘亏需另记出库：红茶 2盒',
        missingFields: [],
        lines: [difference('龙井', 2)],
      },
    ],
    [
      'shortages alone',
      '商品名称,账面数量,实盘数量\n龙井,180,179.5\n红茶,50,48',
      '表.csv',
      {
        direction: 'OUT',
        lines: [difference('龙井', 0.5), difference('红茶', 2)],
      },
    ],
    [
      'without a book column, against the stock of the item in all its places and units',
      '盘点单,,\n品名,单位,数量,批次\n龙井,盒,100,甲\n龙井,箱,7,乙\n新茶,盒,3,',
      '表.csv',
      {
        direction: 'IN',
        lines: [difference('龙井', 4), difference('新茶', 3)],
      },
    ],
    [
      'a count of 0 is a shortage, an empty one is no count',
      '品名,数量\n龙井,0\n红茶,',
      '6月盘点.csv',
      {
        direction: 'OUT',
        lines: [difference('龙井', 180)],
      },
    ],
  ])('%s', async (_case, sheet, name, expected) => {
    const { server, api, make, move } = await openWarehouse();
    const tea = await make('items', {
      itemName: '龙井',
      baseUnit: '盒',
      unitConversions: [{ fromUnit: '箱', toUnit: '盒', conversionRate: 12 }],
    });
    // The base unit matters here: it is where the 盒 in the expected remark comes from, as that
    // sheet has no unit column.
    await make('items', { itemName: '红茶', baseUnit: '盒' });
    await move('IN', tea, 180);
    // The added first line names the warehouse, which the sheets without book quantities need for
    // their comparison.
    const { url } = storeFile(server.kit, name, Buffer.from(`试验仓 2025-03-31\n${sheet}`));
    expect((await api.recognizeStockMovementDocuments([url], '')).draft).toMatchObject(expected);
  });

  // The first sheet brings its own book quantities and therefore gets as far as finding no
  // difference. The second has none and names no warehouse, so there is no stock to compare it
  // with.
  test.each([
    ['a count that agrees with the books', '品名,账面数量,实盘数量\n龙井,5,5', '实盘数量与账面一致'],
    ['a count to be compared with the stock of an unknown warehouse', '品名,实盘数量\n龙井,5', '写明盘点的是哪个仓库'],
  ])('%s is refused', async (_case, sheet, reason) => {
    const { server, api, make } = await openWarehouse();
    await make('items', { itemName: '龙井' });
    const { url } = storeFile(server.kit, '盘点表.csv', Buffer.from(sheet));
    await expect(api.recognizeStockMovementDocuments([url], '')).rejects.toThrow(reason);
  });
});
