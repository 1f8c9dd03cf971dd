/*
 * Checks the rules that need no browser by calling them directly with tables of inputs and
 * expected results: step descriptions, condition comparison, list selection, the verdict on a
 * trace, batch counts, run ids and row labels. The trace cases build entries with `entry` and pass
 * them to `summarize`; the batch cases put `countRows` on top of such a summary through
 * `withBatch`. Both compare with toMatchObject, so a case lists just the fields it is about.
 */
import { expect, test } from 'vitest';
import { countRows, withBatch } from '../../common/skill/batch';
import type { SkillBatchItem, SkillRunStatus, TraceEntry } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { toBatchOutcome, withRowValues } from './batchRows';
import { compareConditionValue } from './conditions';
import { pickIndices } from './lists/loop';
import { progressIntent } from './progress';
import { summarize } from './records/summary';
import { taskRunId } from './runner';
import type { SkillRun } from './skillRun';
import { createConcealer } from './variables';

// A placeholder quoted in the intent gives way to generic words only if it equals the locator's
// own placeholder: 「姓名」 becomes 输入框, but 「别的」 stays. The role is compared without regard to case,
// and a text of 60 characters is cut to 48.
test.each<[Partial<BrowserSkillStep>, string]>([
  [{ action: 'click', intent: '点击「姓名」', locator: { role: 'TextBox', placeholder: '姓名' } }, '点击输入框'],
  [{ action: 'click', intent: '点击「别的」', locator: { role: 'textbox', placeholder: '姓名' } }, '点击「别的」'],
  [{ action: 'forEach', intent: '遍历「订单」所在列表' }, '批量操作「订单」所在列表'],
  [{ action: 'click', locator: { text: '长'.repeat(60) } }, `点击「${'长'.repeat(48)}」`],
  [{ action: 'check' }, '勾选/取消勾选'],
])('a step gets a readable description: %o', (step, words) => expect(progressIntent({ id: 's', action: 'click', ...step })).toBe(words));

// The table reads actual, operator, expected, but the function takes the operator last. Numbers
// compare as JavaScript converts them: undefined becomes NaN and fails both directions, while null
// becomes 0 and so is less than 3. A pattern that is no valid regular expression gives false
// instead of throwing, and an unknown operator holds even for undefined.
test.each<[unknown, string, unknown, boolean]>([
  [5, 'greaterThan', '3', true],
  ['5 items', 'greaterThan', '3', false],
  [undefined, 'greaterThan', '3', false],
  [undefined, 'lessThan', '3', false],
  [null, 'lessThan', '3', true],
  [2, 'equals', '2', true],
  ['abc', 'matches', '^A', false],
  ['abc', 'matches', '(', false],
  [[], 'empty', '', true],
  [{}, 'empty', '', false],
  ['0', 'truthy', '', true],
  [undefined, 'unheard-of', '', true],
])('%o %s %o', (actual, operator, expected, holds) => expect(compareConditionValue(actual, expected, operator)).toBe(holds));

// Steps count items from 1, while the result holds indices from 0, here into a list of 5.
test('which items of a list are taken', () => {
  const pick = (step: Partial<BrowserSkillStep>, only?: object) => pickIndices({ id: 'l', action: 'forEach', ...step }, 5, only);
  // Takes items 2 and 4, which are indices 1 and 3; the next, 6, lies past the end.
  expect(pick({ mode: 'stride', stride: 2, startIndex: 2 })).toEqual([1, 3]);
  // Item 9 doesn't exist and is dropped. Order and duplicates are kept, so 5, 1, 1 gives 4, 0, 0.
  expect(pick({ mode: 'nth', indexes: [5, 9, 1, 1] })).toEqual([4, 0, 0]);
  // The indexes in the third argument replace those of the step.
  expect(pick({ mode: 'nth', indexes: [5] }, { indexes: [2] })).toEqual([1]);
  expect(pick({ mode: 'any' })).toEqual([0, 1, 2, 3, 4]);
});

const entry = (more: Partial<TraceEntry> = {}): TraceEntry => ({ stepId: 's', action: 'click', path: 'fast', ok: true, ...more });
const failed = entry({ ok: false });
const setAlready = entry({ skipped: true, reason: 'already-in-target-state' });
/**
 * `ok` stays true here: an outcome that wasn't seen is a matter for confirmation, not a failed
 * step.
 */
