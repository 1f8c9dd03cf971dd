/*
 * Runs whole previews in real Electron windows, with Node servers started from generated projects
 * and a local HTTP server in the platform's place. `start` creates the canvases and returns
 * helpers for three callers: the model (`ask`, `inspect`), the canvas's own page (`page`) and the
 * main process (`canvases`). Servers, pages and shells change state on their own, so the tests
 * poll for a result before they take the next step. The platform's answers are variables that a
 * test may change while its preview runs; they are reset before each test.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { BrowserWindow, clipboard, dialog, ipcMain, type WebContents, type WebContentsView } from 'electron';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { codeBridge } from '../../common/bridge/code';
import type { CanvasPublicState } from '../../common/canvas';
import { callInPage } from '../callInPage';
import type { ActiveCodeTask } from '../code';
import { ownPages } from '../ownWindow';
import { createTestIpc } from '../testing/ipc';
import { createCanvases } from './canvases';
import { createProject, manifest } from './testing/project';

type Answer = Record<string, unknown> & { diagnostics: Record<string, unknown> };

let platform: Server;
/**
 * Numbers the development sessions issued in a test, so a test can tell whether one was reused.
 */
let sessions = 0;
/**
 * 401 stands for a session that has ended, 502 for a renewal that fails for now.
 */
let heartbeatStatus: number;
/**
 * Receives the address to sign in to and chooses the platform's answer, so a test can supply a
 * wrong address or a refusal.
 */
let loginAnswer: (targetUrl: string) => [status: number, answer: object];
beforeEach(async () => {
  sessions = 0;
  platform = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    const reply = (status: number, answer: object) => response.writeHead(status).end(JSON.stringify(answer));
    if (request.url?.endsWith('/preview-login-url')) return void reply(...loginAnswer(JSON.parse(body).targetUrl));
    // The project id is `p/1`, so its slash must arrive encoded. Otherwise the request would fall
    // through to the last reply, which holds no session.
    if (request.url === '/api/desktop-agent/code/projects/p%2F1/development-session')
      return void reply(200, { session: { token: `session-token-${++sessions}`, appId: 'shop' } });
    reply(request.url?.endsWith('/heartbeat') ? heartbeatStatus : 200, {});
  });
  // Port 0 lets the system choose a free port. `start` reads it from `address()`, which has one
  // only once the server listens.
  await new Promise<void>(done => platform.listen(0, '127.0.0.1', done));
  heartbeatStatus = 200;
  loginAnswer = url => [200, { url: `${url}sign-in?once=1` }];
});
afterEach(() => void platform.close());

/** A server with a single-use sign-in address, which fails permanently after `/break`. */
const server = `let broken = false;
  require('http').createServer((question, answer) => {
    if (question.url === '/break') broken = true;
    if (question.url.startsWith('/sign-in')) return answer.writeHead(302, { location: '/', 'set-cookie': 'user=li' }).end();
    answer.writeHead(broken ? 500 : 200, { 'content-type': 'text/html; charset=utf-8' });
    answer.end('<title>' + (question.headers.cookie || '未登录') + '</title><a href="/second" target="_blank">另一页</a>');
  }).listen(process.env.PORT, '127.0.0.1');`;

/** A front end, whose sign-in works once, and a back end. Each exits with code 3 at `/exit`. */
const twoServices = () => {
  // `answer` is source text placed in the request handler, after the check for `/exit`. It can use
  // `isUsed`, which starts as false again in each new process.
  const listen = (answer: string) => `let isUsed = false;
    require('http').createServer((question, response) => {
      if (question.url === '/exit') process.exit(3);
      response.setHeader('content-type', 'text/html; charset=utf-8');
      ${answer}
    }).listen(process.env.PORT, '127.0.0.1');`;
  // The front end's title holds the requested path and the cookie, so `/orders user=li` shows both
  // where a tab is and that it is signed in. The back end answers with its process id.
  return createProject({
    'apps/admin/package.json': manifest('admin', 'node index.js', 'react'),
    'apps/admin/index.js': listen(`if (question.url === '/sign-in') {
        response.writeHead(isUsed ? 403 : 302, { location: '/', 'set-cookie': 'user=li' });
        isUsed = true;
        return response.end('链接已失效');
      }
      response.end('<title>' + question.url + ' ' + question.headers.cookie + '</title><input><a href="/orders">订单</a>');`),
    'apps/api/package.json': manifest('api', 'node index.js', 'express'),
    'apps/api/index.js': listen('response.end(String(process.pid));'),
  });
};

/**
 * Creates canvases that know one running task, `e1` of session `s1`, and removes all they have
 * made when the test finishes.
 */
