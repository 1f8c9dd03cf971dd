// What happens when the response to a booking is lost: the user presses again, changes something first, or closes the dialog and starts over.
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import type { Locator } from 'vitest/browser';
import type { MasterResource } from '../../../common/api/supplyChain';
import { enterpriseApi, financeApi, scheduledTaskApi } from '../api';
import { supplyChainApi } from '../api/supplyChain';
import { ApprovalManagementPage } from '../applications/approval/ApprovalManagementPage';
import { FinanceApp } from '../applications/finance/FinanceApp';
import { SupplyChainApp } from '../applications/supplyChain/SupplyChainApp';
import { storedTexts } from '../applications/supplyChain/storedTexts';
import { currentBeijingValue } from '../kit';
import TasksSection from '../sections/tasks/tasks.section';
import { loseAnswer, mayBeSaved } from '../testing/network';
import { page } from '../testing/render';
import { renderSignedIn, signInAs } from '../testing/signedIn';

type Ids = Record<string, string>;

interface Booking {
  name: string;
  /** Makes the record that is booked on; `open` and `count` are given its ids. */
  prepare?(): Promise<Ids>;
  shows: ReactNode;
  client: object;
  operation: string;
  /** Goes from the page to a filled dialog. */
  open(ids: Ids): Promise<unknown>;
  change(): Promise<unknown>;
  submit: string;
  /** How many of its kind the server has stored. */
  count(ids: Ids): Promise<number>;
  /** What the page shows after each of up to three bookings, while the dialog is still open. */
  listed(count: number): string | RegExp;
  honoured?: boolean;
}

const today = currentBeijingValue('date');
const button = (name: string | RegExp, within: Pick<Locator, 'getByRole'> = page) => within.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
const row = (name: string | RegExp) => page.getByRole('row', { name });
const see = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible();
const idOf = async (resource: MasterResource, keyword: string) =>
  String((await supplyChainApi.listSupplyChainRecords(resource, { keyword })).items[0].id);

async function pick(name: string, option: string) {
  await page.getByRole('combobox', { name }).click();
  await page.getByRole('option', { name: option }).first().click();
}

async function openFinance(menu: string) {
  await page.getByRole('navigation').getByText(menu, { exact: true }).click();
}

async function purchase(): Promise<Ids> {
  storedTexts.set('onboarding:v1:seen', '1');
  storedTexts.set('view', 'procurement');
  const [itemId, supplierId, receiptWarehouseId] = [
    await idOf('items', '礼盒外盒'),
    await idOf('suppliers', ''),
    await idOf('warehouses', '杭州总仓'),
  ];
  const lines = [{ itemId, orderedQty: 100, unitPrice: 1 }];
  const { item } = await supplyChainApi.createPurchaseOrder({ supplierId, receiptWarehouseId, orderDate: today, lines });
  await supplyChainApi.submitPurchaseOrder(item.id);
  return { id: item.id, no: item.purchaseOrderNo };
}
const openPurchase = async ({ no }: Ids, action: string) => {
  if (!page.getByRole('dialog').elements().length) await row(no).click();
  await button(action).click();
};

