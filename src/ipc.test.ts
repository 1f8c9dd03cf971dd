import { EventEmitter } from 'node:events';
import type { IpcMain, WebContents } from 'electron';
import { expect, test, vi } from 'vitest';
import { qiwuBridge } from '../common/bridge/index';
import { createIpc } from './ipc';

const home = 'file:///app/ui/index.html';

function setUp() {
  const handlers = new Map<string, (event: object, ...sent: unknown[]) => unknown>();
  const listeners = new EventEmitter();
  const openLink = vi.fn();
  const ipcMain = {
    handle: (channel: string, handler: (event: object) => unknown) => void handlers.set(channel, handler),
    on: (channel: string, listener: (event: object) => void) => listeners.on(channel, listener),
  } as unknown as IpcMain;
  const ipc = createIpc({ ipcMain, log: () => {}, openLink });
  return {
    ipc,
    openLink,
    ask: async (from: object, channel: string, ...sent: unknown[]) => handlers.get(channel)?.(from, ...sent),
    tell: (from: object, channel: string, ...sent: unknown[]) => listeners.emit(channel, from, ...sent),
  };
}

function page(url = home, parent: object | null = null) {
  const contents = Object.assign(new EventEmitter(), { isDestroyed: () => false, send: vi.fn() });
  return { sender: contents as unknown as WebContents & typeof contents, senderFrame: { url, parent } };
}

test('only own pages at their own address are heard', async () => {
  const { ipc, ask, tell } = setUp();
  const heard = vi.fn();
  ipc.handle(qiwuBridge.resolveServerUrl, url => `answer to ${url}`);
  ipc.handle(qiwuBridge.code.getCanvasState, () => 'state');
  ipc.listen(qiwuBridge.trayResize, heard);
  const [main, tray, stranger, browsed] = [page(`${home}?a=1#/settings`), page(`${home}#tray`), page(), page('https://site/')];
  ipc.admit(main.sender, 'main', [home]);
  ipc.admit(tray.sender, 'tray', [home]);
  ipc.admit(browsed.sender, 'page');

  await expect(ask(main, 'resolveServerUrl', '/a')).resolves.toBe('answer to /a');
  const elsewhere = { ...main, senderFrame: { url: 'file:///app/ui/index.html.evil', parent: null } };
  const framed = { ...main, senderFrame: { url: home, parent: {} } };
  const gone = { ...main, senderFrame: null };
  for (const caller of [stranger, browsed, elsewhere, framed, gone])
    await expect(ask(caller, 'resolveServerUrl', '/a')).rejects.toThrow('此页面不能使用该功能');
  await expect(ask(main, 'code:canvas-get-state')).rejects.toThrow('该操作只能在 AI编程预览窗口中执行');

  tell(main, 'trayResize', 300);
  tell(tray, 'trayResize', 400);
  expect(heard.mock.calls).toEqual([[400]]);
});

test('an own page stays where it is; links go elsewhere', () => {
  const { ipc, openLink } = setUp();
  const { sender } = page();
  ipc.admit(sender, 'main', [home]);
  const refused = ['https://site/x', 'file:///tmp/dropped.html', `${home}#/chat`].map(url => {
    const event = { url, preventDefault: vi.fn() };
    sender.emit('will-navigate', event);
    return event.preventDefault.mock.calls.length > 0;
  });
  expect(refused).toEqual([true, true, false]);
  expect(openLink.mock.calls).toEqual([['https://site/x']]);
});

test('a push reaches every open window of its kind', () => {
  const { ipc } = setUp();
  const [main, canvas, closed] = [page(), page(), page()];
  ipc.admit(main.sender, 'main', [home]);
  ipc.admit(canvas.sender, 'canvas', [home]);
  ipc.admit(closed.sender, 'main', [home]);
  closed.sender.emit('destroyed');
  ipc.push('main', qiwuBridge.onTrayNavigate, 'library');
  expect([main, canvas, closed].map(each => each.sender.send.mock.calls)).toEqual([[['tray-navigate', 'library']], [], []]);
});

test('every method answers, also without a handler', async () => {
  const { ipc, ask } = setUp();
  const main = page();
  ipc.admit(main.sender, 'main', [home]);
  ipc.handle(qiwuBridge.browser.getBookmarks, () => ['mine']);
  ipc.handleRest(qiwuBridge, { browser: { getBookmarks: () => [], executionTasks: () => [] } }, '尚不可用');
  await expect(ask(main, 'browser:getBookmarks')).resolves.toEqual(['mine']);
  await expect(ask(main, 'browser:executionTasks')).resolves.toEqual([]);
  await expect(ask(main, 'code:run-task', {})).rejects.toThrow('尚不可用');
});
