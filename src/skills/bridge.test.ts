import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import type { InvokeMethod } from '../../common/bridge/contract';
import { type Site, startSite } from '../../tests/support/site';
import type { RunWindows } from './bridge';
import { createSkills } from './index';
import { openTestBrowser, setUpRunner, testDeps } from './testRun';

let site: Site;
beforeAll(async () => {
  site = await startSite({ '/': '<button>保存</button>' });
});
afterAll(() => site.close());
const setup = setUpRunner();

/** The bridge as a page meets it, with windows that only note what they are told. */
async function connect() {
  const browser = await openTestBrowser(site.origin);
  const own = await openTestBrowser(site.origin);
  const told: [what: string, ...rest: unknown[]][] = [];
  const windows: RunWindows = {
    async openForTask(options) {
      told.push(['open', options]);
      return { browserViewFacade: own.facade };
    },
    updateProgress: ({ stage, taskId }) => void (stage === 'start' && told.push(['start', taskId])),
    finishTask: ({ taskId, status, message }) => told.push(['finish', taskId, status, message]),
    openInspection: async () => told.push(['inspect']),
    closeInspection: () => told.push(['close']),
  };
  const handlers = new Map<string, (...sent: unknown[]) => unknown>();
  const ipc = { handle: (method: { channel: string }, handler: never) => void handlers.set(method.channel, handler) };
  createSkills({ ...testDeps(setup.folder), browser: browser.facade, ipc: ipc as never, windows });
  return {
    told,
    call: async ({ channel }: InvokeMethod<never, never, unknown>, ...sent: unknown[]) => handlers.get(channel)?.(...sent),
    dispose: () => [browser, own].forEach(one => void one.dispose()),
  };
}

const flow = {
  meta: { name: '归档' },
  params: { path: 'x' },
  steps: [
    { id: 'open', action: 'navigate', url: '{{site}}/{{path}}', enabled: false },
    { id: 'a', action: 'wait' },
    { id: 'b', action: 'wait' },
  ],
};

test('a skill of the library runs in a window of its own, which learns who may manage it', async () => {
  const { call, told, dispose } = await connect();
  const specJson = JSON.stringify({ ...flow, meta: { ...flow.meta, startUrl: 'https://a.cn/{{path}}' } });
  const run = (canManageSkill: boolean) => call(browserBridge.runSkillInWindow as never, { specJson, skillId: 's1', canManageSkill });
  expect(await run(true)).toMatchObject({ ok: true, result: expect.stringContaining('"status":"success"') });
  const [[, opened], [, started], [, ended, status]] = told as [[string, { taskId: string }], [string, string], [string, string, string]];
  expect(opened).toMatchObject({ skillId: 's1', skillName: '归档', canManageSkill: true, initialUrl: 'https://a.cn/x', total: 3 });
  expect([started, ended, status]).toEqual([opened.taskId, opened.taskId, 'success']);

  told.length = 0;
  expect(await call(browserBridge.runSkillInWindow as never, '{')).toMatchObject({ ok: false });
  expect(await call(browserBridge.runSkillInWindow as never, { specJson: '{}' })).toEqual({
    ok: false,
    error: '技能内容无效（缺少 steps）',
  });
  expect(told).toEqual([]);
  expect(await call(browserBridge.skillStop as never)).toEqual({ ok: false });
  dispose();
});

test('the window of a debug session is told its end once', async () => {
  const { call, told, dispose } = await connect();
  expect(await call(browserBridge.debugStart as never, { spec: flow, breakBeforeStepId: 'b' })).toMatchObject({
    ok: true,
    result: { stepId: 'b' },
  });
  expect(await call(browserBridge.probeWorkflow as never, flow)).toMatchObject({ error: '当前正在执行或调试技能，请结束后再检查元素' });
  expect(await call(browserBridge.busyState as never)).toMatchObject({ skill: true, busy: true, progress: { stage: 'breakpoint' } });
  expect(await call(browserBridge.debugContinue as never)).toMatchObject({ ok: true, result: { status: 'completed' } });
  await vi.waitFor(async () => expect(await call(browserBridge.busyState as never)).toMatchObject({ skill: false, progress: null }));
  await call(browserBridge.debugStop as never);
  expect(told.filter(([what]) => what === 'finish')).toMatchObject([['finish', expect.stringMatching(/^local-debug-/), 'success', '']]);
  dispose();
});
