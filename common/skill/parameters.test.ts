import { expect, test } from 'vitest';
import { parameterizeRecordedInputs, skillParamFields } from './parameters';
import type { BrowserSkillSpec, BrowserSkillStep } from './spec';

test('typed texts become fields named by their position; passwords are marked, placeholders are left alone', () => {
  const spec: BrowserSkillSpec = {
    params: { day: '' },
    meta: { paramDefinitions: { file: { type: 'file', multiple: true }, day: { type: 'date', description: ' 日期 ' } } },
    steps: [
      { id: 'a', action: 'input', value: '{{ day }}' },
      { id: 'b', action: 'input', value: '龙井', intent: '在「商品名称」填入内容', enabled: false },
      { id: 'c', action: 'input', value: '', valueSource: { kind: 'secret' }, locator: { placeholder: '密码' } },
    ],
  };
  const before = structuredClone(spec);
  const prepared = parameterizeRecordedInputs(spec);
  expect(spec).toEqual(before);
  expect(prepared.steps.map(({ value }) => value)).toEqual(['{{ day }}', '{{inputStep2}}', '{{inputStep3}}']);
  expect(prepared.params).toEqual({ day: '', inputStep2: '龙井', inputStep3: '' });
  expect(skillParamFields(prepared)).toEqual([
    { name: 'day', description: '日期', type: 'string', required: false, multiple: false },
    { name: 'inputStep2', description: '商品名称', type: 'string', required: true, multiple: false, stepId: 'b' },
    { name: 'inputStep3', description: '密码', type: 'string', required: true, multiple: false, stepId: 'c', secret: true },
    { name: 'file', description: '', type: 'file', required: false, multiple: true },
  ]);
});

test.each<[string, string, BrowserSkillStep, string]>([
  ['a record found by its number', 'DD20260023', { id: 'b', action: 'click', locator: { tag: 'a', text: 'DD20260023' } }, '{{inputStep1}}'],
  ['a button that says what was typed', '同意', { id: 'b', action: 'click', locator: { tag: 'button', text: '同意' } }, '同意'],
  ['a link that says what was typed', '同意', { id: 'b', action: 'click', locator: { tag: 'a', text: '同意' } }, '同意'],
  ['a day that equals an amount', '15', { id: 'b', action: 'click', locator: { tag: 'li', text: '15' } }, '15'],
])('%s', (_behaviour, value, step, expected) => {
  const { steps } = parameterizeRecordedInputs({ steps: [{ id: 'a', action: 'input', value }, step] });
  expect(steps[1].locator?.text).toBe(expected);
});

test('the row that was found by its name is another one for each value', () => {
  const anchorOf = (domText: string) => [{ relation: 'sameRow', locator: { tag: 'td', domText } }];
  const locator = { tag: 'a', text: '编辑', anchors: anchorOf('青岚茶业') } as unknown as BrowserSkillStep['locator'];
  const { steps } = parameterizeRecordedInputs({
    steps: [
      { id: 'a', action: 'input', value: '青岚茶业' },
      { id: 'b', action: 'click', locator: { tag: 'button', text: '查询' } },
      { id: 'c', action: 'click', locator },
    ],
  });
  expect(steps[2].locator?.anchors).toEqual(anchorOf('{{inputStep1}}'));
});
