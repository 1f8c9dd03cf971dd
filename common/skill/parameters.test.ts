import { expect, test } from 'vitest';
import { parameterizeRecordedInputs, skillParamFields } from './parameters';
import type { BrowserSkillSpec } from './spec';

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
