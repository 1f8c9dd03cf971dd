/*
 * Runs whole flows against small local pages and checks control flow: branches, loops, sub-flows,
 * lists with several pages, pausing, stopping and batches. The order of steps is read from two
 * places, the nested run trace and a text that grows as steps run, which is either the variable
 * log or the page's #seen paragraph. The tests run concurrently and share one site, but the state
 * of a list lives in the page that each test opens for itself.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { verdictOf } from '../../common/skill/verdict';
import { type Site, startSite } from '../../tests/support/site';
import { setUpRunner } from './testing/run';

/** Paginated orders. Clicks on a row's button are recorded; `next` gives the page that follows `at`. */
const orders = (
  perPage: number,
  next: string,
) => `<ul id="list"></ul><button id="next" onclick="turn(${next})">下一页</button><p id="seen"></p><script>
  let at = 0;
  const row = name => '<li class="order"><b>' + name + '</b> <button onclick="seen.textContent += \\'' + name + ' \\'">处理</button></li>';
  const show = () => { list.innerHTML = Array.from({ length: ${perPage} }, (_, n) => row(at + '-' + (n + 1))).join(''); };
  const turn = to => {
    if (to === at) return;
    at = to;
    list.innerHTML = '';
    setTimeout(show, 200);
  };
  turn(1);</script>`;

let site: Site;
beforeAll(async () => {
  // On page 3 the next button of /orders asks for page 3 again, so turn returns early and nothing
  // changes. /circle goes from 2 back to 1 instead. /late shows its first rows only after /rows
  // has answered, which is delayed by 7000 ms.
  site = await startSite({
    '/': '<title>首页</title><p>当前余额 12 元</p>',
    '/orders': orders(2, 'Math.min(3, at + 1)'),
    '/framed': '<iframe src="/orders" width="700" height="400"></iframe>',
    '/circle': orders(1, 'at === 1 ? 2 : 1'),
    '/late': orders(2, 'Math.min(3, at + 1)').replace('turn(1);', "fetch('/rows').then(() => turn(1));"),
    '/rows': { delayMs: 7000 },
  });
});
afterAll(() => site.close());
const setup = setUpRunner();
vi.setConfig({ testTimeout: 600_000 }); // several runs share the processor

/**
 * The placeholder is filled when the step runs, so log grows by one piece per run of the step and
 * its final value spells out the order.
 */
const add = (id: string, by: string): BrowserSkillStep => ({ id, action: 'assign', variable: 'log', value: `{{log}}${by}` });
/**
 * A step with children becomes a pair of its id and their ids, so the expected nesting can be
 * written as plain arrays.
 */
const ids = (entries: TraceEntry[] = []): unknown[] => entries.map(({ stepId, children }) => (children ? [stepId, ids(children)] : stepId));
const log = (entries: TraceEntry[]) => entries.at(-1)?.valuePreview;

test.concurrent('branches, loops and sub-flows: which steps run, which blocks are exited, and what is kept', async () => {
  const { run } = await setup.open(site.origin);
  // Rounds one and two leave log at a and aa, so again skips b; round three makes it aaa and out
  // leaves the loop, again before b. The sub-flow appends its mark to its own log, and outputMap
  // hands aaa! back as got while the outer log stays aaa. Step c then builds aaa + c + aaa!.
  const result = await run(
    [
      {
        id: 'rounds',
        action: 'while',
        condition: { variable: 'log', operator: 'notEquals', value: 'never' },
        maxIterations: 3,
        body: ['a', 'leave', 'b'],
      },
      add('a', 'a'),
      { id: 'leave', action: 'if', condition: { variable: 'log', operator: 'endsWith', value: 'aaa' }, body: ['out'], elseBody: ['again'] },
      { id: 'out', action: 'break' },
      { id: 'again', action: 'continue' },
      add('b', 'b'),
      {
        id: 'sub',
        action: 'subflow',
        spec: { steps: [add('inner', '!'), { id: 'off', action: 'click', enabled: false }] },
        outputMap: { got: 'log' },
      },
      { id: 'page', action: 'if', text: '当前余额', body: ['c', 'gone'] },
      { ...add('c', 'c{{got}}') },
      { id: 'last', action: 'assign', variable: 'log', value: '{{log}}.', failurePolicy: 'continue' },
    ],
    {},
    { params: { log: '', got: '' } },
  );
  // Steps named in a body run only there, which is why a, leave and c are missing at the top
  // level. The disabled step off is still traced.
  expect(ids(result.runTrace)).toEqual([
    ['rounds', ['a', ['leave', ['again']], 'a', ['leave', ['again']], 'a', ['leave', ['out']]]],
    ['sub', ['inner', 'off']],
    ['page', ['c', 'gone']],
  ]);
  // No step has the id gone, so page fails and ends the run: last leaves no entry.
  expect(result.runTrace.map(({ ok }) => ok)).toEqual([true, true, false]);
  expect(result.runTrace[2].children).toMatchObject([{ valuePreview: '"aaacaaa!"' }, { action: 'missing', error: '引用的子步骤不存在' }]);
});

