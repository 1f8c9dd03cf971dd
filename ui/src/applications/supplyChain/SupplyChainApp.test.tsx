/*
 * Plays whole working days of the supply chain application in a browser: onboarding, stock
 * documents, master data, purchasing, production, sales and access rights. Most tests open one
 * module through `openModule`, fill the forms by their labels and then check the page, the API or
 * both. Several make an API call lose its answer, fail once or wait, to prove that repeating a
 * step neither duplicates nor loses data. Expected numbers follow from the quantities and prices
 * typed earlier in the same test, so changing one input means recalculating the later rows.
 */
import { expect, test, vi } from 'vitest';
import { type Locator, userEvent } from 'vitest/browser';
import { type BillOfMaterials, currentBomVersion, noDataSource, supplyChainApi } from '../../api/supplyChain';
import { paste } from '../../testing/files';
import { failOnce, holdBack, loseAnswer, mayBeSaved, maybeOnlyOnce, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, page, row, see } from '../../testing/render';
import { meanwhile, renderSignedIn, signInAs } from '../../testing/signedIn';
import { SupplyChainApp } from './SupplyChainApp';

const app = <SupplyChainApp appName="供应链" />;
const field = (name: string, within: Pick<Locator, 'getByRole'> = page) => within.getByRole('textbox', { name, exact: true });
const select = (name: string) => page.getByRole('combobox', { name, exact: true });

/**
 * Both entries must be stored before rendering, because the workspace reads its stored view only
 * when it first mounts. A key that the user may not see falls back to the first visible module.
 */
function openModule(key: string, as?: string) {
  localStorage.setItem('qiwu:supply-chain:onboarding:v1:seen', '1');
  localStorage.setItem('qiwu:supply-chain:view', key);
  return renderSignedIn(app, { as });
}

/**
 * The default pattern rejects an option with 新 ahead of the typed text, so an offer to create (新建)
 * is not taken for an existing record. A caller that wants such an offer passes its own pattern.
 * `typed` enters the expression unescaped, so it must hold no special characters.
 */
async function pick(name: string, typed: string, option: string | RegExp = new RegExp(`^[^新]*${typed}`)) {
  await select(name).fill(typed);
  await page.getByRole('option', { name: option }).first().click();
}

test('a new team follows the guide to its first stock, which a lost response does not book twice', async () => {
  await renderSignedIn(app, { as: 'newcomer' });
  // Runs one round of the guide: its action button leads to the right place, `work` does the task
  // there, and the last button makes the guide check the result.
  async function step(action: string, work: () => Promise<unknown>) {
    await button(action).click();
    // The advice stays open: it must cover nothing that the step needs.
    await work();
    await button('我已完成，检查结果').click();
  }
  // Waiting for the dialog to disappear ensures that the save has gone through before the guide
  // looks for the new record.
  async function create(name: string, fill: () => Promise<void>) {
    await button(name).first().click();
    await fill();
    await button('保存').click();
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  }

  // Nothing is created in this round, so the guide has to report that no result was found and must
  // not move on.
  await step('去维护品牌', async () => {});
  await see('还没有检测到完成结果');
  await button('返回完整指南').click();
  await step('去维护品牌', () => create('新建品牌', () => field('品牌名称').fill('清泉')));
  await step('去添加分组', () =>
    create('新建商品分组', async () => {
      await pick('所属品牌', '清泉');
      await field('商品分组名称').fill('饮用水');
    }),
  );
  await step('去添加编码', () =>
    create('创建编码', async () => {
      await pick('商品分组', '饮用水');
      await field('商品名称').fill('矿泉水 550ml');
      // The proposed code joins pinyin initials of brand, group and item: 清泉 gives QQ, 饮用水 YYS and
      // 矿泉水 KQS, followed by the size 550ML.
      await expect.element(field('商品编码')).toHaveValue('QQYYS-KQS-550ML');
    }),
  );
  await step('去添加仓库', () =>
    create('新建仓库', async () => {
      await field('仓库编码').fill('A');
      await field('仓库名称').fill('一号仓');
    }),
  );
  await step('去记入库', async () => {
    // The warehouse is not picked in this step; the one created just before is already filled in.
    await expect.element(select('仓库')).toHaveValue('一号仓');
    await select('商品').fill('矿泉水 550ml');
    await expect.element(field('单位')).toHaveValue('件');
    await field('数量').fill('0.3');
    // With its answer lost, the form can only say that the document may have been saved. The
    // second submission needs a confirmation through `sendAnyway`. The stock row checked in the
    // next step reads 0.3 and not 0.6, so both submissions count as one movement.
    loseAnswer(supplyChainApi, 'createStockMovementDocument');
    await button('确认并提交').click();
    await see(mayBeSaved);
    await button('确认并提交').click();
    await sendAnyway();
    await see(/^入库成功：RK\d+。/);
    // The focus returns to the item, ready for the next line to be typed.
    await expect.element(select('商品')).toHaveFocus();
    expect((await supplyChainApi.listSupplyChainRecords('warehouses')).total).toBe(1);
  });
  await step('去看库存与效期', () => expect.element(row(/QQYYS-KQS-550ML 清泉 0.3 /)).toBeVisible());
  await see('库存闭环已完成');
}, 300_000);