function start(folder: string) {
  const { ipc, handlers } = createTestIpc();
  // Both are assigned while `createCanvases` runs, as it registers its handlers with the bridge.
  let inspect!: (asked: object) => unknown;
  let control!: (asked: object) => unknown;
  const task = { executionId: 'e1', projectId: 'p/1', cwd: folder, workspacePaths: [folder], codeMode: 'standard' } as ActiveCodeTask;
  const openExternal = vi.fn();
  const canvases = createCanvases({
    ipc,
    iconPath: '',
    log: () => {},
    clipboard,
    openExternal,
    httpBase: () => `http://127.0.0.1:${(platform.address() as AddressInfo).port}`,
    loginShellEnvironment: () => ({ PATH: process.env.PATH, HOME: process.env.HOME, SHELL: '/bin/sh' }),
    reportFailure: vi.fn(),
    activeCodeTasks: new Map([['s1', task]]),
    getDeviceToken: () => 'device',
    interactionBridge: {
      setPreviewDiagnosticsHandler: handler => (inspect = handler as typeof inspect),
      setPreviewControlHandler: handler => (control = handler as typeof control),
    },
  });
  // Picks out the canvas windows by their own page's address, so other windows that are open don't
  // count.
  const windows = () => BrowserWindow.getAllWindows().filter(({ webContents }) => webContents.getURL() === ownPages.canvas);
  // The servers and shells end before their windows go. The channels are freed last, because
  // Electron refuses a second handler for a channel and the next test registers the same ones.
  onTestFinished(() => {
    canvases.stopPreview();
    for (const window of windows()) window.destroy();
    for (const channel of handlers.keys()) ipcMain.removeHandler(channel);
  });
  const ask = (action: string, executionId = 'e1') => control({ sessionId: 's1', executionId, action }) as Promise<Answer>;
  return {
    canvases,
    windows,
    openExternal,
    ask,
    // The spaces around the session id check that they are ignored: the task is stored under `s1`.
    inspect: () => inspect({ sessionId: ' s1 ', executionId: 'e1' }) as Answer['diagnostics'],
    /** Sends a request as the canvas's own page. */
    page: async <Value = CanvasPublicState>(method: { channel: string }, ...sent: unknown[]) =>
      (await handlers.get(method.channel)?.(
        { sender: windows()[0].webContents, senderFrame: { url: ownPages.canvas, parent: null } },
        ...sent,
      )) as Value,
  };
}

test('the model opens, refreshes and restarts the preview of its own task, and the user keeps the desktop', async () => {
  const folder = createProject({ 'package.json': manifest('shop', 'node index.js'), 'index.js': server });
  const { canvases, windows, ask, inspect, page } = start(folder);
  // A request from another execution of the same session is refused, and the next line shows that
  // it opened nothing.
  await expect(ask('open', 'another')).rejects.toMatchObject({ statusCode: 403 });
  expect(inspect()).toMatchObject({ preview: 'not_open' });

  // The answer comes while the server is still starting, so the model has to ask again to learn
  // the result.
  expect(await ask('open')).toMatchObject({ action: 'opened', reused: false, diagnostics: { preview: 'starting' } });
  const [window] = windows();
  // The window appears without taking the keyboard from what the user is doing.
  expect([window.isVisible(), window.isFocused()]).toEqual([true, false]);
  // The title is the cookie the server received, so `user=li` proves that the sign-in address was
  // visited before this page.
  await expect
    .poll(inspect)
    .toMatchObject({ preview: 'running', failedStage: null, tabs: [{ title: 'user=li', path: '/', loading: false }] });
  // The pages shown while starting and signing in must not be reachable with the back button.
  await expect.poll(() => page(codeBridge.getCanvasState)).toMatchObject({ tabs: [{ canGoBack: false }] });

  // Stays minimized to the end of the test, through each of the model's requests.
  window.minimize();
  expect(await ask('open')).toMatchObject({ action: 'opened', reused: true });
  expect(await ask('refresh')).toMatchObject({ action: 'refreshed', reused: true });
  // Neither the second open nor the refresh has asked for another session.
  expect(sessions).toBe(1);

  // From this request on, the server process answers each page with 500. Loading again can't help;
  // only a new process can.
  const target = canvases.captureTargetForProject(folder, '', '/break')!;
  await target.contents.loadURL(target.url).catch(() => {}); // the server responds with 500
  await expect.poll(inspect).toMatchObject({ errors: expect.arrayContaining([expect.objectContaining({ status: 500 })]) });
  // A refresh turns into a restart here because the page has failed, and it waits until the
  // preview runs. The explicit restart below answers while the preview is still starting.
  expect(await ask('refresh')).toMatchObject({ action: 'restarted', reused: true, diagnostics: { preview: 'running' } });
  expect(await ask('restart')).toMatchObject({ action: 'restarted', reused: false, diagnostics: { preview: 'starting' } });
  // Two sessions in all: one for the first open and one more across both restarts.
  expect([sessions, windows().length, window.isMinimized()]).toEqual([2, 1, true]);
});

