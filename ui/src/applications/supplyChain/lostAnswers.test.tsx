/*
 * Tests that bookings in the supply chain app are stored once and with current data, although
 * responses get lost, midnight passes or a colleague books in between. `purchase`, `production`
 * and `sale` create the orders through the API; the page is then rendered and worked like a user
 * would. `bookings` describes each kind of booking in one common form, so that the same scenarios
 * run over all of them or a selection. The tests after the tables play through single cases step
 * by step. Results are read back through the API as well as from the page.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { MasterResource } from '../../../../common/api/supplyChain';
import { currentBomVersion, supplyChainApi } from '../../api/supplyChain';
import { currentBeijingValue } from '../../kit';
import { type Booking, expectBookedOnce, type Ids } from '../../testing/lostBooking';
import { loseAnswer, mayBeSaved, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, field, page, row, see } from '../../testing/render';
import { meanwhile, renderSignedIn, signInAs } from '../../testing/signedIn';
import { SupplyChainApp } from './SupplyChainApp';

/**
 * Fixed when the module loads, so it remains the old day after a test has moved the clock.
 */
const today = currentBeijingValue('date');
/**
 * Takes the first match. An empty keyword therefore means that any record of the resource will do.
 */
const idOf = async (resource: MasterResource, keyword: string) =>
  String((await supplyChainApi.listSupplyChainRecords(resource, { keyword })).items[0].id);

/**
 * Must run before the app is rendered, which reads both values at the start: the first keeps the
 * onboarding list from opening over the page, the second selects the module.
 */
function showModule(key: string) {
  localStorage.setItem('qiwu:supply-chain:onboarding:v1:seen', '1');
  localStorage.setItem('qiwu:supply-chain:view', key);
}

async function purchase(): Promise<Ids> {
  showModule('procurement');
  const [itemId, supplierId, receiptWarehouseId] = [
    await idOf('items', '礼盒外盒'),
    await idOf('suppliers', ''),
    await idOf('warehouses', '杭州总仓'),
  ];
  // 100 pieces at a price of 1 make an order worth 100; the texts in `bookings` count down from
  // these numbers.
  const lines = [{ itemId, orderedQty: 100, unitPrice: 1 }];
  const { item } = await prepared(supplyChainApi).createPurchaseOrder({ supplierId, receiptWarehouseId, orderDate: today, lines });
  await supplyChainApi.submitPurchaseOrder(item.id);
  return { id: item.id, no: item.purchaseOrderNo };
}

async function production(issuedQty = 0): Promise<Ids> {
  showModule('production');
  const bom = (await supplyChainApi.listSupplyChainRecords('boms', { keyword: '明前龙井罐装' })).items[0];
  const { item } = await prepared(supplyChainApi).createProductionOrder({
    bomVersionId: currentBomVersion(bom)!.id,
    itemId: bom.parentItemId,
    plannedQty: 30,
    receiptWarehouseId: await idOf('warehouses', '杭州总仓'),
  });
  // Releasing the order yields its materials, so they can't be known before. Only the first one is
  // issued here, and with the default of 0 nothing is, which leaves everything to the test.
  const [material] = (await supplyChainApi.releaseProductionOrder(item.id)).item.materials;
  const lines = [{ materialId: material.id, qty: issuedQty }];
  const issue = { warehouseId: material.issueWarehouseId, businessDate: today, reason: '', lines };
  if (issuedQty > 0) await prepared(supplyChainApi).runProductionMaterialAction(item.id, 'issue-materials', issue);
  return { id: item.id, no: item.productionOrderNo };
}

async function sale(): Promise<Ids> {
  showModule('sales');
  const [itemId, customerId, shipWarehouseId] = [
    await idOf('items', '青瓷盖碗'),
    await idOf('customers', ''),
    await idOf('warehouses', '杭州总仓'),
  ];
  const lines = [{ itemId, orderedQty: 10, unitPrice: 1, fulfillmentMode: 'STANDARD' as const }];
  const { item } = await prepared(supplyChainApi).createSalesOrder({
    customerId,
    shipWarehouseId,
    orderDate: today,
    taxIncluded: true,
    lines,
  });
  // The order is confirmed first and allocated second, so that all 10 pieces are ready to ship
  // when the page opens.
  await supplyChainApi.runSalesOrderAction(item.id, 'confirm', {});
  await supplyChainApi.runSalesOrderAction(item.id, 'allocate', {});
  return { id: item.id, no: item.salesOrderNo };
}

