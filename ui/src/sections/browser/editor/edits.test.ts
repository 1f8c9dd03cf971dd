/*
 * Checks the editing functions without drawing a page: each edit takes a state and returns the
 * next one. Steps are stored as a flat list in which containers name their children by id, so most
 * tests compare the tree that flattenStepTree makes of it. The middle part follows what a step
 * keeps when its action or its element changes. The last test applies a long series of random
 * moves to a damaged tree and checks that no step is lost or shown twice.
 */
import { expect, test } from 'vitest';
import type { UiSnapshot } from '../../../../../common/locator';
import type { BrowserSkillStep, StepAction } from '../../../../../common/skill/spec';
import {
  addStep,
  changeAction,
  duplicateStep,
  type Edit,
  moveStepToTarget,
  removeStep,
  shiftStep,
  startEditing,
  withTarget,
  wrapStepInForEach,
} from './edits';
import { branchDropZones, branches, flattenStepTree } from './stepTree';

/**
 * The loop holds b and the condition, which holds c in its body and d in its else branch; a and e
 * stand at the top level.
 */
const steps: BrowserSkillStep[] = [
  { id: 'a', action: 'click' },
  { id: 'loop', action: 'forEach', body: ['b', 'if'] },
  { id: 'b', action: 'click' },
  { id: 'if', action: 'if', body: ['c'], elseBody: ['d'] },
  { id: 'c', action: 'click' },
  { id: 'd', action: 'click' },
  { id: 'e', action: 'click' },
];
const start = startEditing({ steps });
/**
 * The values are chosen to need tidying: the selector has spaces around it, the count is below 2,
 * and matchIndex and anchors must not reach the wrapped step.
 */
const list = { over: { css: ' tr ', desc: '' }, locator: { text: '复核', matchIndex: 2, anchors: [] }, count: 1 };

/** The tree as text: a dot for each level, "!" in an else branch, "+" for a new step. */
const outline = (shown: BrowserSkillStep[]) =>
  flattenStepTree(shown)
    .map(
      ({ step, depth, branch }) => '.'.repeat(depth) + (branch === 'elseBody' ? '!' : '') + (step.id.startsWith('step-') ? '+' : step.id),
    )
    .join(' ');
const unchanged = 'a loop .b .if ..c ..!d e';

// Each row gives a title, an edit and the outline expected after it. For shiftStep('a', 1) the
// neighbour is the loop, so a lands behind everything inside the loop, just before e.
test.each<[string, Edit, string]>([
  [
    'a step moves into an else branch',
    moveStepToTarget('a', { parentId: 'if', branch: 'elseBody', beforeId: 'd' }),
    'loop .b .if ..c ..!a ..!d e',
  ],
  ['a container moves with its steps', moveStepToTarget('if', { beforeId: 'a' }), 'if .c .!d a loop .b e'],
  ['a container never moves into itself', moveStepToTarget('loop', { parentId: 'if' }), unchanged],
  ['a loop has no else branch', moveStepToTarget('a', { parentId: 'loop', branch: 'elseBody' }), unchanged],
  ['a click holds no steps', moveStepToTarget('a', { parentId: 'e' }), unchanged],
  ['moving down skips a whole container', shiftStep('a', 1), 'loop .b .if ..c ..!d a e'],
  ['the first step of a branch cannot move up', shiftStep('b', -1), unchanged],
  ['a new step follows the selected one', addStep('wait'), 'a + loop .b .if ..c ..!d e'],
  ['a container is removed with its steps', removeStep('if'), 'a loop .b e'],
  ['a copy gets its own copies of the steps', duplicateStep('if'), 'a loop .b .if ..c ..!d .+ ..+ ..!+ e'],
  ['the steps of a removed branch are placed after the container', changeAction('if', 'while'), 'a loop .b .if ..c .d e'],
  ['all steps of a container that becomes a click are placed after it', changeAction('if', 'click'), 'a loop .b .if .c .d e'],
  ['the loop takes the position of the wrapped step', wrapStepInForEach('e', list), 'a loop .b .if ..c ..!d + .e'],
  ['a step in a loop is not wrapped in a second loop', wrapStepInForEach('b', list), unchanged],
  ['a step in a branch within a loop is not wrapped again either', wrapStepInForEach('c', list), unchanged],
])('%s', (_name, edit, expected) => {
  // All rows share this start state, so an edit that changed it in place would spoil the rows
  // after it.
  const before = structuredClone(start);
  expect(outline(edit(start).spec.steps)).toBe(expected);
  expect(start).toEqual(before);
});

