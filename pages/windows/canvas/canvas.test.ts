/*
 * Drives the built canvas page in a browser with a fake bridge in place of the main process.
 * `openCanvas` installs the bridge, loads the page and returns two handles: `push` delivers an
 * event to the listener that the page registered, and `calls` reads back what the page asked for.
 * The fake never changes its state by itself, so a test that needs another state has to push it.
 * The page must have been built beforehand, because it is loaded from the build folder.
 */
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright';
import { expect } from 'vitest';
import type { CanvasLogEntry, CanvasPublicState } from '../../../common/canvas';
import { test } from '../../../tests/support/page';

const address = pathToFileURL('build/windows/canvas/index.html').href;
const tab = { id: 'tab-1', title: '订单', path: '/orders', serviceId: 'web', serviceLabel: '用户端', url: 'http://127.0.0.1:5301/orders' };
/**
 * The time is 04:00 UTC, which the page is expected to show as 12:00:00, eight hours ahead.
 */
const entry = (id: string, level: CanvasLogEntry['level'], message: string): CanvasLogEntry => ({
  ...{ id, level, message, timestamp: Date.UTC(2026, 0, 1, 4), source: 'api', detail: '', url: '', method: 'GET', tabTitle: '' },
});
/**
 * One shell is running and one has ended, and the log has one error and one other entry, so that
 * each test can tell the two cases apart.
 */
const state: CanvasPublicState = {
  services: [],
  tabs: [{ ...tab, favicon: '', viewport: 'mobile', loading: false, canGoBack: true, canGoForward: false }],
  activeTabId: 'tab-1',
  terminals: [
    { id: 't1', name: '终端 1', running: true, output: '花店$ ' },
    { id: 't2', name: '终端 2', running: false, output: '面包房$ ' },
  ],
  activeTerminalId: 't1',
  logs: [entry('1', 'error', '请求失败'), entry('2', 'info', '已连接')],
  terminalHeight: 250,
  terminalCollapsed: false,
  focusMode: false,
  previewRunning: true,
};

/** Opens the page with a bridge that returns the state; `push` sends events as the main process. */
async function openCanvas(page: Page, refused: Record<string, string> = {}) {
  // Installed before any script of the page runs, since the page may use the bridge as soon as it
  // loads.
  await page.addInitScript(
    ({ state, refused }) => {
      const calls: unknown[][] = [];
      const listeners: Record<string, (payload: unknown) => void> = {};
      // The proxy answers to any method name. A name that begins with `on` stores its listener,
      // one for each name; any other name is recorded with its arguments and answered with the
      // state.
      const code = new Proxy({} as Record<string, unknown>, {
        get: (_target, name: string) =>
          name.startsWith('on')
            ? (listener: never) => void (listeners[name] = listener)
            : async (...values: unknown[]) => {
                calls.push([name, ...values]);
                // Wrapped the way Electron reports an error thrown by a handler in the main
                // process.
                if (refused[name]) throw new Error(`Error invoking remote method 'x': Error: ${refused[name]}`);
                // The refresh stays pending until the test calls `endRefresh`, so the second press
                // of a double click arrives while the first is still being handled.
                if (name === 'refreshCanvas')
                  return new Promise(done => Object.assign(window, { endRefresh: () => done({ restarted: true }) }));
                // A copy, so that nothing the page does to a reply shows up in later ones.
                return structuredClone(state);
              },
      });
      Object.assign(window, { qiwu: { code, openExternal: () => {} }, calls, listeners });
      // Messages stay, since a busy machine may look at them too late.
      const later = window.setTimeout;
      // Timers of more than two seconds are dropped; shorter ones run as usual.
      window.setTimeout = ((act: TimerHandler, ms = 0) => (ms > 2000 ? 0 : later(act, ms))) as typeof setTimeout;
    },
    { state, refused },
  );
  await page.setViewportSize({ width: 1320, height: 900 });
  await page.goto(address);
  // The tab's name comes from the state, so once it appears the page has drawn its first reply.
  await page.getByRole('tab', { name: '用户端：订单' }).waitFor();
  return {
    calls: (name: string) =>
      page.evaluate(
        name => (window as unknown as { calls: unknown[][] }).calls.filter(call => call[0] === name).map(call => call.slice(1)),
        name,
      ),
    push: (name: string, payload?: unknown) =>
      page.evaluate(
        ([name, payload]) => (window as never as { listeners: Record<string, (p: unknown) => void> }).listeners[name as string](payload),
        [name, payload] as const,
      ),
  };
}

test('an address being typed survives state updates, and none of its keys goes to the shell', async ({ page }) => {
  const { calls, push } = await openCanvas(page, { navigateCanvas: '预览标签页只能打开已登记的应用预览服务' });
  const field = page.getByLabel('当前预览地址');
  await field.fill('/cust');
  // This state still carries the old address. It arrives halfway through the typing and must not
  // replace the field's text.
  await push('onCanvasState', { ...state, tabs: [{ ...state.tabs[0], loading: true }] });
  await page.keyboard.type('omers');
  expect(await field.inputValue()).toBe('/customers');
  await page.keyboard.press('Enter');
  const noticeBox = await page.getByText('预览标签页只能打开已登记的应用预览服务').boundingBox();
  expect(noticeBox!.y + noticeBox!.height).toBeLessThan(96); // the application's page covers everything below
  expect(await calls('navigateCanvas')).toEqual([['tab-1', '/customers']]);
  expect(await calls('writeCanvasTerminal')).toEqual([]);
  // Once the field has lost the focus, the next state may write the tab's address into it again.
  await field.blur();
  await push('onCanvasState', state);
  expect(await field.inputValue()).toBe(tab.url);
});