/**
 * Clicks the row only if no dialog is open, so it also works while the dialog of the order is
 * still there.
 */
const openOrder = async ({ no }: Ids, action: string) => {
  if (!page.getByRole('dialog').elements().length) await row(no).click();
  await button(action).click();
};

/**
 * `open` fills in the form, `change` alters it before another attempt, `count` tells from the
 * server how many bookings are stored, and `listed` is the text the page shows after that many.
 * Amounts, texts and divisors in one entry belong together: changing one means changing the
 * others.
 */
const bookings: Booking[] = [
  {
    name: 'a payment for a purchase',
    prepare: purchase,
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'createPaymentRecord',
    async open(ids) {
      await openOrder(ids, '登记付款');
      await field('付款金额').fill('10');
    },
    change: () => field('付款金额').fill('20'),
    submit: '确认付款',
    // Each payment is 10, so a paid amount of 10 counts as one booking and 20 as two. The open
    // amount after one is 90.
    count: async ({ id }) => Number((await supplyChainApi.getPurchaseOrder(id)).item.paidAmount) / 10,
    listed: count => `未付 ¥${100 - 10 * count}.00`,
    honoured: true,
  },
  {
    name: 'a receipt of goods',
    prepare: purchase,
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'createPurchaseReceipt',
    async open(ids) {
      await openOrder(ids, '收货');
      await field('收货数量').fill('5');
    },
    change: () => field('备注').fill('少两件外箱'),
    submit: '确认收货',
    // Only the remark is changed in this entry, so each receipt stays at 5 and the division gives
    // whole bookings.
    count: async ({ id }) => Number((await supplyChainApi.getPurchaseOrder(id)).item.lines[0].receivedQty) / 5,
    listed: count => new RegExp(`待收 ${100 - 5 * count}`),
    honoured: true,
  },
  {
    name: 'an issue of materials',
    prepare: production,
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'runProductionMaterialAction',
    async open(ids) {
      await openOrder(ids, '领料');
      // The order can have several materials, each with its own quantity field, and all get the
      // same 0.5.
      for (const quantity of field('数量').all()) await quantity.fill('0.5');
    },
    change: () => field('事由').fill('补领'),
    submit: '确认',
    async count({ id }) {
      const { materials } = (await supplyChainApi.getProductionOrder(id)).item;
      // Without the material this gives NaN, which equals no expected count, so a missing line
      // can't pass as zero bookings.
      return Number(materials.find(({ itemNameSnapshot }) => itemNameSnapshot === '龙井毛茶')?.issuedQty) / 0.5;
    },
    // The trailing dot sign ends the number: without it, '已领 0' would also match '已领 0.5'.
    listed: count => new RegExp(`已领 ${0.5 * count} ·`),
    honoured: true,
  },
  {
    name: 'a completion of production',
    // Starts from an order with 3 already issued, unlike the entry above, which needs its
    // materials still open.
    prepare: () => production(3),
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'completeProductionOrder',
    async open(ids) {
      await openOrder(ids, '完工入库');
      await field('完工数量').fill('5');
    },
    change: () => field('备注').fill('夜班'),
    submit: '确认完工',
    // Counts the stored completions themselves, so no quantity has to be divided. One of them
    // shows as '5 / 30'.
    count: async ({ id }) => (await supplyChainApi.getProductionOrder(id)).item.completions.length,
    listed: count => `${5 * count} / 30`,
    honoured: true,
  },
  {
    name: 'a shipment',
    prepare: sale,
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'createSalesShipment',
    async open(ids) {
      await openOrder(ids, '发货');
      await field('青瓷盖碗 发货数量').fill('4');
    },
    change: () => field('青瓷盖碗 发货数量').fill('3'),
    submit: '确认发货',
    count: async ({ id }) => (await supplyChainApi.getSalesOrder(id)).item.shipments?.length ?? 0,
    // One shipment of 4 leaves 6 to ship. A second would still fit into the 10, so the quantity
    // alone doesn't stop a double booking.
    listed: count => `可发 ${10 - 4 * count}`,
  },
  {
    name: 'a return',
    async prepare() {
      const ids = await sale();
      // Everything is shipped beforehand, as only shipped goods can be returned: 10 are
      // returnable, and 8 after one return of 2.
      const lines = (await supplyChainApi.getSalesOrder(ids.id)).item.lines!.map(line => ({ salesOrderLineId: line.id, shippedQty: 10 }));
      await prepared(supplyChainApi).createSalesShipment(ids.id, { shipmentDate: today, lines });
      return ids;
    },
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'createSalesReturn',
    async open(ids) {
      await openOrder(ids, '办理退货');
      await field('青瓷盖碗 退货数量').fill('2');
    },
    change: () => field('青瓷盖碗 退货数量').fill('3'),
    submit: '确认退货入库',
    count: async ({ id }) => Number((await supplyChainApi.getSalesOrder(id)).item.returnedQty) / 2,
    listed: count => `可退 ${10 - 2 * count}`,
  },
  {
    name: 'a stock movement',
    // A stock movement needs no order, so there are no ids to hand on, and `open` and `count` do
    // without them.
    async prepare() {
      showModule('movements');
      return {};
    },
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'createStockMovementDocument',
    async open() {
      await page.getByRole('combobox', { name: '商品' }).fill('竹茶夹');
      await field('数量').fill('6');
    },
    change: () => field('备注').fill('补货'),
    submit: '确认并提交',
    // The form is part of the page and not a dialog that can be closed, so starting over means
    // resetting it and agreeing to discard the input.
    async startOver() {
      await button('重置').click();
      await button('放弃修改').click();
    },
    // Finds the documents by the name of the item that `open` fills in; both must stay the same.
    count: async () => (await supplyChainApi.listStockMovementDocuments({ keyword: '竹茶夹' })).total,
    listed: () => mayBeSaved,
  },
];

