/*
 * Drives the whole app to show that unsaved application edits survive each cancelled attempt to
 * leave. It starts with one application open, changes a template name, cancels every exit in turn,
 * then leaves once with confirmation. The steps share one page, so the edit made first must still
 * be there for the later ones.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { authApi, clearAuthToken, setAuthToken } from '../api';
import { AppRoot } from '../app/AppRoot';
import { jsonStorage } from '../kit';
import { page, render } from '../testing/render';

const address = location.href;
afterEach(() => {
  clearAuthToken();
  history.replaceState(null, '', address);
});

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const mainEntry = (name: string) => page.getByRole('navigation', { name: '主导航' }).getByRole('button', { name });

test('another section or team, a refresh, closing the tab and signing out all ask before they discard an application’s edits', async () => {
  setAuthToken('development-sign-in');
  jsonStorage.set('qiwu-active-section', 'apps');
  history.replaceState(null, '', `${location.pathname}?app=approval-management`);
  render(<AppRoot />);
  await page.getByRole('row', { name: '加班' }).getByRole('button', { name: '编辑' }).click();
  const name = page.getByRole('textbox', { name: '模板名称' });
  await name.fill('加班登记');

  // Cancelling has to leave the typed name in place, or the next exit would have nothing to ask
  // about.
  for (const way of [mainEntry('资料库'), button('刷新审批管理'), page.getByLabelText('关闭审批管理')]) {
    await page.getByRole('tab', { name: '审批管理' }).hover();
    await way.click();
    await button('取消').click();
    await expect.element(name).toHaveValue('加班登记');
  }
  // The spy still calls through; it only records whether a cancelled switch got as far as the
  // request.
  const switchEnterprise = vi.spyOn(authApi, 'switchEnterprise');
  await button(/打开个人菜单/).click();
  for (const entry of ['青岚茶文化工作室', '退出登录']) {
    await page.getByRole('menuitem', { name: entry }).click();
    await button('取消').click();
  }
  await expect.element(name).toHaveValue('加班登记');
  expect(switchEnterprise).not.toHaveBeenCalled();

  await mainEntry('资料库').click();
  await button('放弃修改').click();
  await expect.element(mainEntry('资料库')).toHaveAttribute('aria-current', 'page');
});
