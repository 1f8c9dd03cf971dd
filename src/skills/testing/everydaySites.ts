/*
 * Turns a table of small sites and taught steps into concurrent tests of whole runs. For each row
 * a server of its own serves the pages, a new test browser opens its root, and the steps run
 * there. Then the sentence that the user would read and the calls that reached the server below
 * /do/ are compared with the row. The builders produce markup and steps that fit each other:
 * `list` draws `li` elements with the name in a `b`, which `loop` and `read` look for.
 */
import { test } from 'vitest';
import type { SkillRunResult } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { verdictOf } from '../../../common/skill/verdict';
import { startSite } from '../../../tests/support/site';
import type { SkillRunOptions } from '../skillRun';
import type { setUpRunner } from './run';

// Small sites that behave as real ones do, and what was taught on them. Each row compares what the site's server received, and what the user is
// told, with what should have happened.

type Pages = Exclude<Parameters<typeof startSite>[0], (...args: never[]) => unknown>;
export interface EverydaySite {
  pages: Pages;
  steps: BrowserSkillStep[];
  /** The requests below /do/, in order. */
  received: string[];
  /** The verdict's title and reason. */
  told: string | RegExp;
  options?: SkillRunOptions;
  rows?: object[];
  also?(result: SkillRunResult): unknown;
}

/**
 * `what` is an expression that the page evaluates: `name` sends the value of that variable, while
 * a fixed word needs quotes of its own.
 */
export const send = (what: string) => `fetch('/do/' + ${what})`;
export const click = (id: string, text: string, more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  id,
  action: 'click',
  locator: { tag: 'button', text },
  waitForMs: 1500,
  ...more,
});
/**
 * Meant as the last argument of `click`. The spread there is shallow, so this locator replaces the
 * whole default one and must repeat the tag and text.
 */
export const inItem = (text: string) => ({ locator: { tag: 'button', text, scope: 'loopItem' as const } });
export const open = (url: string, more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  id: `open${url}`,
  action: 'navigate',
  url,
  ...more,
});
export const loop = (body: string[], more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  ...{ id: 'list', action: 'forEach', intent: '逐条处理', over: { css: 'li' }, waitForMs: 1500, body },
  ...more,
});
export const read: BrowserSkillStep = { id: 'read', action: 'extract', locator: { css: 'b' }, collectInto: 'seen', outputMode: 'variable' };
export const seen: BrowserSkillStep = { id: 'seen', action: 'assign', variable: 'result', sourceType: 'variable', sourceVariable: 'seen' };
/**
 * Reads the last trace entry, so the step whose value is wanted, such as `seen`, must come last.
 * An empty trace makes the parsing throw.
 */
export const resultOf = ({ runTrace }: SkillRunResult) => JSON.parse(String(runTrace.at(-1)?.valuePreview));
/**
 * `row` is pasted into a single-quoted string of the script, so `' + name + '` in it inserts the
 * item's name. Page code can change `names` and call `draw` again to show the new state.
 */
export const list = (names: string[], row: string, more = '') =>
  `<ul id=list></ul>${more}<script>let names = ${JSON.stringify(names)};
   const draw = () => { list.innerHTML = names.map(name => '<li><b>' + name + '</b>${row}</li>').join(''); }; draw();</script>`;
/**
 * `counted(9, 2)` gives 单号0009 and 单号0010.
 */
export const counted = (from: number, count: number) =>
  Array.from({ length: count }, (_, at) => `单号${String(from + at).padStart(4, '0')}`);

/** Several runs share the processor, which may be slow. */
const slowTestMs = 600_000;

/** Runs what was taught on each site. */
export const testEverydaySites = (setup: ReturnType<typeof setUpRunner>, sites: Record<string, EverydaySite>) =>
  test.concurrent.for(Object.entries(sites))('%s', { timeout: slowTestMs }, async ([, row], { expect }) => {
    const { pages, steps, received, told, options, rows: batchRows, also } = row;
    const site = await startSite({ '/': '', ...pages });
    try {
      const { run } = await setup.open(`${site.origin}/`);
      // The server's origin is known only once it has started, so rows hold paths and get the
      // origin here. This covers the top-level steps, not those in a loop's body.
      const placed = steps.map(step => (step.url ? { ...step, url: site.origin + step.url } : step));
      // With batch rows, the flow declares a required parameter `n`, which the rows have to
      // supply.
      const paramDefinitions = batchRows && { n: { required: true } };
      const spec = { params: { result: '' }, meta: { paramDefinitions }, ...(batchRows && { runtime: { batchRows } }) };
      const result = await run(placed, { captureSnapshots: false, domSnapshotPolicy: 'off', ...options }, spec);
      const { title, reason } = verdictOf(result);
      // Names arrive percent-encoded: a request for /do/%E5%BC%A0 counts as 张.
      const sent = () => site.requests.flatMap(request => (request.includes('/do/') ? [decodeURIComponent(request.split('/do/')[1])] : []));
      // A string must equal the whole sentence, while a pattern may match a part of it.
      expect([title, reason].filter(Boolean).join('：')).toEqual(typeof told === 'string' ? told : expect.stringMatching(told));
      // Polled, because a page's `fetch` may reach the server only after the run has ended.
      await expect.poll(sent).toEqual(received);
      also?.(result);
    } finally {
      await site.close();
    }
  });