test.each(bookings)('$name is stored once, whatever the user does after its response was lost', expectBookedOnce, 180_000);

test.each(bookings)(
  '$name that is confirmed after midnight is dated on the new day',
  async booking => {
    // The spy has no implementation of its own, so the request still goes through and its
    // arguments are recorded.
    const send = vi.spyOn(booking.client as Record<string, () => Promise<unknown>>, booking.operation);
    await signInAs('owner');
    const ids = await booking.prepare!();
    await renderSignedIn(booking.shows);
    await booking.open(ids);
    // Drops the calls recorded so far, so that the checks below see only what is sent after
    // midnight.
    send.mockClear();
    // Moves the clock on by 24 hours. Only `Date` is faked; timers stay real, or the waiting in
    // the page and in the assertions would stand still.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 });
    onTestFinished(() => void vi.useRealTimers());
    // Stands for the user coming back to the page. The form must have taken over the new day
    // before it is submitted.
    window.dispatchEvent(new Event('focus'));
    const tomorrow = currentBeijingValue('date');
    await expect.element(page.getByRole('combobox', { name: /日期，北京时间$/ }).first()).toHaveValue(tomorrow);
    await button(booking.submit).click();
    await expect.poll(() => JSON.stringify(send.mock.calls)).toContain(tomorrow);
    // Searches the whole request, so a second date left on the old day would be found too.
    expect(JSON.stringify(send.mock.calls)).not.toContain(today);
  },
  180_000,
);

// The names must match entries in `bookings`, where the test looks them up.
test.each([
  ['a receipt of goods', '收货数量'],
  ['an issue of materials', '数量'],
  ['a shipment', '青瓷盖碗 发货数量'],
  ['a return', '青瓷盖碗 退货数量'],
])(
  'a negative quantity in %s is refused and shown, not left out',
  async (name, quantity) => {
    const { prepare, shows, open, submit, count } = bookings.find(booking => booking.name === name)!;
    await signInAs('owner');
    const ids = await prepare!();
    await renderSignedIn(shows);
    await open(ids);
    // `open` has filled in valid quantities, and only the first is overwritten. If there are more
    // fields, the others stay valid, so leaving out the bad line would still book something and
    // `count` would show it.
    await field(quantity).first().fill('-3');
    await button(submit).click();
    await see('数量不能为负数');
    await expect.element(field(quantity).first()).toHaveFocus();
    expect(await count(ids)).toBe(0);
  },
  180_000,
);