test.concurrent('endless loops are stopped, and so is a flow that calls itself', async () => {
  const { run } = await setup.open(site.origin);
  // Neither loop can end by itself: log only gains dots and is not going to equal x, and other
  // lists itself in its own body. The first has no maxIterations, so the 20 rounds are the default
  // limit. Its failurePolicy lets the run go on to self.
  const result = await run(
    [
      {
        id: 'rounds',
        action: 'while',
        condition: { variable: 'log', operator: 'notEquals', value: 'x' },
        body: ['a'],
        failurePolicy: 'continue',
      },
      add('a', '.'),
      { id: 'self', action: 'if', url: site.origin, body: ['other'] },
      { id: 'other', action: 'if', url: site.origin, body: ['other'] },
    ],
    { captureSnapshots: false, domSnapshotPolicy: 'off' }, // these would be captured at each of the 50 levels
    { params: { log: '' } },
  );
  expect(result.runTrace[0]).toMatchObject({ ok: false, iterations: 20, error: '条件循环达到最大次数，已安全停止' });
  expect(result.runTrace[1]).toMatchObject({ stepId: 'self', ok: false });
});

/**
 * Each row has a button with this text; the scope limits the click to the row being handled.
 */
const handle: BrowserSkillStep = { id: 'handle', action: 'click', locator: { text: '处理', scope: 'loopItem' } };
const list = (more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  id: 'list',
  action: 'forEach',
  over: { css: '.order' },
  until: { next: { css: '#next' } },
  body: ['handle'],
  waitForMs: 1000,
  ...more,
});

test.concurrent('a list is iterated across its pages, every item once and in order', async () => {
  const { run, browser } = await setup.open(`${site.origin}/orders`);
  const result = await run([list(), handle]);
  expect(await browser.see('seen.textContent')).toBe('1-1 1-2 2-1 2-2 3-1 3-2 ');
  expect(result).toMatchObject({ status: 'success', summary: { outcome: { processedItems: 6 } } });
  // The click on next at page 3 changes nothing, and that counts as the normal end of the list,
  // not as a failure.
  expect(result.runTrace[0].children?.at(-1)).toMatchObject({ path: 'guard', ok: true, reason: 'page-not-changed' });
});

test.concurrent('a list in a frame is iterated too', async () => {
  const { run, browser } = await setup.open(`${site.origin}/framed`);
  // The locator of the list itself names no frame; only the next button and the button in the row
  // do.
  const frame = { inFrame: true, frameUrl: `${site.origin}/orders` };
  const inFrame = { ...handle, locator: { ...handle.locator, ...frame } };
  // Page 2 is where the run starts, not the only page it handles: pages 2 and 3 give 4 items.
  const result = await run([list({ until: { next: { css: '#next', ...frame } } }), inFrame], { only: { page: 2 } });
  expect(await browser.see('frames[0].seen.textContent')).toBe('2-1 2-2 3-1 3-2 ');
  expect(result).toMatchObject({ status: 'success', summary: { outcome: { processedItems: 4 } } });
});