/**
 * The old element shows in the title, the locator and the ui record, while waitForMs, retryCount
 * and failurePolicy are settings of the user. The tests below rely on this division.
 */
const recorded: BrowserSkillStep = {
  ...{ id: 'a', action: 'click', intent: '点击「保存」', waitForMs: 500, retryCount: 2, failurePolicy: 'ai' },
  locator: { tag: 'button', domText: '保存', css: '#save', xpath: '//a', matchPolicy: 'unique' },
  ui: { url: 'https://shop.example/list', caption: '甲', accepted: {}, doubleClick: true } as never,
};

test.each<[string, BrowserSkillStep[], StepAction]>([
  ['a typed text', [{ id: 'a', action: 'input', value: '{{name}}', clearFirst: false, ui: recorded.ui }], 'wait'],
  ['a recorded click', [recorded], 'hover'],
  [
    'the steps of both branches',
    [{ id: 'a', action: 'if', body: ['b'], elseBody: ['c', 'd'] }, ...steps.filter(({ id }) => /^[bcde]$/.test(id))],
    'click',
  ],
])('whoever looks at another action and goes back finds %s again', (_what, own, other) => {
  // The first change puts the old step into the before list. The change back finds it there by id
  // and action and starts from it.
  const looked = changeAction('a', other)(startEditing({ steps: own }));
  expect(looked.spec.steps[0]).not.toHaveProperty('ui');
  // In the row with branches, the change to a click has moved b, c and d out behind the step, so
  // going back must also return them to their branches.
  expect(changeAction('a', own[0].action)(looked).spec.steps).toMatchObject(own);
});

test('a step with another element keeps its settings, but nothing that describes the old element', () => {
  const { waitForMs, retryCount, failurePolicy } = recorded;
  const settings = { waitForMs, retryCount, failurePolicy };
  const other = { tag: 'a', text: '提交', css: '#submit', xpath: '//b' };
  const around = { url: 'https://shop.example/edit', caption: '乙' } as UiSnapshot;
  // The double click is dropped because the tag changes from button to a, and matchPolicy goes
  // with the old locator.
  expect({ ...recorded, ...withTarget(recorded, other, around) }).toEqual({
    ...{ id: 'a', action: 'click', intent: '点击「提交」', ...settings, locator: other, ui: around },
  });
  // The old name 甲 comes from the caption of the recording, and the new target has only a
  // selector, so the new caption 乙 takes its place.
  expect(withTarget({ ...recorded, intent: '在「甲」填入内容' }, { css: '#other' }, around)).toMatchObject({ intent: '在「乙」填入内容' });
  const ticked = { ...recorded, locator: { css: '#agree', toggle: true, wantChecked: true } };
  const box = { ...around, inputType: 'checkbox' };
  const terms = { tag: 'input', css: '#terms', text: 'on', labelText: '条款' };
  // For an input the title takes the label 条款, since the text 'on' is only what the box holds. The
  // wanted state is carried over because the new element is a checkbox too.
  expect(withTarget({ ...ticked, intent: '勾选「agree」' }, terms, box)).toMatchObject({
    ...{ intent: '勾选「条款」', locator: { ...terms, toggle: true, wantChecked: true } },
  });
  // Here the new element is no checkbox, so toggle and wantChecked are left behind.
  expect(withTarget(ticked, other, around).locator).toEqual(other);
  const first = { ...recorded.locator, matchPolicy: 'first' as const };
  // With the same css and xpath it counts as the same element, so only the locator is replaced and
  // the title and recording stay.
  expect({ ...recorded, ...withTarget(recorded, first) }).toEqual({ ...recorded, locator: first });
  // The quoted name 财务 appears nowhere in the recording, so it is the user's own wording and
  // stays. With no new surroundings given, only the address and the double click remain of the ui
  // record.
  const named = { ...recorded, intent: '在「财务」中保存' };
  expect(withTarget(named, { ...other, tag: 'button' })).toEqual({
    intent: named.intent,
    locator: { ...other, tag: 'button' },
    ui: { url: recorded.ui?.url, doubleClick: true },
  });
  // The locator does not hold the text that is read, so the old name is found in the sibling
  // marked as the target.
  const read = {
    id: 'a',
    action: 'extract',
    intent: '数据采集「单2」',
    ui: { siblings: [{ text: '单2', isTarget: true }] } as never,
  } as const;
  expect(withTarget(read, { css: 'p', sampleText: '合计' }, around)).toMatchObject({ intent: '数据采集「合计」' });

  const { spec } = wrapStepInForEach('a', list, around)(startEditing({ steps: [recorded] }));
  expect(spec.steps).toMatchObject([{ intent: '按顺序处理点击「复核」' }, { intent: '点击「复核」', ...settings }]);
  // The caption is left out within a list, where it could be the name of a single record.
  expect(spec.steps[1].ui).toEqual({ url: around.url });
});