/** The same as in `bookings`, done by a colleague. */
const colleagues: Record<string, (ids: Ids) => Promise<unknown>> = {
  'a payment for a purchase': ({ id }) =>
    prepared(supplyChainApi).createPaymentRecord({ purchaseOrderId: id, paymentDate: today, amount: 10 }),
  // Receives 5 like the entry of the same name, so `count` and `listed(1)` fit the colleague's
  // booking too. The same holds for the other functions here.
  async 'a receipt of goods'({ id }) {
    const { lines, receiptWarehouseId: warehouseId } = (await supplyChainApi.getPurchaseOrder(id)).item;
    const received = [{ purchaseOrderLineId: lines[0].id, receivedQty: 5 }];
    return prepared(supplyChainApi).createPurchaseReceipt(id, { receiptDate: today, warehouseId, lines: received });
  },
  async 'a shipment'({ id }) {
    const lines = (await supplyChainApi.getSalesOrder(id)).item.lines!.map(line => ({ salesOrderLineId: line.id, shippedQty: 4 }));
    return prepared(supplyChainApi).createSalesShipment(id, { shipmentDate: today, lines });
  },
  async 'a return'({ id }) {
    // Relies on the shipment that `prepare` made for a return, and books against its lines and its
    // warehouse.
    const [{ id: shipmentId, warehouseId, lines }] = (await supplyChainApi.getSalesOrder(id)).item.shipments!;
    const head = { returnDate: today, reasonCode: '', qualityStatus: 'QUALIFIED' } as const;
    const returned = lines.map(line => ({ shipmentLineId: line.id, returnQty: 2 }));
    return prepared(supplyChainApi).createSalesReturn({ ...head, shipmentId, receiptWarehouseId: warehouseId, lines: returned });
  },
};

test.each(bookings.filter(({ name }) => name in colleagues))(
  '$name that a colleague has just booked is not booked again, although both would fit',
  async ({ name, prepare, shows, open, submit, count, listed }) => {
    await signInAs('owner');
    const ids = await prepare!();
    await renderSignedIn(shows);
    await open(ids);
    // The colleague books after the dialog was opened and before it is confirmed, so the user
    // confirms numbers that are already out of date.
    await meanwhile(() => colleagues[name](ids));
    await button(submit).click();
    await see('数据刚刚有变化，请核对后再确认');
    await see(listed(1));
    // The one stored booking is the colleague's. Two would mean that the user's was sent in spite
    // of the warning.
    expect(await count(ids)).toBe(1);
  },
  180_000,
);

test('goods are received although the server adds something to each line that differs in every response', async () => {
  await signInAs('owner');
  const ids = await purchase();
  // Taken before the spy replaces it: the mock calls it without calling itself, and the last line
  // reads the order through it unaltered.
  const { getPurchaseOrder } = supplyChainApi;
  let count = 0;
  vi.spyOn(supplyChainApi, 'getPurchaseOrder').mockImplementation(async id => {
    const { item } = await getPurchaseOrder(id);
    // The counter gives each line another address in every response, though nothing relevant has
    // changed. Comparing whole responses would see a change each time, and the receipt could never
    // be confirmed.
    return { item: { ...item, lines: item.lines.map(line => ({ ...line, imageUrl: `/tea.png?signature=${++count}` })) } };
  });
  await renderSignedIn(<SupplyChainApp appName="供应链" />);
  await openOrder(ids, '收货');
  // No quantity is filled in: the form proposes the open 100, which the next line expects as
  // received.
  await button('确认收货').click();
  await expect.poll(async () => (await getPurchaseOrder(ids.id)).item.lines[0].receivedQty).toBe('100');
});

test('after a lost response, a receipt proposes only what is still open', async () => {
  await signInAs('owner');
  const ids = await purchase();
  await renderSignedIn(<SupplyChainApp appName="供应链" />);
  await openOrder(ids, '收货');

  await field('收货数量').fill('60');
  // The response is lost but the receipt is stored, as the page shows next: 100 ordered less 60
  // received leaves 40, and the form must propose that instead of the 60 typed before.
  loseAnswer(supplyChainApi, 'createPurchaseReceipt');
  await button('确认收货').click();
  await see(/待收 40/);
  await expect.element(field('收货数量')).toHaveValue('40');

  await field('批次号').fill('第二批');
  loseAnswer(supplyChainApi, 'createPurchaseReceipt');
  await button('确认收货').click();
  await sendAnyway();
  await see('这张订单已全部收货，可以关闭这个窗口。');
  // 60 and 40 make 100, so both receipts were stored, and neither of them twice.
  expect((await supplyChainApi.getPurchaseOrder(ids.id)).item.lines[0].receivedQty).toBe('100');
});