// The columns are title, path, changes to the list step, chosen items, text in #seen and trace
// entry. On /circle the return to page 1 ends the loop before 1-1 is clicked again. In the failing
// case handle has already clicked 1-1 when lost finds no target, so the item still shows up in
// #seen.
test.concurrent.each<[string, string, Partial<BrowserSkillStep>, object, string, object]>([
  ['chosen items stay on their page', '/orders', {}, { page: 2, indexes: [2] }, '2-2 ', { ok: true }],
  ['repeating pages end the loop', '/circle', {}, {}, '1-1 2-1 ', { ok: true }],
  [
    'a lost list is found around the first target',
    '/orders',
    { over: { css: '.gone' }, mode: 'nth', indexes: [1] },
    {},
    '1-1 ',
    { ok: true },
  ],
  ['a failing item ends the loop', '/orders', { body: ['handle', 'lost'] }, {}, '1-1 ', { ok: false, items: 1, reason: 'miss' }],
  ['break ends it after the item', '/orders', { body: ['handle', 'out'] }, {}, '1-1 ', { ok: true, items: 1 }],
])('%s', async (_behaviour, path, more, only, seen, entry) => {
  const { run, browser } = await setup.open(site.origin + path);
  const step = list(more);
  const lost: BrowserSkillStep = { id: 'lost', action: 'click', locator: { text: '没有', scope: 'loopItem' }, waitForMs: 1000 };
  const leave: BrowserSkillStep = { id: 'out', action: 'if', condition: { variable: 'loopIndex', value: '1' }, body: ['end'] };
  // Only steps that the body names are passed on. An unused one would run by itself after the list
  // and add a second trace entry, while one is expected.
  const body = [handle, lost, leave].filter(({ id }) => step.body?.includes(id));
  const { runTrace } = await run([step, ...body, ...(body.includes(leave) ? [{ id: 'end', action: 'break' } as const] : [])], { only });

  expect(await browser.see('seen.textContent')).toBe(seen);
  expect(runTrace).toMatchObject([entry]);
});

// Each case pauses the run at item 1-1, changes the page as a user might, and resumes. After
// turn(2) the second row is 2-2, but the run was due to handle 1-2, so it stops. An emptied page
// is a failure while the next button still works, and a result to confirm once that button is
// disabled. Loading /late starts a new document, so its #seen lacks 1-1.
test.concurrent.each([
  ['goes on with the next item', 'undefined', '1-1 1-2 2-1 2-2 3-1 3-2 ', '执行完成'],
  ['leaves out the item that its user has dealt with', 'list.lastChild.remove()', '1-1 2-1 2-2 3-1 3-2 ', '执行完成'],
  [
    'takes no other item for the next one, after its page was turned',
    'turn(2)',
    '1-1 ',
    '部分任务已完成：步骤「批量操作」执行失败：第 2 条：暂停期间列表变了，已找不到要处理的这一条，没有继续',
  ],
  [
    'tells what is left, and that it goes no further, once its user has emptied the page',
    "list.innerHTML = ''",
    '1-1 ',
    '部分任务已完成：步骤「批量操作」执行失败：本页还有 1 条没有处理：网页上已经找不到，没有继续翻页',
  ],
  [
    'asks to look at what its user has finished, once that was all',
    "list.innerHTML = '<li>暂无数据'; next.disabled = true",
    '1-1 ',
    '成果待确认：“批量操作”可能没有成功（暂停期间列表空了，剩下的 1 条没有再处理），请人工确认',
  ],
  ['waits for a list that its user has loaded again', '/late', '1-2 2-1 2-2 3-1 3-2 ', '执行完成'],
])('a run that is paused within a list %s', async (_behaviour, meanwhile, seen, told) => {
  const { runner, browser, run } = await setup.open(`${site.origin}/orders`);
  async function pause() {
    // The run reads the item when it pauses; these questions are answered after that.
    for (let round = 0; round < 3; round++) await runner.probeLocator({ css: 'li' });
    // A path is loaded as a new page, anything else runs as a script in the current one. Resuming
    // before this is done would let the run see the old list.
    await (meanwhile.startsWith('/') ? browser.page().loadURL(site.origin + meanwhile) : browser.see(meanwhile));
    runner.resume();
  }
  const result = await run([list(), handle], {
    onProgress({ stage, page, item }) {
      // The check for page 1 and item 1 keeps the run from being paused again at later items.
      if (stage === 'foreach-step' && page === 1 && item === 1) runner.pause();
      if (stage === 'paused') void pause();
    },
  });
  const { title, reason } = verdictOf(result);
  expect([await browser.see('seen.textContent'), [title, reason].filter(Boolean).join('：')]).toEqual([seen, told]);
});

