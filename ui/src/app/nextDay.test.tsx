/*
 * Checks that a form left open past midnight takes on the new day. Each entry of the forms table
 * says how to reach a form, fill it in and send it, and the single test body at the end runs all
 * of them. The body spies on the API method, fills the form on the current day, moves the clock on
 * by a day, signals that the window has the focus again, and then compares the date fields and the
 * sent arguments with both days. The order matters: storage and sign-in come before rendering, and
 * today is read before the clock moves.
 */
import type { ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { bookkeepingApi, enterpriseApi, financeApi } from '../api';
import { supplyChainApi } from '../api/supplyChain';
import { FinanceApp } from '../applications/finance/FinanceApp';
import { AttendanceManagementPage } from '../applications/hr/attendance/AttendanceManagementPage';
import { SupplyChainApp } from '../applications/supplyChain/SupplyChainApp';
import { currentBeijingValue } from '../kit';
import { prepared } from '../testing/prepared';
import { button, field, page, pick, row } from '../testing/render';
import { renderSignedIn, signInAs } from '../testing/signedIn';

// Without this, the next case would start from a clock that is already a day ahead.
afterEach(() => void vi.useRealTimers());

/**
 * Adding 24 hours lands on the next calendar day, since Beijing time has no daylight saving.
 */
const dayMs = 86_400_000;
const combobox = (name: string) => page.getByRole('combobox', { name });

const openModule = (name: string) => page.getByRole('navigation').getByText(name, { exact: true }).click();
/**
 * Shared by several entries. The module it opens with comes from localStorage, which the test body
 * writes before rendering, not from a prop.
 */
const supplyChain = <SupplyChainApp appName="供应链" />;

interface Form {
  name: string;
  prepare?(): Promise<unknown>;
  shows: ReactNode;
  /** The module of the supply chain that is shown first. */
  startsAt?: string;
  /**
   * The object on which the method named by operation is spied, so it has to be the one that the
   * rendered app calls.
   */
  client: object;
  operation: string;
  open(): Promise<unknown>;
  /** How the user gets back to the form on the next day, if it isn't simply still there. */
  comeBack?(): Promise<unknown>;
  /**
   * Labels without their suffix: "日期" is looked up as "日期，北京时间". Each of them must show the new
   * day.
   */
  dates: string[];
  submit: string;
}

const forms: Form[] = [
  {
    name: 'an entry in the books',
    shows: <FinanceApp />,
    client: bookkeepingApi,
    operation: 'createEntry',
    async open() {
      await openModule('记一笔');
      await field('金额').fill('12.5');
      await combobox('往来企业').fill('晨光文具');
      for (const name of ['公司主体', '银行账户', '会计科目']) await pick(name);
    },
    comeBack: () => button(/^补充信息/).click(),
    dates: ['日期'],
    submit: '确认入账',
  },
  {
    name: 'a settlement',
    // Creates the receivable whose row open() looks for by "样品款", so it has to run before the page
    // is rendered.
    prepare: () => prepared(financeApi).createAccrual({ direction: 'receivable', period: '2025-03', amount: 1000, accrualItem: '样品款' }),
    shows: <FinanceApp />,
    client: financeApi,
    operation: 'createSettlement',
    async open() {
      await openModule('应收账款');
      await button('核销', row('样品款')).click();
      await pick('收款账户');
    },
    dates: ['核销日期'],
    submit: '确定',
  },
  {
    name: 'a stock movement with a product that expires',
    shows: supplyChain,
    client: supplyChainApi,
    operation: 'createStockMovementDocument',
    async open() {
      await openModule('记出入库');
      await combobox('商品').fill('竹茶夹');
      await field('数量').fill('6');
      await field('保质期').fill('1');
    },
    dates: ['入库日期', '生产日期'],
    submit: '确认并提交',
  },
  {
    name: 'a sales order that is kept while the user is elsewhere',
    shows: supplyChain,
    client: supplyChainApi,
    operation: 'createSalesOrder',
    // Ends by cancelling the form and moving to another module, so the form isn't on the screen
    // when the day changes. comeBack() reopens it without picking anything again, so sending
    // relies on the kept customer, warehouse and product.
    async open() {
      await openModule('销售发货');
      await button('新建销售订单').click();
      await pick('客户');
      await pick('发货仓库');
      await pick('商品 1');
      await button('取消').click();
      await openModule('记出入库');
    },
    async comeBack() {
      await openModule('销售发货');
      await button('新建销售订单').click();
    },
    dates: ['下单日期', '要求发货日期'],
    submit: '保存草稿',
  },
  {
    name: 'a purchase order',
    shows: supplyChain,
    client: supplyChainApi,
    operation: 'createPurchaseOrder',
    startsAt: 'procurement',
    async open() {
      await button('新建采购订单').click();
      await pick('供应商');
      await pick('收货仓库');
      await pick('商品 1');
    },
    dates: ['下单日期'],
    submit: '保存草稿',
  },
  {
    name: 'a production order',
    shows: supplyChain,
    client: supplyChainApi,
    operation: 'createProductionOrder',
    startsAt: 'production',
    async open() {
      await button('新建生产工单').click();
      await pick('BOM 版本');
      await pick('完工入库仓库');
    },
    dates: ['计划开工日期'],
    submit: '保存草稿',
  },
  {
    name: 'a clock-in rule',
    shows: <AttendanceManagementPage canManage activeTab="rules" />,
    client: enterpriseApi,
    operation: 'createHrAttendanceRule',
    async open() {
      await button('新建规则').click();
      await field('规则名称').fill('夜班');
      await button('选择员工').click();
      // Lookups go through the dialog, so the same name or a similar button elsewhere on the page
      // isn't hit.
      const picker = page.getByRole('dialog', { name: '选择适用员工' });
      await picker.getByText('林晓').first().click();
      await picker.getByRole('button', { name: /^确/ }).click();
      await button('添加地点').click();
      await field('地点名称').fill('总部');
    },
    dates: ['生效日期'],
    submit: '保存规则',
  },
];

test.each(forms)(
  '$name that stays open overnight is dated on the day on which it is sent',
  async form => {
    // The spy still calls the real method. The cast is needed because operation is a plain string,
    // not a key of the client's type.
    const send = vi.spyOn(form.client as Record<string, () => Promise<unknown>>, form.operation);
    localStorage.setItem('qiwu:supply-chain:onboarding:v1:seen', '1');
    // Entries without startsAt write an empty string, which replaces the module left by an earlier
    // case.
    localStorage.setItem('qiwu:supply-chain:view', form.startsAt ?? '');
    await signInAs('owner');
    await form.prepare?.();
    await renderSignedIn(form.shows);
    await form.open();
    const today = currentBeijingValue('date');
    // Only Date is faked, so real timers go on serving rendering and polling. A run at 14:00 on 10
    // June continues at 14:00 on 11 June.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + dayMs });
    const tomorrow = currentBeijingValue('date');
    // Moving the fake clock triggers nothing in the page by itself; this event stands for the user
    // returning to the window.
    window.dispatchEvent(new Event('focus'));
    await form.comeBack?.();
    for (const date of form.dates) await expect.element(combobox(`${date}，北京时间`).first()).toHaveValue(tomorrow);
    await button(form.submit).click();
    await expect.poll(() => send.mock.calls.length).toBe(1);
    const sent = JSON.stringify(send.mock.calls);
    // Both checks are needed: with two date fields, finding tomorrow would pass even if one of
    // them still held the old day, which the second check rules out.
    expect(sent).toContain(tomorrow);
    expect(sent).not.toContain(today);
  },
  180_000,
);
