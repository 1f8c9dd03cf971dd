/*
 * Renders the whole application against the development server and checks what the user sees in
 * the menu and which pages stay mounted. Single API operations are replaced to change a role,
 * alter a team's menu or make a request fail once. Since the application remembers places in
 * storage, several tests write there before rendering and read the entry back afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authApi, clearAuthToken, enterpriseApi, scheduledTaskApi, setAuthToken } from '../api';
import { jsonStorage } from '../kit';
import { failOnce } from '../testing/network';
import { eventually, page, render } from '../testing/render';
import { AppRoot } from './AppRoot';

// The development server accepts this sign-in as the owner of its company.
const address = location.href;
beforeEach(() => setAuthToken('development-sign-in'));
// Undoes what would leak into the next test: replaced operations, the sign-in and the address.
afterEach(() => {
  vi.restoreAllMocks();
  clearAuthToken();
  history.replaceState(null, '', address);
});

/**
 * Gives the text of the menu entry marked as current, or undefined while there is none.
 */
const currentEntry = () => page.getByRole('navigation', { name: '主导航' }).element().querySelector('[aria-current=page]')?.textContent;
/**
 * Lists the mounted workspaces, with a suffix for those out of view, such as 'browser hidden'.
 */
const kept = () =>
  [...document.querySelectorAll<HTMLElement>('[data-kept-alive-workspace]')].map(
    ({ dataset, ariaHidden }) => `${dataset.keptAliveWorkspace}${ariaHidden ? ' hidden' : ''}`,
  );

test('a section that the member may not open falls back to the assistant, and stays remembered', async () => {
  const me = await authApi.getMe();
  // The rest of the answer stays real; only the role is lowered, which closes the members section.
  vi.spyOn(authApi, 'getMe').mockResolvedValue({ ...me, member: { role: 'member' } });
  jsonStorage.set('qiwu-active-section', 'members');
  render(<AppRoot />);
  await eventually(() => expect(currentEntry()).toBe('梧宝'));
  // The fallback concerns only what is shown. The stored choice has to survive, so that the
  // section can return with the right to it.
  expect([jsonStorage.get('qiwu-active-section', ''), document.querySelector('[data-developer-center-nav]')]).toEqual(['members', null]);
});

test('a role that somebody else has changed shows in the menu once the user comes back to the window', async () => {
  const me = await authApi.getMe();
  const getMe = vi.spyOn(authApi, 'getMe').mockResolvedValue({ ...me, member: { role: 'member' } });
  render(<AppRoot />);
  const members = page.getByRole('navigation', { name: '主导航' }).getByRole('button', { name: '团队成员' });
  await eventually(() => expect(currentEntry()).toBe('梧宝'));
  await expect.element(members).not.toBeInTheDocument();
  // From here on the server reports the original role again, but the page learns of it only by
  // asking, which the focus event triggers.
  getMe.mockResolvedValue(me);
  window.dispatchEvent(new Event('focus'));
  await expect.element(members).toBeVisible();
});

test('the destination requested before a team switch opens once, and only in its team', async () => {
  const { enterpriseId } = await authApi.getMe();
  // The target first names a different team, so it must neither open nor be removed.
  const target = { section: 'tasks', enterpriseId: 'another' };
  jsonStorage.set('qiwu-pending-notification-target', target);
  const { unmount } = render(<AppRoot />);
  await eventually(() => expect(currentEntry()).toBe('梧宝'));
  expect(jsonStorage.get('qiwu-pending-notification-target', undefined)).toEqual(target);
  // The saved target is read when the signed-in page mounts, so a second mount is needed to test
  // it again.
  unmount();
  jsonStorage.set('qiwu-pending-notification-target', { ...target, enterpriseId });
  render(<AppRoot />);
  await eventually(() => expect(currentEntry()).toBe('定时任务'));
  // Once opened, the target is gone, so a later start does not open it again.
  expect(jsonStorage.get('qiwu-pending-notification-target', undefined)).toBeUndefined();
});

test('pages of some sections stay mounted, a team’s menu entry opens outside the page, and a removed entry is closed', async () => {
  const shop = { id: 'shop', name: '商城', iconKey: 'storefront', iconUrl: '', url: 'https://shop.example', enabled: true };
  const menu = await enterpriseApi.getDesktopNav();
  // Both settings and tasks are marked as hidden, but only tasks may disappear.
  const getDesktopNav = vi
    .spyOn(enterpriseApi, 'getDesktopNav')
    .mockResolvedValue({ ...menu, items: [shop as never], hiddenBuiltinKeys: ['builtin:settings', 'builtin:tasks'] });
  render(<AppRoot />);
  const open = (name: string) => page.getByRole('navigation', { name: '主导航' }).getByRole('button', { name }).click();
  await open('AI浏览器');
  await expect.element(page.getByText('AI浏览器需要桌面端')).toBeVisible();
  const entries = page.getByRole('navigation', { name: '主导航' });
  await expect.element(entries.getByRole('button', { name: '设置' })).toBeVisible(); // nobody could bring it back
  await expect.element(entries.getByRole('button', { name: '定时任务' })).not.toBeInTheDocument();
  await open('商城');
  await expect.element(page.getByRole('button', { name: '用浏览器打开' })).toBeVisible();
  // The team's own page is on display but is not among the kept workspaces; the two visited before
  // it stay mounted out of view.
  expect(kept()).toEqual(['wubao hidden', 'browser hidden']);
  // The entry vanishes while its page is open, so the assistant has to take its place without the
  // browser workspace being lost.
  getDesktopNav.mockResolvedValue({ ...menu, items: [] });
  window.dispatchEvent(new Event('qiwu:desktop-nav-updated'));
  await eventually(() => expect(currentEntry()).toBe('梧宝'));
  expect(kept()).toEqual(['wubao', 'browser hidden']);
});

test('the ambassador centre is in the menu although the server was unreachable at the start', async () => {
  // The first answer fails, so the entry can appear only if the application asks again by itself.
  const getAmbassadorMe = failOnce(enterpriseApi, 'getAmbassadorMe');
  render(<AppRoot />);
  await eventually(() => expect(getAmbassadorMe).toHaveBeenCalled());
  // Whoever comes back to the window asks the server again, unless another answer has already shown that it is back.
  await expect.poll(() => window.dispatchEvent(new Event('focus')) && getAmbassadorMe.mock.calls.length).toBeGreaterThan(1);
  // The entry sits in the personal menu, which has to be opened first.
  await page.getByRole('button', { name: /打开个人菜单/ }).click();
  await expect.element(page.getByRole('menuitem', { name: '代理中心' })).toBeVisible();
});

test('a list is loaded again although the server was unreachable only for a moment', async () => {
  const load = failOnce(scheduledTaskApi, 'listAllRuns');
  render(<AppRoot />);
  await page.getByRole('navigation', { name: '主导航' }).getByRole('button', { name: '定时任务' }).click();
  // More than one call without any click shows that the list was retried automatically; the button
  // for doing so by hand must not remain.
  await eventually(() => expect(load.mock.calls.length).toBeGreaterThan(1));
  await expect.element(page.getByRole('button', { name: '重新加载' })).not.toBeInTheDocument();
});