test.concurrent('a run that is stopped within a list tells how far it has come', async () => {
  const { runner, run } = await setup.open(`${site.origin}/orders`);
  const result = await run([list(), handle], {
    // The iteration counts on across pages, so with two rows per page the third is 2-1.
    onProgress: ({ stage, iteration }) => void (stage === 'foreach-item' && iteration === 3 && runner.stop()),
  });
  expect(result).toMatchObject({ status: 'stopped', error: '技能执行已停止：列表处理到第 3 条' });
});

test.concurrent('a batch runs the flow for each row, and a failed row leaves the others alone', async () => {
  const { run, browser, events } = await setup.open(site.origin);
  // The null row is dropped, leaving three. Row b replaces the default text 余额 with 没有, which the
  // page does not show, so it fails at its third step with two completed.
  const rows = [{ who: 'a', log: '' }, { who: 'b', text: '没有' }, null, { who: 'c' }];
  const result = await run(
    [
      add('note', '{{who}}'),
      { id: 'open', action: 'tab', command: 'new', url: site.origin },
      { id: 'see', action: 'verify', expectText: '{{text}}', timeoutMs: 500 },
      add('more', '+'),
    ],
    {},
    { params: { log: '', text: '余额' }, runtime: { batchRows: rows } },
  );
  expect(result).toMatchObject({
    status: 'partial',
    summary: { outcome: { note: '2 条成功，1 条失败', succeededItems: 2 } },
    batch: {
      total: 3,
      succeeded: 2,
      failed: 1,
      items: [{ ok: true }, { ok: false, error: '成果验证未通过', completedSteps: 2 }, { ok: true }],
    },
  });
  // The last row brings no log of its own and starts from the empty default again; text left by
  // earlier rows would show up before c.
  expect(log(result.runTrace)).toBe('"c+"');
  // Progress counts steps over the whole batch: 3 rows of 4 steps make 12, and the rows begin at
  // 1, 5 and 9.
  expect(events.filter(({ stage }) => stage === 'batch-item').map(({ index, total }) => [index, total])).toEqual(
    [1, 5, 9].map(at => [at, 12]),
  );
  // Three rows open a tab each, yet just two tabs are left in the end.
  expect(browser.facade.listAutomationTabs()).toHaveLength(2);
});

test.concurrent('a branch in a list loop tests the record just read, and acts on the item it came from', async () => {
  const { run } = await setup.open(`${site.origin}/orders`);
  const inItem = { scope: 'loopItem' } as const;
  // The record's number lets 1-2, 2-2 and 3-2 through second. Then late looks for 1-2 within the
  // current row only, which rules out that row and leaves 2-2 and 3-2 to be pressed. Searched in
  // the whole page, 1-2 would also be found from row 1-1. The step seen is in no body, so it runs
  // once after the list.
  const result = await run([
    { id: 'rows', action: 'forEach', over: { css: 'li.order' }, until: { next: { text: '下一页' } }, body: ['read', 'second'] },
    { id: 'read', action: 'extractRecord', outputMode: 'variable', fields: [{ name: '单号', locator: { css: 'b', ...inItem } }] },
    { id: 'second', action: 'if', condition: { variable: 'currentRecord.单号', operator: 'endsWith', value: '-2' }, body: ['late'] },
    { id: 'late', action: 'if', condition: { locator: { tag: 'b', text: '1-2', ...inItem }, operator: 'notExists' }, body: ['press'] },
    { id: 'press', action: 'click', locator: { text: '处理', ...inItem } },
    { id: 'seen', action: 'extract', outputMode: 'variable', locator: { css: '#seen' }, into: 'seen' },
  ]);
  expect(result.runTrace.at(-1)?.value).toBe('2-2 3-2');
});