test('a receipt that is refused because a colleague was faster proposes what is left', async () => {
  await signInAs('owner');
  const ids = await purchase();
  await renderSignedIn(<SupplyChainApp appName="供应链" />);
  await openOrder(ids, '收货');
  // Waits until the dialog has loaded the full 100. Otherwise it might open after the colleague's
  // receipt and never hold the old number.
  await see(/待收 100/);

  const { lines, receiptWarehouseId: warehouseId } = (await supplyChainApi.getPurchaseOrder(ids.id)).item;
  const received = [{ purchaseOrderLineId: lines[0].id, receivedQty: 60, unitCost: 1 }];
  await meanwhile(() =>
    prepared(supplyChainApi).createPurchaseReceipt(ids.id, { receiptDate: today, warehouseId, remark: '', lines: received }),
  );
  // The form still proposes 100 while only 40 are open, so this attempt is refused; the second one
  // sends the 40 and completes the order.
  await button('确认收货').click();
  await see(/待收 40/);
  await expect.element(field('收货数量')).toHaveValue('40');
  await button('确认收货').click();
  await expect.poll(async () => (await supplyChainApi.getPurchaseOrder(ids.id)).item.lines[0].receivedQty).toBe('100');
});

test('goods that a colleague has just isolated are not released by an inspection opened before', async () => {
  await signInAs('owner');
  const { id } = await purchase();
  const { lines, receiptWarehouseId: warehouseId } = (await supplyChainApi.getPurchaseOrder(id)).item;
  // `inspectionRequired` holds the 10 pieces back until an inspection decides on them.
  const received = [{ purchaseOrderLineId: lines[0].id, receivedQty: 10, inspectionRequired: true }];
  const { receiptNo } = (await prepared(supplyChainApi).createPurchaseReceipt(id, { receiptDate: today, warehouseId, lines: received }))
    .item;
  // Asks the server again at each call, so the assertions see the current quantities and not those
  // from the start.
  const inspection = async () => (await supplyChainApi.listQualityInspections({})).items.find(({ sourceNo }) => sourceNo === receiptNo)!;
  await renderSignedIn(<SupplyChainApp appName="供应链" />);
  await page.getByRole('tab', { name: '来料质检' }).click();
  await button('检验', row(receiptNo)).click();
  await see(/待处理 10/);

  const inspectionId = (await inspection()).id;
  // Of the 10 pieces 6 become qualified and 4 stay held, while the open dialog still offers all
  // 10.
  await meanwhile(() => prepared(supplyChainApi).decideQualityInspection(inspectionId, { decision: 'ISOLATE', unqualifiedQty: 4 }));
  await button('确认').click();
  await see('数据刚刚有变化，请核对后再确认');
  await see(/待处理 4/);
  // The first confirmation has changed nothing: the 4 isolated pieces are still held.
  expect(await inspection()).toMatchObject({ heldQty: '4', qualifiedQty: '6' });
  // The user has now seen the 4, so confirming again releases them: none held, 10 qualified.
  await button('确认').click();
  await expect.poll(inspection).toMatchObject({ heldQty: '0', qualifiedQty: '10' });
});

test('materials that a colleague has just issued are not issued again, nor is a finished product received twice', async () => {
  await signInAs('owner');
  const ids = await production();
  const order = async () => (await supplyChainApi.getProductionOrder(ids.id)).item;
  const [tea] = (await order()).materials.filter(({ itemNameSnapshot }) => itemNameSnapshot === '龙井毛茶');
  await renderSignedIn(<SupplyChainApp appName="供应链" />);
  await openOrder(ids, '领料');
  await see(/应领 3 · 已领 0/);
  // 3 is all that the order needs of this material, so any further issue would be too much.
  const lines = [{ materialId: tea.id, qty: 3 }];
  const issue = { warehouseId: tea.issueWarehouseId, businessDate: today, reason: '', lines };
  await meanwhile(() => prepared(supplyChainApi).runProductionMaterialAction(ids.id, 'issue-materials', issue));
  await button('确认').click();
  await see('数据刚刚有变化，请核对后再确认');
  await see(/应领 3 · 已领 3/);
  // Still 3 and not 6: the user's own issue was not stored on top.
  expect((await order()).materials.find(({ id }) => id === tea.id)?.issuedQty).toBe('3');
  // Closes only the form for the issue; the next button belongs to the order behind it.
  await button('取消').click();

  await button('完工入库').click();
  await see(/待完工 30/);
  // 20 of 30 are completed while the form still proposes 30. The refused attempt leaves 10 to
  // propose, and the last confirmation ends at exactly 30.
  await meanwhile(() => prepared(supplyChainApi).completeProductionOrder(ids.id, { completionDate: today, completedQty: 20 }));
  await button('确认完工').click();
  await see(/待完工 10/);
  await expect.element(field('完工数量')).toHaveValue('10');
  await button('确认完工').click();
  await expect.poll(async () => (await order()).completedQty).toBe('30');
});