test('tabs and terminals are opened and closed; a preview without sign-in still opens', async () => {
  const folder = createProject({ 'package.json': manifest('shop', 'node index.js'), 'index.js': server });
  const { canvases, windows, openExternal, page, inspect } = start(folder);
  // An address on another host is not accepted for signing in. The preview opens all the same, and
  // the diagnostics name the stage that failed.
  loginAnswer = () => [200, { url: 'http://elsewhere.test/' }];
  await canvases.openCanvas({ cwd: folder, runtimeToken: 't1-secret' });
  const [window] = windows();
  const state = () => page(codeBridge.getCanvasState);
  await expect.poll(async () => (await state()).tabs[0].title).toBe('未登录');
  expect(inspect()).toMatchObject({
    failedStage: 'federated_login',
    services: [{ federatedLogin: { message: '平台返回的预览自动登录地址无效' } }],
  });

  // Looked up anew at each call, since tabs are opened and closed during the test.
  const contents = (): WebContents => canvases.captureTargetForProject(folder, '', '')!.contents;
  // Answers in the user's place; the real dialog would wait for a click. Buttons count from 0, so
  // 1 is the second one, which here refuses.
  const question = vi.spyOn(dialog, 'showMessageBox').mockResolvedValue({ response: 1, checkboxChecked: false });
  expect(await callInPage(contents(), 'navigator.clipboard.readText().catch(error => error.name)', true)).toBe('NotAllowedError');
  expect(question.mock.calls.flat()).toContainEqual(expect.objectContaining({ message: '允许此网页读取剪贴板？' }));
  // The second argument makes the click count as a user's action. The link asks for a new window
  // and gets a tab.
  await contents().executeJavaScript('document.querySelector("a").click()', true);
  await expect.poll(async () => (await state()).tabs.map(({ path }) => path)).toEqual(['/', '/second']);
  // In `standard` mode another host gets neither a tab nor the system browser. The failed `fetch`
  // comes after `window.open`, so once it is logged the absence of both can be checked.
  await contents().executeJavaScript('window.open("https://elsewhere.test/"); fetch("https://elsewhere.test/api/x").catch(() => 0)', true);
  await expect
    .poll(async () => (await state()).logs.map(({ source, message }) => `${source} ${message}`))
    .toContainEqual(expect.stringMatching(/^api GET net::ERR_\S+ https:\/\/elsewhere.test\/api\/x$/));
  expect([openExternal.mock.calls.length, (await state()).tabs.length]).toEqual([0, 2]);
  const [first, second] = (await state()).tabs;
  expect((await page(codeBridge.closeCanvasTab, second.id)).activeTabId).toBe(first.id);
  // Closing the last tab leaves a new one at `/`, so the window is never without a tab.
  expect((await page(codeBridge.closeCanvasTab, first.id)).tabs).toMatchObject([{ path: '/' }]);

  await page(codeBridge.newCanvasTerminal);
  // Two requests lead to three terminals, because the canvas already had one.
  const three = await page(codeBridge.newCanvasTerminal);
  const [one, two, last] = three.terminals;
  await page(codeBridge.activateCanvasTerminal, two.id);
  // Closing the active terminal in the middle activates the one after it, and the remaining two
  // are numbered 1 and 2.
  const left = await page(codeBridge.closeCanvasTerminal, two.id);
  expect(left).toMatchObject({ activeTerminalId: last.id, terminals: [{ name: '终端 1' }, { id: last.id, name: '终端 2' }] });
  await page(codeBridge.closeCanvasTerminal, last.id);
  // Closing the only terminal starts another, which is numbered from 1 again.
  expect((await page(codeBridge.closeCanvasTerminal, one.id)).terminals).toMatchObject([{ name: '终端 1', running: true }]);
  // Without a terminal id, the text goes to the active terminal.
  await page(codeBridge.writeCanvasTerminal, { data: 'echo $TERM_PROGRAM; exit 3\n' });
  await expect.poll(async () => (await state()).terminals[0].output).toMatch(/QiwuheAI\r\n.*终端已结束，退出码 3/s);
  await expect(page(codeBridge.writeCanvasTerminal, { data: 'x' })).rejects.toThrow('终端已经结束，请新建终端');

  await page(codeBridge.setCanvasFocusMode, true);
  expect(window.isFullScreen()).toBe(true);
  // The hint is drawn by a pseudo-element of the previewed page's root, so it adds no element to
  // the page. It must appear and then go away by itself.
  const hint = () => contents().executeJavaScript('getComputedStyle(document.documentElement, "::after").content');
  await expect.poll(hint).toContain('按 Esc 退出');
  await expect.poll(hint).toBe('none');
  // Sent to the window's own page. Both the full screen and the stored `focusMode` must end, or
  // the page and the window would disagree.
  window.webContents.sendInputEvent({ type: 'keyDown', keyCode: 'Escape' });
  await expect.poll(async () => [window.isFullScreen(), (await state()).focusMode]).toEqual([false, false]);
  await page(codeBridge.setCanvasFocusMode, true);
  await canvases.openCanvas({ cwd: folder, runtimeToken: 't1-secret' }); // the user comes back from the main window
  // An open by the user takes the focus and ends focus mode, unlike one by the model.
  expect([window.isFullScreen(), window.isFocused(), (await state()).focusMode]).toEqual([false, true, false]);
  window.destroy();
  expect(inspect()).toMatchObject({ preview: 'not_open' });
});

