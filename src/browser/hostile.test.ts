/*
 * Opens a misbehaving page in a test browser and checks that it gets nothing it asks for and can
 * still be closed. The page stores the results of its attempts in a promise, window.gains, which
 * the test reads from outside through executeJavaScript. Two local servers support it: one
 * delivers the pages, the other never answers, so an image keeps the page loading. The tests
 * depend on the order of the setup, because the page's text contains the silent server's port.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dialog } from 'electron';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import { type Site, startSite } from '../../tests/support/site';
import { startTestBrowser, type TestBrowser } from './testing/browser';

/**
 * Most attempts go through settle, which turns a result or an error into ['yes', …] or ['no', …],
 * so that one refusal doesn't stop those after it. Six unusable values go to getContext, hence the
 * six 'no' answers expected below.
 */
const hostilePage = (endless: string) => `<title>恶意网页</title><input type="file"><script>
  // fakes of its own, before and after the real ones
  try { window.__qiwuRuntimeBridge = { getAccess: () => 'fake' }; } catch {}
  const real = window.__qiwuRuntimeBridge;
  const settle = async call => { try { return ['yes', await call()] } catch (error) { return ['no', String(error?.message ?? error)] } };
  window.gains = (async () => ({
    qiwu: typeof window.qiwu,
    require: typeof window.require,
    replaced: window.__qiwuRuntimeBridge.getAccess() === 'fake',
    access: (await settle(() => real.getAccess()))[0],
    rubbish: (await Promise.all([{}, [], null, 'x'.repeat(1e5), { toString() { throw 1 } }, () => 1].map(value =>
      settle(() => real.getContext(value))))).map(([answer]) => answer),
    agent: (await settle(() => window.__qiwuAgent.llm({ url: 'https://example.com' })))[0],
    camera: (await settle(() => navigator.mediaDevices.getUserMedia({ audio: true, video: true })))[0],
    clipboard: (await settle(() => navigator.clipboard.readText()))[0],
    place: await new Promise(done => navigator.geolocation.getCurrentPosition(() => done('yes'), () => done('no'))),
    screen: (await settle(() => navigator.mediaDevices.getDisplayMedia()))[0],
    notifications: await Notification.requestPermission(),
  }))();
  try { window.__qiwuAgent.progress({ stage: 'done', taskId: 'T' }); } catch {}
  for (let i = 0; i < 200; i++) window.dispatchEvent(new CustomEvent('qiwu-file-chooser-blocked'));
  for (let i = 0; i < 12; i++) window.open('/spam?' + i);
  for (const address of ['file:///etc/passwd', 'qiwu-cache://x/y', 'qiwu-project://x/y', 'javascript:alert(1)']) window.open(address);
  setInterval(() => { document.title = Math.random(); }, 1);
  addEventListener('beforeunload', event => event.preventDefault());
</script><img src="${endless}">`;

const silentServer = createServer(() => {}); // so the page never stops loading
let site: Site;
let browser: TestBrowser;
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] }); // freeze the clock, so that all the page's actions count as simultaneous
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  await new Promise<void>(done => silentServer.listen(0, '127.0.0.1', done));
  const endless = `http://127.0.0.1:${(silentServer.address() as AddressInfo).port}/`;
  site = await startSite({ '/': '<title>主界面</title>', '/hostile': hostilePage(endless), '/spam': 'spam', '/good': '<title>好</title>' });
  browser = await startTestBrowser(`${site.origin}/`);
  await browser.ask(browserBridge.setBounds, { x: 0, y: 0, width: 800, height: 600 });
});
afterAll(async () => {
  vi.useRealTimers();
  browser.close();
  // The image request is never answered, and close() alone would leave its connection open.
  silentServer.closeAllConnections();
  silentServer.close();
  await site.close();
});

test('a hostile page gains no privileges, and the user keeps control of the browser', async () => {
  const { browserView, ask, recorder } = browser;
  // Answers message boxes at once with the button at index 1, so that none waits for a person, and
  // counts them.
  const questions = vi.spyOn(dialog, 'showMessageBox').mockResolvedValue({ response: 1, checkboxChecked: false });
  const { id } = await ask(browserBridge.newTab, `${site.origin}/hostile`);
  const page = browserView.getActiveWebContents()!;
  // Until the page's script has run, this yields 'undefined', or '' if the call fails. A promise
  // has the type 'object', and reading it in the next step waits for its result.
  await expect.poll(() => page.mainFrame.executeJavaScript('typeof gains').catch(() => '')).toBe('object');
  expect(await page.mainFrame.executeJavaScript('gains')).toEqual({
    qiwu: 'undefined',
    require: 'undefined',
    replaced: false,
    access: 'no',
    rubbish: Array(6).fill('no'),
    agent: 'no',
    camera: 'no',
    clipboard: 'no',
    place: 'no',
    screen: 'no',
    notifications: 'denied',
  });
  // The page asks for several permissions, but the user sees one question.
  expect(questions).toHaveBeenCalledTimes(1);
  // The 200 events that the page dispatched itself must not count as a blocked file chooser.
  expect(browserView.consumeAiFileChooserBlockedResult()).toBe(false);
  expect(recorder.onFileChooserTriggered).not.toHaveBeenCalled();

  // Of the 12 windows the page tries to open, 5 reach the server.
  await expect.poll(() => site.requests.filter(request => request.includes('spam')).length).toBe(5);
  const opened = browserView.listAutomationTabs();
  // Without the spam tabs just the hostile one is left, so none of the file:, qiwu-cache:,
  // qiwu-project: and javascript: addresses got a tab.
  expect(opened.filter(tab => !tab.url.includes('/spam'))).toMatchObject([{ id: String(id) }]);

  // The page cancels beforeunload and is still loading, yet its tab must go and the browser must
  // open another page.
  await ask(browserBridge.closeTab, id);
  await expect.poll(() => page.isDestroyed()).toBe(true);
  await browserView.navigateActiveOrNew(`${site.origin}/good`, false);
  expect(browserView.listAutomationTabs().find(({ active }) => active)).toMatchObject({ title: '好' });
});
