/*
 * Checks the editor's rules on plain data, with no component rendered and no server called. Most
 * cases pass a small flow, typed text or an element picker's answer through one or two functions
 * and compare what would be stored or shown with a literal. Flows often enter as JSON text, since
 * that is the form in which the editor reads a stored skill. The tests share only small builders
 * and no changing state, so their order does not matter.
 */
import { expect, test } from 'vitest';
import type { PickerSelection } from '../../../../../common/browser/elementPicker';
import type { LocatorAnchor } from '../../../../../common/locator';
import { indexSteps } from '../../../../../common/skill/run';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { conditionOf, withConditionType } from './conditions';
import { coerceNumberOrTemplate, readDefaultValue, toValuesText } from './dynamicValues';
import { warningsOf } from './flowWarnings';
import { listAround, pickedList, withPickedAnchor, withPickedTarget } from './locatorEdits';
import { trialFailureOf } from './runFailure';
import { isBlankManualSkill, normalizeSkillSpec, toSingleStepSpec, toStoredSpec } from './workflowSpec';

/**
 * Opens a flow and saves it with no edit between: the values text is built from the params just
 * read. Stringifying first also drops undefined keys, so a step built with `id: undefined` arrives
 * without an id.
 */
const resave = (spec: object) => {
  const opened = normalizeSkillSpec(JSON.stringify(spec));
  return toStoredSpec(opened, toValuesText(opened.params ?? {}));
};

test('opening and saving keeps what the editor does not know, and brings older forms up to date', () => {
  const textbox = { role: 'TextBox', placeholder: ' 搜索 ' };
  // Each step stands for one concern: an unknown action, a missing id, a blank key, an older
  // intent wording, an older output form, and an upload whose file comes from a parameter. The
  // long number in `params` must stay a string, because a JavaScript number cannot hold all of its
  // digits.
  const stored = resave({
    later: { a: 1 },
    params: { id: '330102199003071234' },
    steps: [
      { id: 7, action: 'teleport', to: 'moon', enabled: false },
      { intent: '点击「搜索」', locator: textbox, failurePolicy: 'ask' },
      { id: 'k', action: 'key', key: ' ' },
      { id: 'l', action: 'forEach', intent: '遍历「订单」所在列表', body: [7] },
      { id: 'p', action: 'extract', sourceMode: 'page', outputFormat: 'txt' },
      { id: 'u', action: 'upload', source: { mode: 'parameter' } },
    ],
  });
  // toMatchObject ignores extra keys but compares array lengths, so no step may vanish or be
  // added. The id 7 becomes '7' while the reference in `body` stays a number; they still meet
  // because the step tree converts references to strings.
  expect(stored).toMatchObject({
    later: { a: 1 },
    params: { id: '330102199003071234', filePath: '' },
    meta: { paramDefinitions: { filePath: { type: 'file' } } },
    steps: [
      { id: '7', action: 'teleport', to: 'moon', enabled: false },
      { id: 'step-2', action: 'click', intent: '点击输入框', failurePolicy: 'ai', enabled: true },
      { key: 'Enter' },
      { intent: '批量操作「订单」所在列表', body: [7] },
      { outputMode: 'file', outputFormat: 'json', fileName: '网页采集结果', destination: { mode: 'downloads' } },
      { id: 'u' },
    ],
  });
  // An object in place of the steps array is refused, not read as an empty flow, which a later
  // save could write over the stored one.
  expect(() => normalizeSkillSpec('{"steps":{}}')).toThrow('流程内容缺少 steps');
});

test('steps that share an id, or have none, run after a save as they did before', () => {
  // The duration marks each step, so the test can recognise it even after its id was changed.
  const wait = (durationMs: number, id?: string) => ({ id, action: 'wait', durationMs });
  const steps = [
    null,
    wait(1, 'x'),
    wait(2, 'x'),
    wait(3),
    wait(4, 'in'),
    wait(5, 'in'),
    { id: 'if', action: 'if', body: ['in', 'step-4'] },
  ];
  // The step without an id stands fourth, yet it may not be called 'step-4': the `if` names that
  // id, so the step would move into its body. Of the two steps called 'in', the reference means
  // the later one, with duration 5, and the earlier one must not start running at the top level.
  // The undefined duration belongs to the `if`.
  const { topLevel, byId } = indexSteps(resave({ steps }));
  expect(topLevel.filter(({ enabled }) => enabled).map(({ durationMs }) => durationMs)).toEqual([1, 2, 3, undefined]);
  expect([byId.get('in')?.durationMs, byId.has('step-4'), byId.size]).toEqual([5, false, 6]);
});