const unconfirmed = entry({ action: 'verify', outcomeReached: false, needsConfirmation: true });
// A loop's own entry isn't counted as a step, so two children give fastSteps 2. A nested list that
// was recovered adds nothing to processedItems: 1 and 1 stay 1. An unseen message is excused only
// if the other entries merely navigated or found their target state already set; one real click
// brings the confirmation back.
test.each<[string, TraceEntry[], object]>([
  [
    'a tolerated failure does not count as one',
    [entry({ ok: false, failurePolicy: 'continue' })],
    { status: 'success', continuedSteps: 1, failedSteps: 0 },
  ],
  ['one of three', [entry(), failed, entry()], { status: 'partial', fastSteps: 3, failedSteps: 1 }],
  ['the only one', [failed], { status: 'failed' }],
  [
    'an outcome that was not observed needs confirmation',
    [entry({ action: 'verify', ok: false, outcomeReached: false })],
    { status: 'needs_confirmation', failedSteps: 0 },
  ],
  [
    'a switch that was on already brings no message',
    [entry({ action: 'navigate' }), setAlready, unconfirmed],
    { status: 'success', outcome: { reached: true, note: '' } },
  ],
  ['a message is still expected of what was done besides', [setAlready, entry(), unconfirmed], { status: 'needs_confirmation' }],
  ['a disabled check needs no confirmation', [entry({ action: 'verify', path: 'skipped', skipped: true })], { status: 'success' }],
  [
    'a loop counts by its steps',
    [entry({ action: 'forEach', items: 2, children: [entry(), entry()] })],
    { fastSteps: 2, outcome: { processedItems: 2 } },
  ],
  [
    'a recovered list is not counted twice',
    [entry({ action: 'forEach', items: 1, children: [entry({ action: 'forEach', path: 'recovered', items: 1 }), entry()] })],
    { outcome: { processedItems: 1 } },
  ],
])('summary: %s', (_case, trace, summary) => expect(summarize(trace)).toMatchObject(summary));

const row = (label: string, more: Partial<SkillBatchItem> = {}) => ({ label, ok: true, ...more }) as SkillBatchItem;
const unsure = (label: string) => row(label, { unconfirmed: true, note: '请核对' });
const lost = row('己', { ok: false });
const left = row('庚', { ok: false, notBegun: true });
// Rows with the same note share one mention, which names at most three of them and then gives the
// total. Rows that were not begun are counted apart from failures, yet also make the batch
// partial.
test.each<[string, SkillBatchItem[], SkillRunStatus, string]>([
  ['all done', [row('甲'), row('乙')], 'success', '2 条全部执行成功'],
  ['some await confirmation', [row('甲'), unsure('乙')], 'needs_confirmation', '1 条成功，1 条待确认；乙：请核对'],
  ['all await confirmation', ['甲', '乙', '丙', '丁'].map(unsure), 'needs_confirmation', '4 条待确认；甲、乙、丙 等 4 条：请核对'],
  ['one awaits confirmation, the other failed', [unsure('甲'), lost], 'partial', '1 条待确认，1 条失败；甲：请核对'],
  ['stopped', [row('甲'), unsure('乙'), left], 'partial', '1 条成功，1 条待确认，1 条没有执行；乙：请核对'],
  [
    'a done row has skipped failures',
    [row('甲', { note: '第 2 条：没有打印' }), lost],
    'partial',
    '1 条成功，1 条失败；甲：第 2 条：没有打印',
  ],
  ['none done', [lost], 'failed', '0 条成功，1 条失败'],
])('batch: %s', (_case, rows, status, note) => {
  // The trace beneath is one successful step, so any other status comes from the rows alone.
  expect(withBatch(summarize([entry()]), countRows(rows))).toMatchObject({ status, outcome: { note } });
});

test('a run’s name is a valid folder name', () => {
  // The slash, the space and the ä each become an underscore.
  expect(taskRunId('task/1 ä', 1)).toBe('browser-run-task_1__');
  expect(taskRunId('x'.repeat(150), 1)).toHaveLength('browser-run-'.length + 100);
  expect(taskRunId('', 7)).toMatch(/^browser-run-\d+-7$/);
});

// Both rows have the same shop, so `who` supplies the label.
test('the rows of a batch are named by what tells them apart, and only the history keeps the values of failed ones', () => {
  const rows = [
    { shop: '总店', who: '林茶语', pin: '1234' },
    { shop: '总店', who: '陈清', pin: '5678', note: '密码 1234' },
  ];
  const paramDefinitions = { shop: {}, who: { stepId: 's2' }, note: {}, pin: { secret: true } };
  const spec = { meta: { paramDefinitions }, runtime: { batchRows: rows }, steps: [] };
  const conceal = createConcealer(rows[0], new Set(['pin']));
  // Both pins must be known to the concealer, because a row can quote the secret of another one,
  // as the second row's note does.
  conceal.learn(rows[1]);
  const run = { id: 'run-1', flow: { spec }, conceal } as unknown as SkillRun;
  const items = [
    { index: 1, ok: true },
    { index: 2, ok: false },
  ] as SkillBatchItem[];
  const batch = toBatchOutcome(items, run);
  expect(batch.items).toEqual([
    { id: 'run-1#1', index: 1, ok: true, label: '林茶语' },
    { id: 'run-1#2', index: 2, ok: false, label: '陈清' },
  ]);
  const stored = withRowValues(batch, run);
  // The note of the failed row contains the first row's pin and is stored empty; the field `pin`
  // is left out altogether.
  expect(stored.items.map(({ values }) => values)).toEqual([undefined, { shop: '总店', who: '陈清', note: '' }]);
  expect(stored.stepIdByField).toEqual({ who: 's2' });
});
