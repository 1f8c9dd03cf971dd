import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import type { SkillRunResult } from '../common/skill/run';
import type { BrowserSkillStep } from '../common/skill/spec';
import { launchApp, type RunningApp } from './support/app';
import { type Site, startSite } from './support/site';

declare const qiwu: Qiwu;

let site: Site;
let app: RunningApp;
beforeAll(async () => {
  site = await startSite({
    '/': '<title>主界面</title>',
    '/shop': '<title>商店</title><a href="/done" target="_blank">下单</a><p>共 3 件</p>',
    '/done': '<title>订单</title><p>下单成功</p>',
  });
  app = await launchApp({ env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin } });
});
afterAll(async () => {
  await app?.close();
  await site.close();
});

test('a skill runs in a window of its own, is debugged in one, and is inspected before', async () => {
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('主界面');
  const steps: BrowserSkillStep[] = [
    { id: 'open', action: 'navigate', url: `${site.origin}/shop` },
    { id: 'order', action: 'click', locator: { text: '下单' } },
    { id: 'tab', action: 'tab', into: 'tab' },
    { id: 'seen', action: 'verify', expectText: '下单成功' },
  ];
  const spec = JSON.stringify({ meta: { name: '下单' }, steps });
  const answer = await page.evaluate(text => qiwu.browser.runSkillInWindow(text, { skillId: 's1', canManageSkill: true }), spec);
  const result: SkillRunResult = JSON.parse(answer.result ?? '{}');
  expect(result.runTrace.map(({ stepId, ok, error }) => [stepId, ok, error ?? ''])).toEqual(steps.map(({ id }) => [id, true, '']));
  expect(await page.evaluate(() => qiwu.browser.executionTasks())).toMatchObject([
    { skillName: '下单', skillId: 's1', status: 'success', running: false, tabs: [{ title: '商店' }, { title: '订单' }] },
  ]);

  const inspected = await page.evaluate(text => qiwu.browser.probeWorkflow(text), JSON.stringify({ steps: steps.slice(0, 1) }));
  expect(inspected).toMatchObject({ ok: true, result: { mode: 'live-step-by-step', summary: { 'not-applicable': 1 } } });
  await page.evaluate(url => qiwu.browser.newTab(url), `${site.origin}/done`);
  const debugged = await page.evaluate((spec: unknown) => qiwu.browser.debugStart({ spec, breakBeforeStepId: 'order' }), {
    steps: steps.slice(0, 2),
  });
  expect(debugged).toMatchObject({ ok: true, result: { status: 'paused', stepId: 'order', url: `${site.origin}/shop` } });
  expect(await page.evaluate(() => qiwu.browser.busyState())).toMatchObject({ skill: true, agent: false });
  expect(await page.evaluate(() => qiwu.browser.debugStop())).toMatchObject({ result: { stopped: true } });
  const wrong = await page.evaluate(() => qiwu.browser.runSkillInWindow('no JSON'));
  expect(wrong.ok).toBe(false);
});
