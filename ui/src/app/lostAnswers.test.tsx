import { expect, test } from 'vitest';
import { bookkeepingApi, enterpriseApi, financeApi, scheduledTaskApi } from '../api';
import { assistantApi } from '../api/chat';
import { imageGenerationApi } from '../api/creation';
import { ApprovalManagementPage } from '../applications/approval/ApprovalManagementPage';
import { FinanceApp } from '../applications/finance/FinanceApp';
import { EmployeeTagPage } from '../applications/hr/archives/EmployeeTagPage';
import { AttendanceManagementPage } from '../applications/hr/attendance/AttendanceManagementPage';
import { ImageGenerationApp } from '../applications/image/ImageGenerationApp';
import { currentBeijingValue } from '../kit';
import ChatSection from '../sections/chat/wubao.section';
import TasksSection from '../sections/tasks/tasks.section';
import { type Booking, expectBookedOnce } from '../testing/lostBooking';
import { loseAnswer, mayBeSaved } from '../testing/network';
import { prepared } from '../testing/prepared';
import { button, field, page, pick, row, see, userEvent } from '../testing/render';
import { renderSignedIn, signInAs } from '../testing/signedIn';

async function openFinance(menu: string) {
  await page.getByRole('navigation').getByText(menu, { exact: true }).click();
}

const bookings: Booking[] = [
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
    listed: count => `当前可用 ${5 + count} 天`,
    honoured: true,
  },
  {
    name: 'a settlement',
    async prepare() {
      const { data } = await prepared(financeApi).createAccrual({
        direction: 'receivable',
        period: '2025-03',
        amount: 1000,
        accrualItem: '样品款',
      });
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
    name: 'an advance',
    shows: <FinanceApp />,
    client: financeApi,
    operation: 'createAdvance',
    async open() {
      await openFinance('预付款');
      await button('新增预付').click();
      await page.getByPlaceholder('请选择日期').click();
      await button(/^(\d+年)?3月$/).click();
      await button('确认').click();
      await page.getByPlaceholder('请输入金额').fill('88');
      await page.getByPlaceholder('请输入摘要').fill('茶样定金');
      await page.getByPlaceholder('请输入单号').fill('YF-88');
    },
    change: () => page.getByPlaceholder('请输入金额').fill('99'),
    submit: '确定',
    count: async () => (await financeApi.listAdvances({ search: 'YF-88' })).data.length,
    listed: () => '茶样定金',
  },
  {
    name: 'an entry in the books',
    shows: <FinanceApp />,
    client: bookkeepingApi,
    operation: 'createEntry',
    async open() {
      await openFinance('记一笔');
      await field('金额').fill('12.5');
      await page.getByRole('combobox', { name: '往来企业' }).fill('晨光文具');
      for (const name of ['公司主体', '银行账户', '会计科目']) await pick(name);
    },
    change: () => field('金额').fill('13.5'),
    submit: '确认入账',
    startOver: () => button('重置').click(),
    count: async () =>
      (await bookkeepingApi.listLedgerEntries('')).list.filter(({ amount }) => [12.5, 13.5].includes(Number(amount))).length,
    listed: () => mayBeSaved,
  },
  {
    name: 'a category of employees',
    shows: <EmployeeTagPage canManage navigation={null} />,
    client: enterpriseApi,
    operation: 'createHrEmployeeTag',
    async open() {
      await button('新增分类').click();
      await field('分类名称').fill('季节工');
    },
    change: () => field('备注说明').fill('采茶季'),
    submit: '保存',
    count: async () => (await enterpriseApi.listHrEmployeeTags({ keyword: '季节工' })).total,
    listed: () => '季节工',
  },
  {
    name: 'a picture',
    shows: <ImageGenerationApp />,
    client: imageGenerationApi,
    operation: 'createImageGenerationTask',
    async open() {
      await button(/商品主图/).click();
      await field('商品卖点').fill('谷雨茶');
    },
    change: () => field('商品卖点').fill('谷雨茶，手工炒制'),
    submit: /^开始生成/,
    async startOver() {
      await page.getByRole('tab', { name: '记录' }).click();
      await expect.element(button(/谷雨茶.*查看详情/).first()).toBeVisible();
      await page.getByRole('tab', { name: /创作/ }).click();
    },
    count: async () => (await enterpriseApi.listRecords({ keyword: '谷雨茶' })).records.length,
    listed: () => mayBeSaved,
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

test.each(bookings)('$name is stored once, whatever the user does after its response was lost', expectBookedOnce, 180_000);

test('a month whose settlement lost its response shows as settled', async () => {
  await signInAs('owner');
  for (const { id, requestStatus } of (await enterpriseApi.listHrAttendanceCorrections()).items)
    if (requestStatus === 'pending') await enterpriseApi.reviewHrAttendanceCorrection(id, { decision: 'approve' });
  await enterpriseApi.recalculateHrAttendanceMonth({ month: currentBeijingValue('month') });
  await renderSignedIn(<AttendanceManagementPage canManage activeTab="monthly" />);
  loseAnswer(enterpriseApi, 'settleHrAttendanceMonth');
  await button('结算').click();
  await button('确认结算').click();
  await see(mayBeSaved);
  await button('取消').click();
  await expect.element(button('解锁')).toBeVisible();
  await expect.element(button('结算')).not.toBeInTheDocument();
});

test('a scheduled task whose start lost its response is not started again by itself', async () => {
  await signInAs('owner');
  const { task } = await prepared(scheduledTaskApi).create({
    title: '夜间盘点',
    prompt: '盘点',
    scheduleType: 'daily',
    timeOfDay: '23:00',
  });
  await renderSignedIn(<TasksSection />);
  await page.getByRole('tab', { name: '定时任务' }).click();
  const runNow = async () => {
    await button('夜间盘点的更多操作').click();
    await page.getByRole('menuitem', { name: '立即执行' }).click();
  };
  loseAnswer(scheduledTaskApi, 'runNow');
  await runNow();
  await see(mayBeSaved);
  await expect.element(row(/夜间盘点/)).not.toHaveTextContent('未执行');
  await runNow();
  await see(/仍要提交吗？/);
  await button('取消').last().click();
  expect((await scheduledTaskApi.get(task.id, 1, 10)).runs).toHaveLength(1);
});

test('a queued message and a group are made once although their responses were lost', async () => {
  await renderSignedIn(<ChatSection section="wubao" shown />, { as: 'member', initialSend: { text: '帮我为新品制定一个计划', nonce: 1 } });
  await expect.element(button('批准计划')).toBeVisible();
  const composer = page.getByRole('textbox', { name: /发消息|问梧宝/ });
  const queue = loseAnswer(assistantApi, 'createPendingMessage');
  await userEvent.type(composer, '先做茶点{Enter}');
  await expect.element(button('编辑待发送消息')).toBeVisible();
  await expect.element(composer).toHaveValue('');
  const sessionId = String(queue.mock.calls[0][0]);
  expect((await assistantApi.listPendingMessages(sessionId)).messages).toMatchObject([{ content: '先做茶点' }]);

  loseAnswer(assistantApi, 'createGroupSession');
  await button('会话操作').click();
  await page.getByRole('menuitem', { name: '拉人讨论' }).click();
  await button('周远').click();
  await button('确定（1）').click();
  await expect.element(page.getByRole('heading', { name: /（2）$/ })).toBeVisible();
  await button('会话操作').click();
  await expect.element(page.getByRole('menuitem', { name: '邀请成员' })).toBeVisible();
  expect((await assistantApi.listSessions()).sessions.filter(({ isGroup }) => isGroup).map(({ id }) => id)).toEqual([sessionId]);
});