const bookings: Booking[] = [
  {
    name: 'a payment for a purchase',
    prepare: purchase,
    shows: <SupplyChainApp appName="供应链" />,
    client: supplyChainApi,
    operation: 'createPaymentRecord',
    async open(ids) {
      await openPurchase(ids, '登记付款');
      await field('付款金额').fill('10');
    },
    change: () => field('付款金额').fill('20'),
    submit: '确认付款',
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
      await openPurchase(ids, '收货');
      await field('收货数量').fill('5');
    },
    change: () => field('备注').fill('少两件外箱'),
    submit: '确认收货',
    count: async ({ id }) => Number((await supplyChainApi.getPurchaseOrder(id)).item.lines[0].receivedQty) / 5,
    listed: count => new RegExp(`待收 ${100 - 5 * count}`),
    honoured: true,
  },
  {
    name: 'an adjustment of leave',
    shows: <ApprovalManagementPage canManage activeSection="leave" leaveTab="balances" />,
    client: enterpriseApi,
    operation: 'adjustHrLeaveBalance',
    async open() {
      await button('人工调整', row('病假').first()).click();
      await page.getByRole('textbox', { name: '调整额度' }).fill('1');
      await field('调整原因').fill('补记');
    },
    change: () => field('调整原因').fill('补记病假'),
    submit: '确认调整',
    async count() {
      const [balance] = (await enterpriseApi.listHrLeaveBalances({})).items.filter(({ leaveTypeName }) => leaveTypeName === '病假');
      const { items } = await enterpriseApi.listHrLeaveBalanceLedger(balance.archiveId, balance.leaveTypeId, 1, 100);
      return items.filter(({ reason }) => reason?.startsWith('补记')).length;
    },
    listed: () => /当前可用/,
    honoured: true,
  },
  {
    name: 'a settlement',
    async prepare() {
      const { data } = await financeApi.createAccrual({ direction: 'receivable', period: '2025-03', amount: 1000, accrualItem: '样品款' });
      return { id: String(data.id) };
    },
    shows: <FinanceApp />,
    client: financeApi,
    operation: 'createSettlement',
    async open() {
      await openFinance('应收账款');
      await button('核销', row('样品款')).click();
      await pick('收款账户', '招行基本户');
      await page.getByPlaceholder('请输入核销金额').fill('300');
    },
    change: () => page.getByPlaceholder('请输入核销金额').fill('300.1'),
    submit: '确定',
    count: async () =>
      (await financeApi.listAccruals({ search: '样品款' })).data.reduce((sum, row) => sum + Number(row.settledAmount), 0) / 300,
    listed: () => '剩余可核销：¥700.00',
  },
  {
    name: 'a scheduled task',
    shows: <TasksSection />,
    client: scheduledTaskApi,
    operation: 'create',
    async open() {
      await page.getByRole('tab', { name: '定时任务' }).click();
      await button('新建任务').click();
      await field('任务标题').fill('早间问候');
      await field('执行提示词').fill('你好');
    },
    change: () => field('执行提示词').fill('早上好'),
    submit: '保存',
    count: async () => (await scheduledTaskApi.list(1, 100)).tasks.length,
    listed: () => '早间问候',
  },
];

test.each(bookings)(
  '$name is stored once, whatever the user does after its response was lost',
  async booking => {
    const { client, operation, open, change, submit, count, listed } = booking;
    await signInAs('owner');
    const ids = (await booking.prepare?.()) ?? {};
    const before = await count(ids);
    await renderSignedIn(booking.shows);

    const lose = async (stored: number) => {
      loseAnswer(client as Record<string, unknown>, operation);
      await button(submit).click();
      await see(mayBeSaved);
      await see(listed(stored));
      expect(await count(ids)).toBe(before + stored);
    };
    const close = async () => {
      await button('取消').click();
      const discard = button('放弃修改');
      await expect.poll(() => discard.elements().length > 0 || button(submit).elements().length === 0).toBe(true);
      if (discard.elements().length > 0) await discard.click();
      await expect.element(button(submit)).not.toBeInTheDocument();
    };
    const dismissQuestion = async () => {
      await see(/仍要提交吗？/);
      await button('取消').last().click();
      await expect.element(button('仍要提交')).not.toBeInTheDocument();
    };

    await open(ids);
    await lose(1);
    if (booking.honoured) {
      await button(submit).click();
      await expect.element(button(submit)).not.toBeInTheDocument();
      expect(await count(ids)).toBe(before + 1);

      await open(ids);
      await lose(2);
      await change();
      await button(submit).click();
      await see(/修改后的内容没有再次提交/);
      expect(await count(ids)).toBe(before + 2);
      await close();

      await open(ids);
      await lose(3);
      await close();
      await open(ids);
      await button(submit).click();
      await expect.element(button(submit)).not.toBeInTheDocument();
      expect(await count(ids)).toBe(before + 3);
    } else {
      await button(submit).click();
      await dismissQuestion();
      await change();
      await button(submit).click();
      await dismissQuestion();
      await close();
      await open(ids);
      await button(submit).click();
      await dismissQuestion();
      expect(await count(ids)).toBe(before + 1);
    }
  },
  180_000,
);
