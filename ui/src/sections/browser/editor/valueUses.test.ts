import { expect, test } from 'vitest';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../../../common/skill/spec';
import { startEditing } from './edits';
import { removeValue, renameValue, stepsUsing, undefinedValuesIn } from './valueUses';

const flow = (step: object): BrowserSkillSpec => ({
  params: { old: 1, older: 2 },
  meta: { paramDefinitions: { old: { description: '说明' } } },
  steps: [{ id: 'old', ...step } as BrowserSkillStep],
});

test.each([
  ['texts', { action: 'input', value: '{{ old }}，{{old.phone}}，{{older}}' }, { value: '{{ new }}，{{new.phone}}，{{older}}' }],
  ['locators', { action: 'click', locator: { text: 'old {{old}}' } }, { locator: { text: 'old {{new}}' } }],
  [
    'conditions',
    { action: 'if', condition: { conditions: [{ variable: 'old.phone', value: '{{old}}' }] } },
    { condition: { conditions: [{ variable: 'new.phone', value: '{{new}}' }] } },
  ],
  ['assignments', { action: 'assign', variable: 'old', sourceVariable: 'old' }, { variable: 'new', sourceVariable: 'new' }],
  [
    'scripts',
    { action: 'script', input: 'old', script: { code: 'vars["old"] + vars.get(\'old\') + old' } },
    { input: 'new', script: { code: 'vars["new"] + vars.get(\'new\') + old' } },
  ],
  ['uploads', { action: 'upload', source: { mode: 'parameter', parameter: 'old' } }, { source: { mode: 'parameter', parameter: 'new' } }],
  [
    'sub-flows, but not the steps inside them',
    { action: 'subflow', inputMap: { old: '{{old}}' }, outputMap: { old: 'old' }, spec: { steps: [{ value: '{{old}}' }] } },
    { inputMap: { old: '{{new}}' }, outputMap: { new: 'old' }, spec: { steps: [{ value: '{{old}}' }] } },
  ],
])('a renamed dynamic value is renamed in %s', (_name, step, renamed) => {
  const { spec, valuesText } = renameValue('old', 'new')(startEditing(flow(step)));
  expect(spec.steps).toEqual([{ ...step, ...renamed, id: 'old' }]);
  expect([JSON.parse(valuesText), spec.meta?.paramDefinitions]).toEqual([{ new: 1, older: 2 }, { new: { description: '说明' } }]);
  expect([stepsUsing(flow(step).steps, 'old').length, stepsUsing(spec.steps, 'old').length]).toEqual([1, 0]);
});

test('placeholders that nothing defines are reported, unless their step is switched off', () => {
  const using = flow({ action: 'input', intent: '填写备注', value: '{{old}}' });
  expect(undefinedValuesIn(using)).toBe('');
  const { spec, valuesText } = removeValue('old')(startEditing(using));
  expect(undefinedValuesIn(spec, valuesText)).toContain('节点“填写备注”用到了没有定义的动态值“old”');
  expect(undefinedValuesIn({ steps: [{ ...spec.steps[0], enabled: false }] })).toBe('');

  const results = [
    { id: '1', action: 'extractRecord', into: 'customer', fields: [{ name: 'phone' }] },
    { id: '2', action: 'script', script: { code: 'f"{{old}}"' }, into: 'sum' },
    { id: '3', action: 'input', value: '{{customer.phone}} {{sum}} {{loopIndex}}' },
  ] as BrowserSkillStep[];
  expect(undefinedValuesIn({ steps: results })).toBe('');
});
