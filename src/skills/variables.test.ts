/*
 * Checks how a run's variables get from parameters into steps and assignments, and how secret ones
 * are masked in output. Most cases share `vars`, which never went through `resolveRuntimeParams`,
 * so no value in it counts as the skill's own text. The masking cases build their own concealer
 * from values and the names that are secret.
 */
import { expect, test } from 'vitest';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { createConcealer, resolveAssignmentValue, resolveRuntimeParams, resolveStepInputs, subst } from './variables';

const vars = { count: 5, name: '甲', rows: [{ name: '乙' }], again: '{{name}}', nothing: null };

// `constructor` is empty because paths follow own properties only, and `{{名称}}` stays because
// names are limited to ASCII letters, digits, `_` and `.`.
test.each([
  ['a whole placeholder keeps its type', '{{ count }}', 5],
  ['inside a text it becomes text', '共{{count}}条 {{rows.0}}', '共5条 {"name":"乙"}'],
  ['paths reach into lists', '{{rows.0.name}}', '乙'],
  ['what is missing is empty', '[{{a.b}}{{nothing}}]', '[]'],
  ['inherited properties are missing', '{{constructor}}', ''],
  ['other names are not placeholders', '{{名称}}', '{{名称}}'],
])('%s', (_behaviour, text, expected) => expect(subst(text, vars)).toEqual(expected));

test('placeholders in a step are filled in, except in its names and code', () => {
  const step = { id: '{{name}}', action: 'script', script: { code: '{{name}}' }, locator: { text: '{{name}}', id: '{{name}}' } };
  expect(resolveStepInputs(step, vars)).toEqual({ ...step, locator: { text: '甲', id: '{{name}}' } });
});

test('parameters are typed, and invalid ones are refused with a message', () => {
  const spec = (type: string, required = false) => ({
    steps: [],
    params: { p: 'x' },
    meta: { paramDefinitions: { p: { type, required } } },
  });
  const value = (type: string, p: unknown) => resolveRuntimeParams(spec(type), { p }).p;
  // Only `true`, in any letter case, is true, so `'1'` gives false. An empty text skips the
  // conversion and stays empty.
  expect([value('number', '12'), value('boolean', 'TRUE'), value('boolean', '1'), value('json', '[1]'), value('text', '')]).toEqual([
    12,
    true,
    false,
    [1],
    '',
  ]);
  expect(() => value('number', '12a')).toThrow('运行参数 p 必须是数字');
  expect(() => value('json', '{')).toThrow('运行参数 p 必须是合法 JSON');
  // The supplied empty text replaces the default `x`, so the required parameter counts as missing.
  expect(() => resolveRuntimeParams(spec('text', true), { p: '' })).toThrow('缺少必填运行参数：p');
});

test('assignments keep or change the type', () => {
  const assign = (fields: Partial<BrowserSkillStep>) =>
    resolveAssignmentValue(resolveStepInputs({ id: 's', action: 'assign', ...fields }, vars), vars);
  // `Number('')` is 0, so an empty number is accepted. The last case has no `sourceType` and keeps
  // the number that its placeholder gave.
  expect([
    assign({ sourceType: 'variable', sourceVariable: 'rows' }),
    assign({ sourceType: 'number', value: '' }),
    assign({ sourceType: 'json', value: '[1,2]' }),
    assign({ value: '{{count}}' }),
  ]).toEqual([vars.rows, 0, [1, 2], 5]);
  expect(() => assign({ sourceType: 'number', value: 'x' })).toThrow('赋值内容不是有效数字');
});

test('secret values appear in no displayed output', () => {
  // `long` begins with `pin`, so the longer secret has to be masked first, or `a1b2` would leave
  // `b2` readable.
  const conceal = createConcealer({ pin: 'a1', long: 'a1b2', shown: 'x' }, new Set(['pin', 'long']));
  // `stepId` marks a run's record, whose structural fields stay even when they equal a secret. The
  // nested `outputs` has no such mark, so its `path` is masked.
  const entry = { stepId: 'a1', path: 'fast', outputs: { path: 'a1' }, error: '没有 a1' };
  expect(conceal(entry)).toEqual({ stepId: 'a1', path: 'fast', outputs: { path: '••••••' }, error: '没有 ••••••' });
  expect(conceal({ text: '填写 a1b2 和 a1', list: ['x', 'a1'], n: 3 })).toEqual({
    text: '填写 •••••• 和 ••••••',
    list: ['x', '••••••'],
    n: 3,
  });
});

test('a secret is also hidden where an address holds it in another form', () => {
  const pin = 'a#b 中"c';
  const conceal = createConcealer({ pin }, new Set(['pin']));
  // The forms are plain, percent-encoded, form-encoded with `+` for the space, and with lower-case
  // hex digits. `slice(4)` cuts off `pin=`.
  const forms = [pin, encodeURIComponent(pin), new URLSearchParams({ pin }).toString().slice(4), encodeURIComponent(pin).toLowerCase()];
  expect(forms.map(form => conceal(`https://a.cn/?p=${form}&x`))).toEqual(forms.map(() => 'https://a.cn/?p=••••••&x'));
  expect(forms.map(form => conceal.finds({ url: form }))).toEqual([true, true, true, true]);
});