test('a preview whose servers stop goes on with its tabs, its terminal and what was typed', async () => {
  const folder = twoServices();
  // This front end compares the whole address with `/sign-in`, so the default answer's query would
  // not match.
  loginAnswer = url => [200, { url: `${url}sign-in` }];
  const { canvases, windows, page } = start(folder);
  await canvases.openCanvas({ cwd: folder, runtimeToken: 'first' });
  const state = () => page(codeBridge.getCanvasState);
  const tabs = async () => (await state()).tabs.map(({ title, path }) => [title, path]);
  const serviceUrl = async (label: string) => (await state()).services.find(service => service.label === label)!.url;
  // Gives an empty string while the service can't be reached, which no expected answer equals.
  const answerOf = (label: string) =>
    serviceUrl(label)
      .then(url => fetch(url).then(response => response.text()))
      .catch(() => '');
  const timesLogged = async (text: string) => (await state()).logs.filter(({ message }) => message === text).length;
  // The process exits before it replies, so the `fetch` fails as intended. The log keeps earlier
  // stops, hence `times` is the total so far: the second stop of the same service expects 2.
  const stop = async (label: string, times: number) => {
    await fetch(`${await serviceUrl(label)}exit`).catch(() => {});
    await expect.poll(() => timesLogged(`${label}已停止运行（退出码 3）`)).toBe(times);
  };
  await expect.poll(tabs).toEqual([['/ user=li', '/']]);
  await page(codeBridge.newCanvasTab, { path: '/stock' });
  // Kept for the whole test, so later checks also prove that these very pages live on through
  // restarts and a new session.
  const [startPage, stock] = windows()[0].contentView.children.map(view => (view as WebContentsView).webContents);
  // The text exists only in the loaded page. As long as `typed` returns it, that page has not been
  // loaded again.
  await callInPage(stock, 'document.querySelector("input").value = "12 箱"');
  const typed = () => callInPage(stock, 'document.querySelector("input")?.value');

  // 预览 brings the window to the front and restarts what has stopped.
  windows()[0].minimize();
  await stop('服务端', 1);
  // The answer doesn't wait for the stopped back end; its restart is seen in the log afterwards.
  expect(await page(codeBridge.reopenCanvas, { cwd: folder })).toEqual({ reopened: true });
  await expect.poll(() => timesLogged('服务端预览服务已重新启动')).toBe(1);
  expect([windows()[0].isMinimized(), await typed()]).toEqual([false, '12 箱']);

  // ↻ also restarts a stopped back end, but no front end that works.
  await stop('服务端', 2);
  const [{ id: firstTab }, { id: stockTab }] = (await state()).tabs;
  expect(await page(codeBridge.refreshCanvas, firstTab)).toEqual({ refreshed: true, restarted: true });
  // A number is the back end's process id, so it runs again. The text in the other tab shows that
  // refreshing one tab leaves the others alone.
  expect([await answerOf('服务端'), await typed()]).toEqual([expect.stringMatching(/^\d+$/), '12 箱']);

  await expect.poll(() => callInPage(startPage, 'document.querySelector("a")?.textContent')).toBe('订单'); // the page has loaded again

  // A stopped front end says so in the tab that asks for a page; ↻ leads there, and the other tab keeps its page.
  await stop('管理端', 1);
  await startPage.executeJavaScript('document.querySelector("a").click()', true);
  await expect.poll(() => callInPage(startPage, 'document.body.innerText')).toMatch(/管理端已停止运行\s+按 ↻ 重新启动/);
  // The tab takes the service's name as its title but keeps `/orders`, the path that the refresh
  // returns to.
  expect(await tabs()).toEqual([
    ['管理端', '/orders'],
    ['/stock user=li', '/stock'],
  ]);
  expect(await page(codeBridge.refreshCanvas, firstTab)).toEqual({ refreshed: true, restarted: true });
  const signedIn = [
    ['/orders user=li', '/orders'],
    ['/stock user=li', '/stock'],
  ];
  await expect.poll(tabs).toEqual(signedIn);

  // A session that the platform has ended needs a new one. The tabs and the terminal stay.
  const terminals = async () => (await state()).terminals.map(({ id, running }) => [id, running]);
  const before = await terminals();
  heartbeatStatus = 401;
  // False tells the caller that the old session can't go on and that a full open with a new token
  // is needed.
  expect(await page(codeBridge.reopenCanvas, { cwd: folder })).toEqual({ reopened: false });
  heartbeatStatus = 200;
  await canvases.openCanvas({ cwd: folder, runtimeToken: 'second' });
  await expect.poll(tabs).toEqual(signedIn);
  // The shells are the same ones and still run, and the tab in front has not changed.
  expect([await terminals(), (await state()).activeTabId]).toEqual([before, stockTab]);

  // The tab's keys don't reach the menu, which would close the window.
  const press = (keyCode: string) => stock.sendInputEvent({ type: 'keyDown', keyCode, modifiers: ['control'] });
  // The page objects to being left, yet Ctrl+R must load it again; the empty field proves that it
  // did.
  await callInPage(stock, 'document.querySelector("input").value = "12 箱"; onbeforeunload = event => event.preventDefault()', true);
  press('R');
  await expect.poll(typed).toBe('');
  // Closes this tab only, and the first one remains.
  press('W');
  await expect.poll(tabs).toEqual([signedIn[0]]);
});

