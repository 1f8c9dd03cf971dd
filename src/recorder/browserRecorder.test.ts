import type { WebContents } from 'electron';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import type { Recording } from '../../common/recording';
import { type Site, startSite } from '../../tests/support/site';
import { startTestBrowser, type TestBrowser } from '../browser/testBrowser';
import { createBrowserRecorder } from './browserRecorder';

let site: Site;
let browser: TestBrowser;
beforeAll(async () => {
  site = await startSite({
    '/': '<title>主界面</title>',
    '/shop': `<title>商城</title><a id=next href="/order">下单</a><a id=new href="/help" target=_blank>帮助</a><iframe id=f src="/field"></iframe>
      <div id=toast class=toast-box>共 35 条</div><button id=save onclick="location.href='/file'">取报表</button>`,
    '/order': '<title>订单</title><input id=q autofocus>',
    '/help': '<title>帮助</title><button id=b>看</button>',
    '/field': '<body style="margin:0"><input id=inner style="display:block">',
    '/file': { body: 'a,b', headers: { 'content-disposition': 'attachment; filename="a.csv"' } },
  });
  browser = await startTestBrowser(`${site.origin}/`, { createRecorder: createBrowserRecorder });
  await browser.ask(browserBridge.setBounds, { x: 0, y: 0, width: 1200, height: 800 });
});
afterAll(async () => {
  browser.close();
  await site.close();
});
beforeEach(async () => {
  await browser.ask(browserBridge.recordCancel);
});

const active = () => browser.browserView.getActiveWebContents() as WebContents;
const open = (path: string) => browser.browserView.navigateActiveOrNew(`${site.origin}${path}`, false);
const see = (code: string, page = active()) => page.executeJavaScript(code).catch(() => undefined);
const centreOf = `(element => { const { x, y, width, height } = element.getBoundingClientRect(); return { x: x + width / 2, y: y + height / 2 }; })`;

async function press(point: { x: number; y: number }, page = active()) {
  const at = { x: Math.round(point.x), y: Math.round(point.y), button: 'left', clickCount: 1 } as const;
  for (const type of ['mouseMove', 'mouseDown', 'mouseUp'] as const) page.sendInputEvent({ type, ...at });
}
const pressOn = async (selector: string) => press(await see(`${centreOf}(document.querySelector('${selector}'))`));
const bar = (label: string) =>
  see(`${centreOf}(Array.from(document.querySelector('#__qiwu_rec_hud').shadowRoot.querySelectorAll('button, .status'))
    .find(one => one.textContent.includes('${label}')))`);
const capturing = () => expect.poll(() => see(`document.querySelector('#__qiwu_rec_hud')?.shadowRoot.textContent`)).toContain('录制中');
async function withoutQuestions() {
  await capturing();
  await press(await bar('节点标注'));
  await expect.poll(() => bar('节点标注：关')).toBeTruthy();
}
const typesOf = ({ steps }: Recording) => steps.map(({ type }) => type);
const stop = async () => (await browser.ask(browserBridge.recordStop)).recording as Recording;
const countIs = (count: number) => expect.poll(() => browser.pushed(browserBridge.onRecordState).at(-1)?.count).toBe(count);

test('a demonstration begins with the first real page and goes through frames, links, tabs and downloads', async () => {
  await browser.ask(browserBridge.newTab); // the home page
  expect(await browser.ask(browserBridge.recordStart, { url: '', title: '', intent: ' 下单 ' })).toEqual({ ok: true });
  expect(await browser.ask(browserBridge.recordStart, {})).toEqual({ ok: false, error: '已在录制中' });
  await open('/shop');
  await withoutQuestions();
  await press(await see(`(({ x, y }) => ({ x: x + 20, y: y + 12 }))(f.getBoundingClientRect())`));
  await countIs(2);
  for (const keyCode of 'ab') active().sendInputEvent({ type: 'char', keyCode });
  await countIs(3);
  await pressOn('#save');
  await expect.poll(() => browser.pushed(browserBridge.onRecordState).at(-1)?.count).toBe(4);
  await pressOn('#new');
  await expect.poll(() => active().getURL()).toContain('/help');
  await withoutQuestions();
  await pressOn('#b');
  await expect.poll(async () => browser.pushed(browserBridge.onRecordState).at(-1)?.count).toBeGreaterThan(6);

  const recording = await stop();
  expect(recording).toMatchObject({
    version: 2,
    intent: '下单',
    site: { name: '商城', origin: site.origin, startUrl: `${site.origin}/shop` },
    outcome: { title: '帮助', bodyText: '看' },
  });
  expect(typesOf(recording)).toEqual(['navigate', 'click', 'input', 'download', 'click', 'tab', 'navigate', 'click']);
  expect(recording.steps[2]).toMatchObject({ value: 'ab', element: { inFrame: true, id: 'inner' } });
  expect(recording.steps[3]).toMatchObject({ nodeAction: 'download', downloadUrl: `${site.origin}/file` });
  expect(await see(`document.querySelector('#__qiwu_rec_hud')`)).toBeNull();
});

test('what is typed in a frame when the recording ends is in it', async () => {
  await open('/shop');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/shop`, title: '商城' });
  await capturing();
  const frame = active().mainFrame.frames[0];
  await frame.executeJavaScript(`inner.focus(); inner.value = '最后'`);
  const recording = await stop();
  expect(recording.steps.at(-1)).toMatchObject({ type: 'input', value: '最后' });
  expect(await browser.ask(browserBridge.recordStop)).toEqual({ ok: false, error: '当前没有在录制' });
});

test('the page of a running task takes no part', async () => {
  await open('/shop');
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/shop` });
  const { browserViewFacade } = await browser.browserExecutionWindow.openForTask({ taskId: 'T', initialUrl: `${site.origin}/order` });
  const page = browserViewFacade.getActiveWebContents() as WebContents;
  expect(await see('[document.title, document.querySelector("#__qiwu_rec_hud")]', page)).toEqual(['订单', null]);
  await press(await see(`${centreOf}(q)`, page), page);
  page.sendInputEvent({ type: 'char', keyCode: 'x' });
  await expect.poll(() => see('q.value', page)).toBe('x');
  expect(typesOf(await stop())).toEqual(['navigate']);
});

test('the bar ends a recording, and leaves no tab behind', async () => {
  await open('/order');
  const first = active();
  await browser.ask(browserBridge.recordStart, { url: `${site.origin}/order` });
  await capturing();
  await browser.ask(browserBridge.newTab, `${site.origin}/help`);
  await capturing();
  await press(await bar('取消'));
  await expect.poll(() => browser.pushed(browserBridge.onRecordFinished).at(-1)).toBeNull();
  for (const page of [first, active()]) await expect.poll(() => see('document.querySelector("#__qiwu_rec_hud")', page)).toBeNull();
});