test('a pasted sheet is read into the form, but not while the application is hidden', async () => {
  const { box } = await openModule('movements');
  // A title row stands above the column names, and the second item has neither unit nor price, so
  // reading has to cope with both.
  const sheet = (name: string) => new File(['送货单\n品名,数量,单位,单价\n青瓷盖碗,6,箱,29\n竹茶夹,10,,'], name, { type: 'text/csv' });
  await see('AI 识别出入库单据');
  paste(new File(['x'], '单据.zip'));
  await see('这种文件读不了');
  // The sheet pasted while hidden must leave no trace. Waiting for the later sheet first gives a
  // wrongly accepted one time to appear before its absence is checked.
  box.hidden = true;
  paste(sheet('别的.csv'));
  box.hidden = false;
  paste(sheet('送货单.csv'));
  await see('送货单.csv');
  await expect.element(page.getByText('别的.csv')).not.toBeInTheDocument();
  await button('开始识别').click();
  // The sheet names no date and no warehouse, and only one of its two lines has a price, which
  // explains the three missing entries. The total below counts the priced line alone: 6 × 29 =
  // 174.00.
  await see('以下内容 AI 未能识别完整，请确认后提交：出入库日期、仓库、单价');
  await see('新商品，提交后自动建档');
  await see('库存按“只”计，没有“箱”的换算');
  await see('2 条明细 · 合计 ¥174.00');
  await see('还需要补齐：入库日期');
  // A scanner types the code of a product and presses Enter.
  await select('商品').first().fill('QLLC-MQLJ-100G');
  await userEvent.keyboard('{Enter}');
  await expect.element(select('商品').first()).toHaveValue('明前龙井 100g');
});