test('a test run of a step includes all the steps nested in it', () => {
  // The chain runs through both kinds of branch: b names c in `body`, and c names d in `elseBody`.
  // Step a is not reached from b, so it is left out.
  const { steps } = normalizeSkillSpec('{"steps":[{"id":"a"},{"id":"b","body":["c"]},{"id":"c","elseBody":["d"]},{"id":"d"}]}');
  expect(toSingleStepSpec({ steps }, steps[1], '').steps.map(({ id }) => id)).toEqual(['b', 'c', 'd']);
});

test.each([
  ['42', 42],
  [' -1.5 ', -1.5],
  ['330102199003071234', '330102199003071234'],
  ['007', '007'],
  ['1.50', '1.50'],
  ['[1, 2]', [1, 2]],
  ['[1,', '[1,'],
  ['true', true],
])('a default typed as %s is stored as %j', (typed, stored) => {
  // Text becomes a number only if nothing is lost: '007' would turn into 7, '1.50' into 1.5, and
  // the 18-digit value would be rounded. Unfinished JSON such as '[1,' stays as typed.
  expect(readDefaultValue(typed)).toEqual(stored);
});

test('a numeric field stores a placeholder, a number within its limits, or its fallback', () => {
  // The arguments after the text are the fallback 5000 and the limits 100 and 60,000. So '50' is
  // raised to 100, '90000' is cut to 60,000, full-width digits count as 500, and 'abc' gives 5000.
  const stored = ['{{ delay }}', '50', '90000', '５００', 'abc', ''].map(text => coerceNumberOrTemplate(text, 5000, 100, 60_000));
  expect(stored).toEqual(['{{ delay }}', 100, 60_000, 500, 5000, 100]);
});

test('a condition is shown as the runner reads it, and a new type leaves nothing of the old', () => {
  // A variable name outweighs the declared type 'text'.
  expect(conditionOf({ id: '', action: 'if', condition: { type: 'text', variable: 'a', text: '好' } }).type).toBe('variable');
  // An older waitFor step has only a locator of its own, which is read as a check that the element
  // exists.
  expect(conditionOf({ id: '', action: 'waitFor', locator: { css: 'b' } })).toEqual({ type: 'exists', locator: { css: 'b' } });
  // 'lessThan' means nothing for page text, so the operator falls back to the new type's default,
  // and `variable` and `value` disappear.
  const switched = withConditionType({ type: 'variable', variable: 'a', operator: 'lessThan', value: '1' }, 'text');
  expect(switched).toEqual({ type: 'text', operator: 'contains', text: '' });
});

/**
 * Builds a picker answer with a single match unless `more` says otherwise. The cast allows the
 * fields that a test does not need to be left out.
 */
const answer = (locator: object, more = {}) => ({ locator, url: '', matchCount: 1, ...more }) as PickerSelection;
const anchor = (text: string) => ({ relation: 'sameRow', maxDistance: 24, locator: { text } }) as LocatorAnchor;

test('a new target drops the old anchors and fallbacks, but keeps the anchors that its pick brought', () => {
  const current = {
    text: '旧',
    anchors: [anchor('甲')],
    matchPolicy: 'nth' as const,
    matchIndex: 2,
    frameUrl: 'f',
    fallbacks: [{ text: '旧' }],
  };
  // The frame survives although the answer names none, while the anchors, the index and the
  // fallbacks described the old element and must go. One match makes the policy 'unique'.
  expect(withPickedTarget(current, answer({ text: '新' }), {}).locator).toEqual({ text: '新', matchPolicy: 'unique', frameUrl: 'f' });
  expect(withPickedTarget(current, answer({ anchors: [anchor('乙')] }), {}).locator.anchors).toEqual([anchor('乙')]);
  expect(withPickedTarget({}, answer({}, { matchCount: 3, selectedMatchIndex: 2 }), {}).matches).toEqual({
    count: 3,
    place: 2,
    asksForAnchors: true,
  });
  // The suggested relation 'near' comes with a distance of 300, and the picked element's own
  // matchIndex is not carried into the anchor.
  const near = withPickedAnchor({}, 0, answer({ text: '乙', matchIndex: 2 }, { suggestedRelation: 'near' }));
  expect(near.locator.anchors).toEqual([{ relation: 'near', maxDistance: 300, locator: { text: '乙' } }]);
});