test('the terminal shows the active shell and sends it what is typed; keys for the window stay out of it', async ({ page }) => {
  const { calls, push } = await openCanvas(page);
  const rows = page.locator('.xterm-rows');
  await expect.poll(() => rows.textContent()).toContain('花店$');
  // Output of a shell that isn't shown must not appear. The check below proves it by expecting the
  // next output directly after the prompt.
  await push('onCanvasTerminalData', { id: 't2', data: '别处' });
  await push('onCanvasTerminalData', { id: 't1', data: 'npm 安装完成' });
  await expect.poll(() => rows.textContent()).toContain('花店$ npm 安装完成');
  await page.keyboard.type('ls');
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Control+Shift+W');
  // Each call holds the shell's id and one key, flattened into one list. Control+C arrives as the
  // character `\x03`, and the window's shortcut is missing because it closed the terminal instead.
  expect((await calls('writeCanvasTerminal')).flat()).toEqual(['t1', 'l', 't1', 's', 't1', '\x03']);
  expect([await calls('closeCanvasTerminal'), await calls('closeCanvasTab')]).toEqual([[['t1']], []]);
  // Each emoji takes two UTF-16 units, so this is 120,001 units. The leading `1` makes every pair
  // start at an odd index, so a plain cut at 65,536 would split the pair at 65,535 and 65,536.
  const long = `1${'😀'.repeat(60_000)}`; // more than the shell takes at once
  await page.keyboard.insertText(long);
  const pasted = (await calls('writeCanvasTerminal')).slice(3).map(([, piece]) => String(piece));
  // A piece with half a pair would not survive the way through UTF-8 and back, so the comparison
  // finds a bad cut.
  expect([pasted.join('') === long, pasted.every(piece => piece.length <= 65_536 && Buffer.from(piece).toString() === piece)]).toEqual([
    true,
    true,
  ]);

  await push('onCanvasState', {
    ...state,
    activeTerminalId: 't2',
    terminals: [state.terminals[0], { ...state.terminals[1], output: '面包房$ 别处' }],
  });
  await expect.poll(() => rows.textContent()).toMatch(/^\s*面包房\$ 别处/);
  await page.keyboard.type('x');
  // The shell now shown has ended, so the `x` is not sent: the count stays at the three keys and
  // the pasted pieces.
  expect(await calls('writeCanvasTerminal')).toHaveLength(3 + pasted.length);
  await page.getByRole('tab', { name: '终端 2，已结束' }).waitFor();
});

test('the log is filtered and copied, the phone has its outline, and a refresh is sent once', async ({ page }) => {
  const { calls, push } = await openCanvas(page);
  await page.getByRole('tab', { name: '日志' }).click();
  await page.getByRole('button', { name: '错误' }).click();
  await push('onCanvasLog', entry('3', 'error', '又失败'));
  // The error filter is on, so the pushed error joins the first one, while the info entry is
  // neither counted nor shown.
  await page.getByText('2 条', { exact: true }).waitFor();
  expect(await page.locator('#logList').innerText()).not.toContain('已连接');
  await page.getByRole('button', { name: '复制日志' }).click();
  await page.getByText('已复制 2 条日志').waitFor();
  // Copies just the filtered entries, with an empty line between them.
  expect(await calls('writeClipboardText')).toEqual([['[12:00:00] [ERROR] [API] 请求失败\nGET\n\n[12:00:00] [ERROR] [API] 又失败\nGET']]);
  await page.getByRole('button', { name: '警告' }).click();
  await page.getByText('暂无该类型日志').waitFor();

  await push('onCanvasState', { ...state, terminalCollapsed: true });
  // The phone is centred: 496 plus half of 327 is 659.5, about half of the 1320px window.
  expect(await page.locator('#phone').boundingBox()).toEqual({ x: 496, y: 124, width: 327, height: 710 });
  // `force` skips the wait for the button to be actionable, so the second press is made even if
  // the first has disabled it.
  await page.getByRole('button', { name: '刷新当前页面' }).dblclick({ force: true });
  await page.evaluate('endRefresh()');
  await page.getByText('预览服务异常，已自动重新启动').waitFor();
  expect(await calls('refreshCanvas')).toEqual([['tab-1']]);

  await push('onCanvasState', state);
  // The panel is 250px high in a window of 900px, so its upper edge lies at 650 and this point is
  // just inside it.
  const grip = { x: 600, y: 652 };
  await page.mouse.move(grip.x, grip.y);
  await page.mouse.down();
  await page.mouse.move(grip.x, 100);
  await page.mouse.up();
  // Dragging up to 100 asks for about 800px, but the height sent stops at 520.
  await expect.poll(async () => (await calls('setCanvasTerminalLayout')).at(-1)).toEqual([{ height: 520 }]);

  await push('onCanvasState', { ...state, terminalCollapsed: true });
  await page.locator('#resizer').hover();
  await page.mouse.down();
  await page.mouse.move(grip.x, 100);
  // Checked while the button is still held: dragging the collapsed panel's edge also opens it.
  await expect.poll(async () => (await calls('setCanvasTerminalLayout')).at(-1)).toEqual([{ height: 520, collapsed: false }]);
});

test('whatever is chosen for the collapsed panel opens it', async ({ page }) => {
  const { calls, push } = await openCanvas(page);
  await push('onCanvasState', { ...state, terminalCollapsed: true });
  for (const name of ['日志', '终端 2，已结束']) await page.getByRole('tab', { name }).click();
  // One request for each press: the log and a terminal that has ended both open the panel.
  expect(await calls('setCanvasTerminalLayout')).toEqual([[{ collapsed: false }], [{ collapsed: false }]]);
});