test('after an outbound document the keyboard is on its direction, so that the next one is not recorded as inbound', async () => {
  await openModule('movements');
  await button('出库').click();
  await select('商品').fill('青瓷盖碗');
  await userEvent.keyboard('{Enter}');
  await expect.element(select('商品')).toHaveValue('青瓷盖碗');
  await field('数量').fill('1');
  await button('确认并提交').click();
  await see(/^出库成功/);
  // Enter on the focused button switches back to inbound, so the direction is met before anything
  // of the next document is typed.
  await expect.element(button('入库')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(button('入库')).toHaveAttribute('aria-pressed', 'true');
});

test('a document of many lines draws those in sight first; Tab and scrolling reach the others', async () => {
  await openModule('movements');
  await see('AI 识别出入库单据');
  const names = Array.from({ length: 80 }, (_, index) => `样品茶${index + 1}号`);
  // Each of the 80 lines is 2 boxes at 5, hence the total of 800.00 below. The total covers all
  // lines although fewer than 80 are drawn.
  paste(new File([['品名,数量,单位,单价', ...names.map(name => `${name},2,盒,5`)].join('\n')], '送货单.csv', { type: 'text/csv' }));
  await see('送货单.csv');
  await button('开始识别').click();
  await see('80 条明细 · 合计 ¥800.00');
  expect(select('商品').elements().length).toBeLessThan(80);
  // Index 9 is the tenth line. Focusing it brings it into sight, which causes the eleventh to be
  // drawn; Tab could not reach a line that does not exist yet.
  field('保质期').nth(9).element().focus();
  await expect.poll(() => select('商品').elements().length).toBeGreaterThan(10); // the next line is drawn once this one is in sight
  // Three Tabs lead from the shelf life of the tenth line to the item of the eleventh, which is
  // `names[10]`, 样品茶11号.
  await userEvent.keyboard('{Tab}{Tab}{Tab}');
  expect(document.activeElement).toHaveValue(names[10]);
  // Reaching the remark field scrolls past the lines, so the last one drawn is now the eightieth.
  await field('备注').click();
  await expect.element(select('商品').last()).toHaveValue(names[79]);
});

test('a group that brings its brand along keeps the focus; one made for a brand is not offered for another', async () => {
  await openModule('items');
  await button('创建编码').click();
  const dialog = page.getByRole('dialog');
  const inDialog = (name: string) => dialog.getByRole('combobox', { name, exact: true });
  // The brand is left untouched here: choosing the group fills it in.
  await inDialog('商品分组').fill('袋泡茶');
  await userEvent.keyboard('{Enter}');
  await expect.element(inDialog('品牌')).toHaveValue('茶小满');
  // The text typed after one more Enter has to land in the item name. If filling in the brand had
  // dropped the focus, the keystrokes would be lost.
  await userEvent.keyboard('{Enter}新茶');
  await expect.element(field('商品名称', dialog)).toHaveValue('新茶');

  await inDialog('商品分组').fill('试饮装');
  await page.getByRole('option', { name: /试饮装/ }).click();
  await expect.element(inDialog('商品分组')).toHaveValue('试饮装');
  // Changing the brand empties a group that belongs to another brand, and the list that opens next
  // offers 绿茶 but no longer 试饮装.
  await pick('品牌', '青岚');
  await expect.element(inDialog('商品分组')).toHaveValue('');
  await inDialog('商品分组').click();
  await expect.element(page.getByRole('option', { name: '绿茶' })).toBeVisible();
  await expect.element(page.getByRole('option', { name: '试饮装' })).not.toBeInTheDocument();
});

test('a bill whose version could not be stored is completed by the next save, not made again', async () => {
  await openModule('boms');
  await button('新建BOM').click();
  await field('BOM名称').fill('桂花龙井');
  await pick('商品分组', '绿茶');
  // The chosen option opens a second dialog on top of the bill, which is why the price and the
  // save button below are looked up inside the dialog named 新建子料编码.
  await pick('子料编码', '桂花糖', /完善资料/);
  await field('单价', page.getByRole('dialog', { name: '新建子料编码' })).fill('1.5');
  await page.getByRole('dialog', { name: '新建子料编码' }).getByRole('button', { name: '保存' }).click();
  await see('行成本 ¥1.5000');
  // A bill and its version are stored by separate calls, and only the answer to the second is
  // lost. The quantity then changes to 2, so the repeated save has to store the new figures: 2 ×
  // 1.5 = 3.00.
  loseAnswer(supplyChainApi, 'createBomVersion');
  await button('保存').click();
  await see(mayBeSaved);
  await field('组件用量').fill('2');
  await button('保存').click();
  await expect.element(row(/桂花龙井.*3\.00/)).toBeVisible();
  const { items } = await supplyChainApi.listSupplyChainRecords('boms', { keyword: '桂花龙井' });
  // `toMatchObject` also compares the lengths of arrays, so a second bill or a second version
  // would fail here.
  expect(items).toMatchObject([{ versions: [{ status: 'EFFECTIVE' }] }]);
});

test('two people edit one bill: both changes are kept, and none is refused as outdated', async () => {
  await openModule('boms');
  const [{ id }] = (await supplyChainApi.listSupplyChainRecords('boms', {})).items;
  const billNow = async () => (await supplyChainApi.getSupplyChainRecordDetail('boms', id)).item as BillOfMaterials;
  const before = await billNow();
  // The lines are split off because the colleague sends the rest of the version unchanged with
  // lines of their own.
  const { lines, ...current } = currentBomVersion(before)!;
  await row(before.bomName).getByRole('button', { name: '编辑' }).click();
  await field('BOM名称').fill('礼盒装');
  await page.getByRole('textbox', { name: '组件用量' }).last().fill('7');
  // The colleague saves while the dialog is open, so the form still holds the state from before
  // these changes. The two edits touch different fields: remark and first price here, name and
  // last quantity in the form.
  await meanwhile(async () => {
    await supplyChainApi.updateSupplyChainRecord('boms', id, { version: before.version, remark: '同事的备注' });
    const changed = lines.map((line, index) => ({ ...line, unitPrice: index === 0 ? '9.5' : (line.unitPrice ?? 0) }));
    await supplyChainApi.updateBomVersion(id, current.id, { ...current, lines: changed });
  });
  await button('保存').click();
  await see('保存成功');
  const after = await billNow();
  expect(after).toMatchObject({ bomName: '礼盒装', remark: '同事的备注' });
  const merged = currentBomVersion(after)!.lines;
  // The line count is unchanged, 9.5 comes from the colleague and 7 from the form. Saving the
  // whole form as it was read would have undone the 9.5.
  expect([merged.length, Number(merged[0].unitPrice), Number(merged.at(-1)!.requiredQty)]).toEqual([lines.length, 9.5, 7]);
});

test('clearing the code prefix of a group removes its rule, and codes can be typed again', async () => {
  await openModule('groups');
  const [{ id }] = (await supplyChainApi.listSupplyChainRecords('groups', { keyword: '绿茶' })).items;
  // The rule forbids codes typed by hand, so accepting MINE at the end shows that it is really
  // gone and not merely left without a prefix.
  await supplyChainApi.saveItemGroupCodeRule(id, { prefix: 'LC', sequenceLength: 4, separator: '-', allowManualCode: false });
  await row(/绿茶/).getByRole('button', { name: '编辑' }).click();
  await expect.element(field('编码前缀')).toHaveValue('LC');
  await field('编码前缀').fill('');
  await button('保存').click();
  await see('保存成功');
  expect((await supplyChainApi.getSupplyChainRecord('groups', id)).item).not.toHaveProperty('codeRule');
  const typed = await prepared(supplyChainApi).createSupplyChainRecord('items', { itemName: '新茶', itemGroupId: id, itemCode: 'MINE' });
  expect(typed.item).toMatchObject({ itemCode: 'MINE' });
});

test('a purchase is ordered, received for inspection and paid once', async () => {
  await openModule('procurement');
  await button('新建采购订单').click();
  await pick('供应商', '临安竹器厂', /新建/);
  await see('已新建供应商「临安竹器厂」');
  await pick('收货仓库', '杭州总仓');
  await pick('商品 1', '礼盒外盒');
  await field('数量').fill('8');
  await button('保存草稿').click();
  await button('提交订单').click();
  await button('收货').click();
  await page.getByRole('switch', { name: '需要质检' }).click();
  await button('确认收货').click();
  await button('登记付款').click();
  // Eight boxes at 12.50 come to 100.00, so this amount is one cent too much.
  await field('付款金额').fill('100.01');
  const pay = vi.spyOn(supplyChainApi, 'createPaymentRecord');
  await button('确认付款').click();
  await see('付款金额不能超过未付金额');
  // The form itself refuses the amount; no request is sent.
  expect(pay).not.toHaveBeenCalled();
  // The spy is removed before `loseAnswer` takes hold of the same method.
  pay.mockRestore();
  await field('付款金额').fill('30');
  loseAnswer(supplyChainApi, 'createPaymentRecord');
  await button('确认付款').click();
  await see(mayBeSaved);
  // The page already shows 100 − 30 = 70.00 unpaid although the answer was lost. After the second
  // confirmation it is still 70.00 and not 40.00, so the payment is recorded once.
  await see(/未付 ¥70.00/);
  await button('确认付款').click();
  await see('¥70.00');
  await button('关闭').click();
  await page.getByRole('tab', { name: '来料质检' }).click();
  await row('礼盒外盒').getByRole('button', { name: '检验' }).click();
  await pick('检验结论', '退回');
  await field('不合格数量').fill('2');
  await button('确认').click();
  // Of the 8 received, 2 are rejected and 6 pass, which makes the result partly qualified.
  await expect.element(row(/礼盒外盒.* 8 6 2 部分合格/)).toBeVisible();
});

test('quantities that are typed one after the other, each with Enter, arrive in their own lines of a receipt', async () => {
  // The order is prepared through the API before anything is rendered, so the sign-in has to come
  // first.
  await signInAs();
  const [supplier] = (await supplyChainApi.listSupplyChainRecords('suppliers')).items;
  const [warehouse] = (await supplyChainApi.listSupplyChainRecords('warehouses')).items;
  const [item] = (await supplyChainApi.listSupplyChainRecords('items')).items;
  // Twelve different numbers reveal a quantity that lands in the wrong line. Each stays below the
  // 20 ordered, so no line is received in excess.
  const quantities = Array.from({ length: 12 }, (_, index) => index + 1);
  const line = { itemId: item.id, orderedQty: 20, unitPrice: 2, taxRate: 0, requiredDate: '' };
  const head = { supplierId: supplier.id, receiptWarehouseId: warehouse.id, orderDate: '2025-03-05', expectedDate: '', remark: '' };
  const { item: order } = await prepared(supplyChainApi).createPurchaseOrder({ ...head, lines: quantities.map(() => line) });
  await supplyChainApi.submitPurchaseOrder(order.id);

  await openModule('procurement');
  await row(order.purchaseOrderNo).getByRole('button', { name: '查看' }).click();
  await button('收货').click();
  await field('收货数量').first().click();
  // Below a quantity are its price and its batch.
  await userEvent.keyboard(quantities.map(quantity => `${quantity}{Enter}{Enter}{Enter}`).join(''));
  await button('确认收货').click();
  await see('收货完成，入库流水已生成');
  const { lines } = (await supplyChainApi.getPurchaseOrder(order.id)).item;
  expect(lines.map(({ receivedQty }) => Number(receivedQty))).toEqual(quantities);
});

test.each([
  ['found', 'listSupplyChainRecords', '礼盒外盒', () => userEvent.keyboard('{Enter}')],
  ['created', 'createSupplyChainRecordByName', '手提袋', () => page.getByRole('option', { name: /新建/ }).click()],
] as const)('a price typed while its item is being %s stays', async (_how, operation, name, choose) => {
  await openModule('procurement');
  await button('新建采购订单').click();
  await pick('商品 1', '明前龙井 100g');
  // The answer is held until the price has been typed and left. Only then does the item arrive
  // with its own price, which must not replace 33.3.
  const answer = holdBack(supplyChainApi, operation);
  await select('商品 1').fill(name);
  await choose();
  await field('单价').fill('33.3');
  await userEvent.keyboard('{Tab}');
  answer.resolve();
  // The bracket after the name is not part of what was typed, so seeing it proves that the delayed
  // answer has been applied before the price is checked.
  await expect.element(select('商品 1')).toHaveValue(expect.stringContaining(`${name}（`));
  await expect.element(field('单价')).toHaveValue('33.3');
  // The typed price is kept only for the item it was typed for; later choices bring their own
  // prices, 45.8 and 12.5.
  await pick('商品 1', '明前龙井 100g');
  await expect.element(field('单价')).toHaveValue('45.8');
  await pick('商品 1', '礼盒外盒');
  await expect.element(field('单价')).toHaveValue('12.5');
});

test('lost responses duplicate neither a purchase draft nor its payment plan', async () => {
  await openModule('procurement');
  // Counted beforehand so that the two submissions of the draft can be shown to add exactly one
  // order.
  const before = (await supplyChainApi.listPurchaseOrders({})).total;
  await button('新建采购订单').click();
  await pick('供应商', '余杭纸品厂', /新建/);
  await see('已新建供应商「余杭纸品厂」');
  await pick('收货仓库', '杭州总仓');
  await pick('商品 1', '礼盒外盒');
  await field('数量').fill('8');
  loseAnswer(supplyChainApi, 'createPurchaseOrder');
  await button('保存草稿').click();
  await see(mayBeSaved);
  await button('保存草稿').click();
  await sendAnyway();
  await button('提交订单').click();
  expect((await supplyChainApi.listPurchaseOrders({})).total).toBe(before + 1);

  await page.getByRole('button', { name: '付款计划' }).click();
  await field('计划金额').fill('30');
  const addPlan = loseAnswer(supplyChainApi, 'addPurchasePaymentPlan');
  await button('保存').click();
  await see(mayBeSaved);
  await button('保存').click();
  await sendAnyway();
  await see(maybeOnlyOnce);
  // The first argument of the first call is the order's id, which the page does not reveal to the
  // test. That order must hold one plan after two submissions.
  expect((await supplyChainApi.getPurchaseOrder(String(addPlan.mock.calls[0][0]))).item.paymentPlans).toHaveLength(1);
});

test('a production order is issued its materials, returns some to their batch and is completed', async () => {
  await openModule('production');
  await button('新建生产工单').click();
  await pick('BOM 版本', '明前龙井罐装');
  await field('计划数量').fill('30');
  await pick('完工入库仓库', '杭州总仓');
  await button('保存草稿').click();
  await button('下达工单').click();
  await button('领料').click();
  // A locator is resolved anew at each use, so this one serves the issue dialog and later the
  // return dialog.
  const tea = page.getByRole('group', { name: '龙井毛茶' });
  await expect.element(field('数量', tea)).toHaveValue('3');
  await button('确认').click();
  await button('退料').click();
  // No batch is chosen at first, so the return is refused. It succeeds once the batch of the issue
  // has been picked.
  await field('数量', tea).fill('0.2');
  await button('确认').click();
  await see('退料必须选择原领料批次');
  await tea.getByRole('combobox').click();
  await page.getByRole('option').first().click();
  await button('确认').click();
  await expect.element(row(/龙井毛茶.* 3 3 0.2 0/)).toBeVisible();
  await button('完工入库').click();
  await button('确认完工').click();
  await expect.element(row(/ 30 43.00 合格/)).toBeVisible();
});

test('a sale is allocated, shipped in part once and returned', async () => {
  await openModule('sales');
  await button('新建销售订单').click();
  await pick('客户', '万家福');
  await button('取消').click();
  await button('新建销售订单').click();
  await pick('发货仓库', '杭州总仓');
  await pick('商品 1', '青瓷盖碗');
  await field('数量').fill('10');
  await field('单价').fill('45.5');
  await field('外部订单号（可选）').fill('WJF-0317');
  await button('保存草稿').click();
  await see('WJF-0317');
  await button('确认订单').click();
  await button('分配库存').click();
  await button('发货').click();
  await field('青瓷盖碗 发货数量').fill('4');
  // The shipment of 4 is stored although its answer is lost, so 10 − 4 = 6 remain to be shipped.
  // The confirmed repetition must not ship another 4.
  loseAnswer(supplyChainApi, 'createSalesShipment');
  await button('确认发货').click();
  await see(mayBeSaved);
  await see('可发 6');
  await button('确认发货').click();
  await sendAnyway();
  await button('办理退货').click();
  await field('青瓷盖碗 退货数量').fill('1');
  await button('确认退货入库').click();
  // The figures read 10 ordered, 10 allocated, 4 shipped and 1 returned, at 45.50 each.
  await expect.element(row(/青瓷盖碗.* 10 10 4 1 45.50$/)).toBeVisible();
});

test('a connected data source hides what it maintains, after a failed start has been repeated', async () => {
  vi.spyOn(supplyChainApi, 'getSupplyChainDataSource').mockResolvedValue({
    ...noDataSource,
    enabled: true,
    supportedResources: ['brands', 'movements', 'inventory'],
  });
  // The first start fails while reading the access, so the reload has to repeat the whole start.
  failOnce(supplyChainApi, 'getSupplyChainAccess');
  await openModule('movements');
  await see('数据源状态读取失败');
  await button('重新加载').click();
  // The stored view is the movements module, which the source maintains and which is therefore not
  // offered; the workspace opens its first visible module.
  await expect.element(page.getByRole('region', { name: '库存与效期' })).toBeVisible();
  for (const name of ['记出入库', '出入库明细', '仓库']) await expect.element(button(name)).not.toBeInTheDocument();
  // Brands stay readable even though the source maintains them; only creating one is withdrawn.
  await page.getByRole('navigation').getByText('品牌管理').click();
  await see('山野茶事');
  await expect.element(button('新建品牌')).not.toBeInTheDocument();
});

test('a member with few menus gets the simple inventory, and one who is not listed sees a notice', async () => {
  // The member signs in once merely to learn the id; the owner must be signed in to assign the
  // menus.
  const { user } = await signInAs('邓志强');
  await signInAs('owner');
  await supplyChainApi.saveSupplyChainMemberMenus(user.id, ['inventory-overview', 'movements']);
  // The stored view asks for sales, which is not among the two assigned menus. Two modules also
  // lie within the limit of four for the simple mode.
  const { unmount } = await openModule('sales', '邓志强');
  await page.getByRole('button', { name: /^已过期/ }).click();
  await expect.element(row(/九曲红梅/)).not.toBeInTheDocument();
  await see('36 件已过期');
  unmount();
  await renderSignedIn(app, { as: 'member' });
  await button('知道了').click();
  await see('你还没有供应链的使用权限');
});

test('a member who may only enter movements learns what the unit on a read document means for the stock', async () => {
  const { user } = await signInAs('邓志强');
  await signInAs('owner');
  // Without the item menu the member still has to be told that 箱 has no conversion to the stock
  // unit 只.
  await supplyChainApi.saveSupplyChainMemberMenus(user.id, ['movements']);
  await openModule('movements', '邓志强');
  await see('AI 识别出入库单据');
  paste(new File(['送货单\n品名,数量,单位\n青瓷盖碗,6,箱'], '送货单.csv', { type: 'text/csv' }));
  await see('送货单.csv');
  await button('开始识别').click();
  await see('库存按“只”计，没有“箱”的换算');
});

test('a read document finds its items also on a server that numbers them', async () => {
  await openModule('movements');
  await see('AI 识别出入库单据');
  const { items } = await supplyChainApi.listSupplyChainRecords('items', { keyword: '明前龙井' });
  const unitConversions = [{ fromUnit: '箱', toUnit: items[0].baseUnit, conversionRate: 24, isDefaultPurchase: true }];
  // The item carries the number 7 while the read document refers to the text '7', so a strict
  // comparison of the two would miss the item and its conversion of 24.
  const numbered = { ...items[0], id: 7 as unknown as string, unitConversions };
  vi.spyOn(supplyChainApi, 'listSupplyChainRecords').mockResolvedValue({ items: [numbered], total: 1 });
  const lines = [{ itemId: '7', itemName: '明前龙井 100g', unit: '箱', qty: 5, matched: true }];
  vi.spyOn(supplyChainApi, 'recognizeStockMovementDocuments').mockResolvedValue({ draft: { lines }, sourceText: '' });
  paste(new File(['送货单'], '送货单.csv', { type: 'text/csv' }));
  await see('送货单.csv');
  await button('开始识别').click();
  await see('1 箱 = 24 罐，库存按罐计');
});
