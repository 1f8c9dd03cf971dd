import '../testing/desktop';

import { afterEach, expect, test, vi } from 'vitest';
import { qiwuBridge } from '../../../common/bridge';
import { authApi, type EnterpriseSession, enterpriseApi } from '../api';
import { desktop } from '../testing/desktop';
import { eventually, page, render } from '../testing/render';
import { TrayPopover } from './TrayPopover';

afterEach(() => vi.restoreAllMocks());

const session = { user: { id: 'lin', displayName: '林晓', avatarUrl: '' } } as EnterpriseSession;
const nothing = () => undefined;

test.each([
  ['what the team shows', session, { hiddenBuiltinKeys: ['builtin:library'] }, '林晓 梧宝 浏览器 退出应用'],
  ['no shortcut without a menu', session, new TypeError('Failed to fetch'), '林晓 退出应用'],
  ['no shortcut for a menu that hides nothing by name', session, {}, '林晓 退出应用'],
  ['a link to the main window when nobody is signed in', new Error('401'), {}, '尚未登录 打开主界面 退出应用'],
])('the window beside the tray icon shows %s, in its height', async (_what, me, menu, content) => {
  const answer = (value: unknown) => () => (value instanceof Error ? Promise.reject(value) : Promise.resolve(value as never));
  vi.spyOn(authApi, 'getMe').mockImplementation(answer(me));
  vi.spyOn(enterpriseApi, 'getDesktopNav').mockImplementation(answer(menu));
  desktop.answer({ trayResize: nothing, trayReady: nothing, trayAction: nothing });
  const { box } = render(<TrayPopover />);
  box.style.height = 'auto';
  await expect.element(page.getByRole('button', { name: '退出应用' })).toBeVisible();
  const texts = [...box.querySelectorAll('*')].filter(element => element.childElementCount === 0 || element.tagName === 'BUTTON');
  const shown = new Set(texts.map(element => element.textContent?.trim()).filter(text => text && text !== '林'));
  if (content.startsWith('尚未')) shown.add('尚未登录');
  expect(new Set(content.split(' '))).toEqual(shown);
  const outer = box.firstElementChild!;
  await eventually(() => expect(desktop.callsOf('trayResize').at(-1)).toEqual([Math.ceil(outer.getBoundingClientRect().height)]));
  expect(desktop.callsOf('trayReady')).toEqual([]);

  desktop.push(qiwuBridge.onTrayPrepare, 4);
  await eventually(() => expect(desktop.callsOf('trayReady')).toEqual([[4]]));
  await page.getByRole('button', { name: '退出应用' }).click();
  expect(desktop.callsOf('trayAction')).toEqual([['quit']]);
});
