import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { browserBridge } from '../common/bridge/browser';
import type { Recording } from '../common/recording';
import { startTestBrowser, type TestBrowser } from '../src/browser/testing/browser';
import { createBrowserRecorder } from '../src/recorder/browserRecorder';
import { createHand } from '../src/recorder/testing/hand';
import { setUpRunner } from '../src/skills/testing/run';
import { compileRecording } from '../standins/server/areas/browser/compileRecording';
import { bundleModule } from './support/bundle';
import { type Site, startSite } from './support/site';

let site: Site;
let browser: TestBrowser;
beforeAll(async () => {
  const script = await bundleModule(join(__dirname, 'support/componentsPage.tsx'), 'components');
  site = await startSite({
    '/': '<title>主界面</title>',
    '/office': '<!doctype html><title>门户</title><h1>订单</h1><iframe src="/order" style="width:800px;height:600px"></iframe>',
    '/order': '<!doctype html><meta charset="utf-8"><body><script src="/order.js"></script>',
    '/order.js': { body: script, headers: { 'content-type': 'text/javascript' } },
  });
  browser = await startTestBrowser(`${site.origin}/`, { createRecorder: createBrowserRecorder });
  await browser.ask(browserBridge.setBounds, { x: 0, y: 0, width: 1200, height: 800 });
});
afterAll(async () => {
  browser.close();
  await site.close();
});
const setup = setUpRunner();

test('a demonstration in a frame full of library components is replayed', async () => {
  const { see, press, type, withoutQuestions } = createHand(browser);
  const url = `${site.origin}/office`;
  await browser.browserView.navigateActiveOrNew(url, false);
  await browser.ask(browserBridge.recordStart, { url, title: '订单', intent: '登记订单' });
  await withoutQuestions();

  const centreOf = (selector: string, text: string) =>
    see(`(() => {
      const frame = document.querySelector('iframe');
      const element = [...frame.contentDocument.querySelectorAll('${selector}')].find(one => one.textContent.includes('${text}'));
      if (!element || frame.contentDocument.getAnimations().length) return;
      const [outer, inner] = [frame, element].map(one => one.getBoundingClientRect());
      return { x: outer.x + inner.x + inner.width / 2, y: outer.y + inner.y + inner.height / 2 };
    })()`);
  async function pressOn(selector: string, text = '') {
    press(await vi.waitUntil(() => centreOf(selector, text), { timeout: 30_000 }));
  }
  const done = 'frames[0].document.querySelector("output").textContent';

  await pressOn('[role=combobox]');
  await pressOn('[role=option]', '销售');
  await expect.poll(() => see('frames[0].document.querySelector("[role=listbox]")')).toBeNull();
  await pressOn('button', '新建');
  await pressOn('[role=dialog] input');
  type('Acme');
  await pressOn('[role=dialog] button', '保存');
  await expect.poll(() => see(done)).toBe('销售/Acme;');
  await expect.poll(() => see('frames[0].document.querySelector("[role=dialog]")')).toBeNull();
  await pressOn('button', '更多');
  await pressOn('[role=menuitem]', '复制');
  await expect.poll(() => see(done)).toBe('销售/Acme;复制;');
  const { recording } = (await browser.ask(browserBridge.recordStop)) as { recording: Recording };

  const spec = compileRecording(recording);
  const { run, browser: other } = await setup.open('about:blank');
  const result = await run(spec.steps, {}, spec);
  expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
  expect(await other.see(done)).toBe('销售/Acme;复制;');
});