test('a preview opens signed out and with a warning if the platform refuses its session or the application has no key', async () => {
  const folder = createProject({ 'package.json': manifest('shop', 'node index.js'), 'index.js': server });
  const { canvases, page } = start(folder);
  // A failed renewal is only a warning: the page must still load.
  heartbeatStatus = 502;
  loginAnswer = () => [403, { code: 'APPLICATION_API_KEY_REQUIRED', error: '请联系管理员签发' }];
  await canvases.openCanvas({ cwd: folder, runtimeToken: 't1-secret' });
  const state = () => page(codeBridge.getCanvasState);
  await expect.poll(async () => (await state()).tabs[0].title).toBe('未登录');
  const warnings = (await state()).logs.filter(({ level }) => level === 'warning').map(({ message, detail }) => [message, detail]);
  // The whole list is compared, so any further warning, or another order, fails the test.
  expect(warnings).toEqual([
    ['预览开发会话暂时无法续期；平台会继续重试，不影响当前页面使用', '开发会话续期失败（502）'],
    ['请联系管理员签发', ''],
  ]);
});

test('a folder without an application is refused, and one that fails to start shows why in its tab', async () => {
  // The task's folder plays no part here, since each open names its own.
  const { canvases } = start('/');
  const empty = createProject({ 'readme.md': '' });
  await expect(canvases.openCanvas({ cwd: empty })).rejects.toThrow('应用中没有发现可运行的前端 package.json，请先让 AI 初始化应用');
  // The module is not installed, so the server process ends as soon as it starts.
  const broken = createProject({ 'package.json': manifest('x', 'node index.js'), 'index.js': 'require("left-out")' });
  // Resolves although the server fails; the reason is shown in the tab instead of being thrown.
  await canvases.openCanvas({ cwd: broken, runtimeAppId: 'broken' });
  // Found through its view, the last child being the topmost. Each step may be undefined while the
  // window is being built.
  const shown = () => {
    const windows = BrowserWindow.getAllWindows().filter(({ contentView }) => contentView.children.length > 0);
    return (windows[0]?.contentView.children.at(-1) as unknown as { webContents?: WebContents })?.webContents;
  };
  await expect.poll(() => callInPage(shown()!, 'document.body.innerText')).toMatch(/应用预览启动失败\s+应用依赖未安装或不完整/);
  await expect.poll(() => shown()?.navigationHistory.canGoBack()).toBe(false); // the “正在启动” page would never finish
});
