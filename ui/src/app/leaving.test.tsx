import { afterEach, expect, test, vi } from 'vitest';
import { authApi, clearAuthToken, scheduledTaskApi, setAuthToken } from '../api';
import { jsonStorage } from '../kit';
import { button, page, render } from '../testing/render';
import { AppRoot } from './AppRoot';

const address = location.href;
afterEach(() => {
  clearAuthToken();
  history.replaceState(null, '', address);
});

const mainEntry = (name: string) => page.getByRole('navigation', { name: '主导航' }).getByRole('button', { name });
const question = page.getByRole('dialog', { name: '放弃未保存的修改？' });
/** As the browser does before it closes or reloads the tab. */
const mayUnload = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));

async function openApplication(appKey: string) {
  await page.viewport(1280, 800);
  setAuthToken('development-sign-in');
  jsonStorage.set('qiwu-active-section', 'apps');
  history.replaceState(null, '', `${location.pathname}?app=${appKey}`);
  render(<AppRoot />);
}

const name = page.getByRole('textbox', { name: '模板名称' });
async function editTemplate() {
  await openApplication('approval-management');
  await page.getByRole('row', { name: '加班' }).getByRole('button', { name: '编辑' }).click();
  await expect.element(name).toHaveValue('加班');
  expect(mayUnload()).toBe(true);
  await name.fill('加班登记');
  expect(mayUnload()).toBe(false);
}

test('every way out of an editor inside its application asks before it discards changes', async () => {
  await editTemplate();
  for (const way of [button('返回模板列表'), button(/^审批记录/), button('刷新审批管理'), page.getByLabelText('关闭审批管理')]) {
    await page.getByRole('tab', { name: '审批管理' }).hover();
    await way.click();
    await question.getByRole('button', { name: '取消' }).click();
    await expect.element(name).toHaveValue('加班登记');
  }
  await button('返回模板列表').click();
  await question.getByRole('button', { name: '放弃修改' }).click();
  await expect.element(page.getByRole('row', { name: '加班' })).toBeVisible();
  expect(mayUnload()).toBe(true);
});

test('another team and signing out ask too; another section keeps the changes', async () => {
  await editTemplate();
  const switchEnterprise = vi.spyOn(authApi, 'switchEnterprise');
  await button(/打开个人菜单/).click();
  for (const entry of ['青岚茶文化工作室', '退出登录']) {
    await page.getByRole('menuitem', { name: entry }).click();
    await question.getByRole('button', { name: '取消' }).click();
  }
  expect(switchEnterprise).not.toHaveBeenCalled();

  await mainEntry('资料库').click();
  await expect.element(mainEntry('资料库')).toHaveAttribute('aria-current', 'page');
  await expect.element(name).not.toBeInTheDocument();
  await mainEntry('AI应用').click();
  await page.getByRole('tab', { name: '审批管理' }).click();
  await expect.element(name).toHaveValue('加班登记');
});

test('a section that fails takes nothing away that was typed in another one', async () => {
  await editTemplate();
  vi.spyOn(scheduledTaskApi, 'listAllRuns').mockResolvedValue({ runs: [null], total: 1 } as never);
  await mainEntry('定时任务').click();
  await expect.element(page.getByText('这个页面出错了')).toBeVisible();
  await mainEntry('AI应用').click();
  await page.getByRole('tab', { name: '审批管理' }).click();
  await expect.element(name).toHaveValue('加班登记');
});
