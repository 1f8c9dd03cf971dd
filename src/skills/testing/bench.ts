/*
 * Times the skill runner clicking and typing on one generated form, then Playwright doing the same
 * on the same page. The runner sees the Playwright page as Electron web contents: an object whose
 * scripts and debugger commands go through a CDP session, handed over by a stub browser. Its
 * broadcasts serve as the clock, a step's first `step` event starting the time and `trace-entry`
 * ending it. The result holds the medians for each action, the runner's without the waits that it
 * has to observe.
 */
import { EventEmitter } from 'node:events';
import { tmpdir } from 'node:os';
import type { WebContents } from 'electron';
import type { Page } from 'playwright';
import type { SkillRunResult } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import type { BrowserViewFacade } from '../../browser';
import { createSkillRunner } from '../runner';
import type { StepServices } from '../steps/services';
import { waitMs } from '../waitTimes';
import { createPlainRecords } from './plainRecords';

/** How long a target must stay in place before it is used. A click after typing also waits for what the page does then. */
const prescribedMs = { input: waitMs.stableTarget, click: waitMs.suggestions };
/**
 * Each action gets eight durations. `median` then takes index 4 of the sorted values, the upper of
 * the two in the middle.
 */
const rounds = 8;
/**
 * Each of the 300 rows adds five elements, so a target has to be found among more than 1500.
 */
const form = `<!doctype html><title>0</title><input placeholder="姓名"><button onclick="document.title++">保存</button>
  <table>${'<tr><td>合同<td>甲方<td><a href="#">查看</a>'.repeat(300)}</table>`;

/** Measures the overhead of clicking and typing in a replay, beyond the required waits, and compares it with Playwright. */
export async function measureSteps(page: Page) {
  await page.setContent(form);
  // Evaluate as a desktop runtime does; Playwright's own `evaluate` inspects the script first.
  const session = await page.context().newCDPSession(page);
  // `awaitPromise` and `returnByValue` make the answer the settled plain value, not a handle to an
  // object in the page.
  const executeJavaScript = async (expression: string) =>
    (await session.send('Runtime.evaluate', { expression, userGesture: true, awaitPromise: true, returnByValue: true })).result.value;
  const contents = Object.assign(new EventEmitter(), {
    id: 1,
    // With these fixed answers the wait for a document before each operation ends on its first
    // look.
    isDestroyed: () => false,
    isLoading: () => false,
    isWaitingForResponse: () => false,
    isLoadingMainFrame: () => false,
    getURL: () => page.url(),
    mainFrame: { executeJavaScript, framesInSubtree: [] },
    debugger: Object.assign(new EventEmitter(), {
      isAttached: () => true,
      sendCommand: (method: Parameters<typeof session.send>[0], params?: object) => session.send(method, params),
    }),
  }) as unknown as WebContents;
  const browser = {
    getActiveWebContents: () => contents,
    // Without tabs, the steps that switch, reset or close tabs find none to work on.
    listAutomationTabs: () => [],
    lockFitWidth: () => true,
  } as unknown as BrowserViewFacade;
  const began = new Map<string, number>();
  const times = new Map<string, number[]>();
  const runner = createSkillRunner({
    browser,
    createAgent: () => ({ runTask: async () => {}, stopTask() {}, isMainWindowProgressVisible: () => false, migrateToWebContents() {} }),
    records: createPlainRecords(tmpdir()),
    store: { getState: () => ({}) },
    llmProxyBaseUrl: () => '',
    trustedAccess: { assertTrusted() {}, refuse: () => undefined },
    answerDialogs: () => ({ follow() {}, take: () => [], questions: () => 0, leave: async () => () => {}, waitedMs: () => 0, end() {} }),
    log() {},
    // the measured steps need no others
    steps: { downloads: { keepOthers: () => ({ hasBegun: false, finish: async () => [], dispose() {} }) } } as unknown as StepServices,
    broadcast({ stage, stepId, action }) {
      const id = String(stepId);
      // Only the first event of a step id counts, so a later one can't restart its clock.
      if (stage === 'step' && !began.has(id)) began.set(id, performance.now());
      if (stage === 'trace-entry') times.set(String(action), [...(times.get(String(action)) ?? []), performance.now() - began.get(id)!]);
    },
  });
  // Flattened, the order is input-0, click-0, input-1 and so on. The typed value differs in each
  // round, so typing always has something to change.
  const steps = Array.from({ length: rounds }, (_, round): BrowserSkillStep[] => [
    { id: `input-${round}`, action: 'input', locator: { placeholder: '姓名' }, value: `张三${round}` },
    { id: `click-${round}`, action: 'click', locator: { text: '保存', tag: 'button' } },
  ]).flat();
  const result: SkillRunResult = JSON.parse(await runner.run({ steps }));
  if (!result.ok) throw new Error(result.error);

  const playwright = { input: [] as number[], click: [] as number[] };
  const timed = async (into: number[], work: () => Promise<unknown>) => {
    const started = performance.now();
    await work();
    into.push(performance.now() - started);
  };
  // The field still holds the runner's last value, 张三7, when Playwright begins with 张三0.
  for (let round = 0; round < rounds; round++) {
    await timed(playwright.input, () => page.getByPlaceholder('姓名').fill(`张三${round}`));
    await timed(playwright.click, () => page.getByRole('button', { name: '保存' }).click());
  }
  // A median of 500 ms with 400 ms prescribed would give 100. Nothing is deducted from
  // Playwright's times.
  return (['input', 'click'] as const).map(action => ({
    action,
    beyondMs: median(times.get(action)!) - prescribedMs[action],
    playwrightMs: median(playwright[action]),
  }));
}

const median = (values: number[]) => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)];