test('a field picked in one row of a list is found in every row, whatever its text is', () => {
  const cell = answer({
    tag: 'td',
    text: '3860',
    domText: '3860',
    css: 'tr:nth-of-type(2) > td:nth-of-type(3)',
    xpath: '/html/body/table/tr[2]/td[3]',
  });
  // The row number is cut from `tr:nth-of-type(2)` so that the selector fits every row, while the
  // column number 3 stays. The text survives only as a sample, and the xpath is dropped because it
  // is tied to row 2.
  expect(withPickedTarget({}, cell, { dynamicContent: true, inListItem: true }).locator).toEqual({
    css: 'tr > td:nth-of-type(3)',
    sampleText: '3860',
    dynamicContent: true,
    scope: 'loopItem',
    matchPolicy: 'unique',
  });
  expect([listAround(cell), listAround(answer({ css: '#title' }))]).toEqual(['tbody > tr', '']);
});

test('a field without a name is told from the others in each item of the list that it begins', () => {
  // The locator proposed for the items knows only the tag, which could not tell two inputs of one
  // item apart.
  const listIteration = { over: { css: 'div.line' }, locator: { tag: 'input', css: '', scope: 'loopItem' }, count: 3 };
  const css = 'input[name="items\\[1\\]\\[qty\\]"]';
  const listOf = (locator: object) => pickedList(answer(locator, { listIteration }))?.locator;
  // Without a name the picked element's own css is kept; with a placeholder, the proposed locator
  // is used unchanged.
  expect(listOf({ tag: 'input', css })).toEqual({ css, scope: 'loopItem', matchPolicy: 'unique' });
  expect(listOf({ tag: 'input', css, placeholder: '数量' })).toEqual(listIteration.locator);
});

// A run's status alone does not settle the verdict: a tolerated failure and a disabled step both
// report 'success', so the trace entry has to be read too. In the container case the message comes
// from the child, as the container has none.
test.each([
  ['ran', 'success', { ok: true }, ''],
  ['failed inside a container', 'failed', { ok: false, children: [{ ok: false, error: '没有找到元素' }] }, '没有找到元素'],
  ['failed but lets the flow continue', 'success', { ok: false, failurePolicy: 'continue', error: '没有找到元素' }, '没有找到元素'],
  ['only warns about a missed outcome', 'needs_confirmation', { ok: true, outcomeReached: false }, '成果验证未通过'],
  ['is disabled', 'success', { ok: true, skipped: true, reason: 'disabled' }, '这个节点已停用，没有执行；请先启用再调试'],
])('the verdict on a tried step that %s', (_case, status, entry, failure) =>
  expect(trialFailureOf(JSON.stringify({ status, runTrace: [entry] }))).toBe(failure),
);

test.each([
  ['a hand-made skill without steps', 'manual', [], true],
  ['a hand-made skill that the user switched off', 'manual', [{ action: 'navigate', intent: '打开网页' }], false],
  ['a recorded skill', 'recording', [], false],
])('whether saving enables %s', (_case, source, steps, enables) => {
  // Every row starts switched off. Only a manual source with no steps counts as blank, so a skill
  // that has steps keeps the user's choice.
  expect(isBlankManualSkill({ isEnabled: false, spec: JSON.stringify({ meta: { source }, steps }) })).toBe(enables);
});

test('a list directly inside a list is warned about before it is saved', () => {
  // `inner` is declared below but read only when `flow` is called, so it is set by then.
  const flow = (outer: object) => ({ steps: [{ id: 'a', action: 'forEach', ...outer }, { id: 'if', action: 'if', body: ['b'] }, inner] });
  const inner = { id: 'b', action: 'forEach', body: [] };
  // The first flow puts the inner list straight into the outer one; the second reaches it through
  // the `if`, which is allowed. Counting the warnings also shows that nothing else in these flows
  // causes one.
  const warned = [{ body: ['b'] }, { body: ['if'] }].map(outer => warningsOf(flow(outer) as BrowserSkillSpec, '').length);
  expect(warned).toEqual([1, 0]);
});