test('the loop around a wrapped step takes the list, and the step looks within each item', () => {
  // Step b is already a direct child of the loop, so the loop gets the list and no second one is
  // made.
  const { spec, selectedId, notice } = wrapStepInForEach('b', list)(start);
  expect([spec.steps[1].over?.css, selectedId]).toEqual(['tr', 'loop']);
  expect(spec.steps[2].locator).toEqual({ text: '复核', scope: 'loopItem', matchPolicy: 'unique' });
  // The count of 1 is raised to 2.
  expect(notice).toContain('处理 2 个元素');
  expect(wrapStepInForEach('gone', list)(start)).toMatchObject({ spec: start.spec, error: expect.stringContaining('已被删除') });
});

test('branches that end at one row stack their zones, the deepest first', () => {
  const zones = branchDropZones(flattenStepTree(steps));
  const names = (id: string) => zones.get(id)?.map(({ container, branch }) => `${container.step.id}:${branch}`);
  // Row d ends the else branch and also the body of the loop around it, so it carries both zones,
  // the inner one first.
  expect([names('c'), names('d')]).toEqual([['if:body'], ['if:elseBody', 'loop:body']]);
});

test('no sequence of moves loses or doubles a step, even among circular and missing references', () => {
  // Here x and y contain each other, one child does not exist, and c is claimed by two containers.
  const circle: BrowserSkillStep[] = [
    { id: 'x', action: 'while', body: ['y', 'missing'] },
    { id: 'y', action: 'if', body: ['x'], elseBody: ['c'] },
  ];
  let state = startEditing({ steps: [...steps, ...circle] });
  const ids = state.spec.steps.map(({ id }) => id).sort();
  // A fixed seed makes each run repeat the same moves, so a failure can be reproduced. The first
  // pick computes 7 * 48271 = 337897, and the remainder by 6 is 1, which gives the parent 'loop'.
  let seed = 7;
  const any = <Item>(items: Item[]) => items[(seed = (seed * 48_271) % 2_147_483_647) % items.length];
  for (let round = 0; round < 2000; round++) {
    // Many of these targets are impossible, such as the click a as a parent or a beforeId from
    // another branch; the edits have to cope with them.
    const target = { parentId: any(['', 'loop', 'if', 'x', 'y', 'a']), branch: any(branches), beforeId: any(ids) };
    state = any([moveStepToTarget(any(ids), target), shiftStep(any(ids), any<-1 | 1>([-1, 1]))])(state);
    expect(state.spec.steps.map(({ id }) => id).sort()).toEqual(ids);
    // The list above may be complete while the tree is not, so each step must also appear in the
    // tree exactly as often as in the list.
    expect(flattenStepTree(state.spec.steps)).toHaveLength(ids.length);
  }
});
