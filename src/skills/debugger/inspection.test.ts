/*
 * Drives probeWorkflow in a real browser against a small local site, through its read-only, live
 * and offline modes. One flow serves the first and last tests, and its locators give different
 * results depending on which page is open, so the order of probes and navigations within a test
 * matters.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../common/skill/spec';
import { type Site, startSite } from '../../../tests/support/site';
import { createPlainRecords } from '../testing/plainRecords';
import { setUpRunner } from '../testing/run';
import { createInspection } from './inspection';

let site: Site;
beforeAll(async () => {
  site = await startSite({
    '/': '<title>0</title><button onclick="document.title++">加一</button><button>重复</button><button>重复</button>',
    '/two': '<table><tr><td>甲<td><a>查看</a><tr><td>乙<td><a>查看</a></table>',
    '/slow': '<button onclick="setTimeout(() => document.body.append(document.createElement(`hr`), `已加载`), 1500)">加载</button>',
  });
});
afterAll(() => site.close());
const setup = setUpRunner();

/**
 * A function, because site.origin exists only after beforeAll has run. The two 查看 links on /two
 * differ only by their row, so the last step needs its 乙 anchor to be unique.
 */
const flow = (): BrowserSkillSpec => ({
  steps: [
    { id: 'plus', action: 'click', locator: { text: '加一' } },
    { id: 'twins', action: 'drag', from: { text: '加一' }, to: { text: '重复' } },
    { id: 'none', action: 'wait' },
    { id: 'off', action: 'click', enabled: false, locator: { text: '加一' } },
    { id: 'go', action: 'navigate', url: `${site.origin}/two` },
    {
      id: 'see',
      action: 'click',
      locator: { text: '查看', anchors: [{ relation: 'sameRow', maxDistance: 24, locator: { text: '乙' } as never }] },
    },
  ],
});

test('locators are checked without touching the page, on one page or across navigations, or during a real run', async () => {
  const { runner, browser } = await setup.open(site.origin);
  const { probeWorkflow } = createInspection({
    main: runner.main,
    browser: browser.facade,
    records: createPlainRecords(setup.folder),
    log() {},
  });
  const statuses = (report: Awaited<ReturnType<typeof probeWorkflow>>) => report.steps.map(({ status }) => status);

  const here = await probeWorkflow(flow());
  // The step plus is unique, twins is ambiguous, none and go are not applicable, off is skipped,
  // and see misses because /two was never opened.
  expect(here).toMatchObject({
    mode: 'read-only-current-page',
    summary: { unique: 1, ambiguous: 1, 'not-applicable': 2, skipped: 1, miss: 1 },
  });
  // One source match plus two target matches give 3, and the worse of the two statuses stands for
  // the step.
  expect(here.steps[1]).toMatchObject({
    count: 3,
    probes: [
      { part: 'source', status: 'unique' },
      { part: 'target', status: 'ambiguous', count: 2 },
    ],
  });
  // A click on 加一 would have raised the title to 1, so this shows that probing pressed nothing.
  expect(await browser.see('document.title')).toBe('0');

  const along = await probeWorkflow(flow(), { navigatePages: true });
  expect(statuses(along).slice(4)).toEqual(['navigated', 'unique']);

  // The previous probe left the browser on /two, which has no 加一 button.
  await browser.facade.navigateActiveOrNew(site.origin);
  const live = await probeWorkflow(flow(), { executeSteps: true });
  expect(live).toMatchObject({ mode: 'live-step-by-step', execution: { status: 'success' } });
  // In a live run the disabled step is checked too, hence its unique. The navigate step has no
  // locator to check, but it does run: the last step is unique only on /two.
  expect(statuses(live)).toEqual(['unique', 'ambiguous', 'not-applicable', 'unique', 'not-applicable', 'unique']);
});

test('an element that appears shortly after a step is found before the next step', async () => {
  const { runner, browser } = await setup.open(`${site.origin}/slow`);
  const records = createPlainRecords(setup.folder);
  const { probeWorkflow } = createInspection({ main: runner.main, browser: browser.facade, records, log() {} });
  // The hr arrives 1500 ms after the click, so the check before the second step finds nothing at
  // first and has to ask again.
  const steps: BrowserSkillStep[] = [
    { id: 'load', action: 'click', locator: { text: '加载' } },
    { id: 'loaded', action: 'waitFor', condition: { locator: { css: 'hr' } } },
  ];
  expect(await probeWorkflow({ steps }, { executeSteps: true })).toMatchObject({ summary: { unique: 2 } });
});

test('a past run is inspected in its saved pages', async () => {
  const { runner, browser } = await setup.open(site.origin);
  const localPath = join(setup.folder, 'kept.dom.json.gz');
  const html =
    '<table><tr><td>甲</td><td><a id="x">查看</a></td></tr><tr><td><span>乙</span></td><td><a id="y">查看</a></td></tr></table><p>加一</p>';
  // No step in the flow has the ID other, so each lookup falls back to this snapshot. The frame
  // with an error and no html must not spoil the matches from the first.
  writeFileSync(
    localPath,
    gzipSync(
      JSON.stringify({
        stepId: 'other',
        frames: [
          { url: 'kept', html },
          { url: 'gone', error: 'x' },
        ],
      }),
    ),
  );
  const records = {
    ...createPlainRecords(setup.folder),
    // The snapshot hangs on a child entry, so it is found only if the trace is searched
    // recursively.
    listLocalRuns: ({ localRunId }: Record<string, unknown> = {}) =>
      localRunId === 'run' ? [{ runTrace: [{ stepId: 'a', children: [{ domSnapshots: [{ localPath }] }] }] } as never] : [],
  };
  const { probeWorkflow } = createInspection({ main: runner.main, browser: browser.facade, records, log() {} });
  const report = await probeWorkflow(flow(), { offlineRunId: 'run', executeSteps: true });
  // The past run wins although executeSteps is set. 加一 and the link beside 乙 are unique, while the
  // drag misses because the saved page has no 重复.
  expect(report).toMatchObject({ mode: 'offline-dom-snapshot', url: '', summary: { unique: 2, miss: 1 } });
  expect(report.steps.at(-1)?.probes?.[0].matches).toMatchObject([{ frameUrl: 'kept', tag: 'a', id: 'y' }]);
  await expect(probeWorkflow(flow(), { offlineRunId: 'none' })).rejects.toThrow('没有找到指定的本地执行记录');
});
