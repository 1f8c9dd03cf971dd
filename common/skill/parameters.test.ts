/*
 * Feeds small hand-made recordings through parameterizeRecordedInputs and compares the steps,
 * params and field descriptions that come back. A placeholder takes its number from the step's
 * place in the recording, counted from one, so inserting or moving a step in a case changes the
 * expected `{{inputStepN}}`. Several tests pass the result on to skillParamFields, which turns the
 * stored definitions into what a run asks for. The helpers between the tests build partial
 * snapshots with just the parts that a case needs, hence the casts.
 */
import { expect, test } from 'vitest';
import type { ElementLocator, UiSnapshot } from '../locator';
import { parameterizeRecordedInputs, skillParamFields } from './parameters';
import type { BrowserSkillSpec, BrowserSkillStep } from './spec';

test('typed texts become fields named by their position; passwords are marked, placeholders are left alone', () => {
  // Step b is disabled and still gets a parameter; being disabled only keeps its text from being
  // followed into later steps.
  const spec: BrowserSkillSpec = {
    params: { day: '' },
    meta: { paramDefinitions: { file: { type: 'file', multiple: true }, day: { type: 'date', description: ' 日期 ' } } },
    steps: [
      { id: 'a', action: 'input', value: '{{ day }}', ui: { inputType: 'date' } as UiSnapshot },
      { id: 'b', action: 'input', value: '龙井', intent: '在「商品名称」填入内容', enabled: false },
      { id: 'c', action: 'input', value: '', valueSource: { kind: 'secret' }, locator: { placeholder: '密码' } },
    ],
  };
  // A deep copy, because the result shares nested objects such as `ui` with the spec: a change
  // made in place would otherwise go unnoticed.
  const before = structuredClone(spec);
  const prepared = parameterizeRecordedInputs(spec);
  expect(spec).toEqual(before);
  expect(prepared.steps.map(({ value }) => value)).toEqual(['{{ day }}', '{{inputStep2}}', '{{inputStep3}}']);
  expect(prepared.params).toEqual({ day: '', inputStep2: '龙井', inputStep3: '' });
  // Names from params come first, then those that only have a definition, so `file` is last
  // although it is defined first. `day` gets its inputType because whitespace is stripped from `{{
  // day }}` before the lookup by `{{day}}`.
  expect(skillParamFields(prepared)).toEqual([
    { name: 'day', description: '日期', type: 'string', required: false, multiple: false, inputType: 'date' },
    { name: 'inputStep2', description: '商品名称', type: 'string', required: true, multiple: false, stepId: 'b' },
    { name: 'inputStep3', description: '密码', type: 'string', required: true, multiple: false, stepId: 'c', secret: true },
    { name: 'file', description: '', type: 'file', required: false, multiple: true },
  ]);
});

// The typed text is always step 1, so a followed text turns into `{{inputStep1}}`. In the second
// row only the typed character is replaced and the rest of the entry stays. The last three rows
// must keep their text although it equals the typed value.
test.each<[string, string, BrowserSkillStep, string]>([
  ['a record found by its number', 'DD20260023', { id: 'b', action: 'click', locator: { tag: 'a', text: 'DD20260023' } }, '{{inputStep1}}'],
  ['a suggestion found by one character', '南', { id: 'b', action: 'click', locator: { tag: 'li', text: '南京' } }, '{{inputStep1}}京'],
  ['a button that says what was typed', '同意', { id: 'b', action: 'click', locator: { tag: 'button', text: '同意' } }, '同意'],
  ['a link that says what was typed', '同意', { id: 'b', action: 'click', locator: { tag: 'a', text: '同意' } }, '同意'],
  ['a day that equals an amount', '15', { id: 'b', action: 'click', locator: { tag: 'li', text: '15' } }, '15'],
])('%s', (_behaviour, value, step, expected) => {
  const { steps } = parameterizeRecordedInputs({ steps: [{ id: 'a', action: 'input', value }, step] });
  expect(steps[1].locator?.text).toBe(expected);
});

test('an entry that was found by pinyin is the one found for each value, but opening the next list isn’t choosing', () => {
  const foundBy = (locator: BrowserSkillStep['locator'], cls: string) =>
    parameterizeRecordedInputs({
      steps: [
        { id: 'a', action: 'input', value: 'zs' },
        { id: 'b', action: 'click', locator, ui: within({ tag: 'div', cls: [cls] }) },
      ],
    }).steps[1].locator?.foundBy;
  // The entry's name doesn't contain `zs`, so no placeholder can be put into its text. The locator
  // carries the typed text and the taught one instead.
  const expected = { typed: '{{inputStep1}}', taught: 'zs' };
  expect(foundBy({ tag: 'span', text: '张三' }, 'ant-select-item-option')).toEqual(expected);
  expect(foundBy({ tag: 'li', text: '张三' }, 'ui-autocomplete')).toEqual(expected);
  expect(foundBy({ tag: 'div', text: '请选择等级' }, 'el-select__wrapper')).toBeUndefined();
});

test('the row that was found by its name is another one for each value', () => {
  const anchorOf = (domText: string) => [{ relation: 'sameRow', locator: { tag: 'td', domText } }];
  const locator = { tag: 'a', text: '编辑', anchors: anchorOf('青岚茶业') } as unknown as BrowserSkillStep['locator'];
  const { steps } = parameterizeRecordedInputs({
    steps: [
      { id: 'a', action: 'input', value: '青岚茶业' },
      { id: 'b', action: 'click', locator: { tag: 'button', text: '查询' } },
      { id: 'c', action: 'click', locator },
      { id: 'd', action: 'input', value: '30', locator },
    ],
  });
  // Step c is a click and goes through followTypedTexts, step d types and goes through
  // followSearch; both must rewrite the anchor. The click on 查询 has already reset `last`, so the
  // name has to come from `typed`.
  for (const step of steps.slice(2)) expect(step.locator?.anchors).toEqual(anchorOf('{{inputStep1}}'));
});

/**
 * These helpers must stand above the next table, which calls them while the module loads. Earlier
 * tests may use `within` too, since their callbacks run later.
 */
const brief = (tag: string, text: string, isTarget = false) => ({ tag, text, isTarget, cls: [] });
const beside = (...siblings: object[]) => ({ siblings }) as unknown as UiSnapshot;
const within = (...ancestors: object[]) => ({ ancestors }) as unknown as UiSnapshot;
const input = brief('input', '', true);
/**
 * XPath counts cells from one and the row's text separates them by tabs. In `数量\t\t单价\t` the field
 * in td[4] follows 单价, the third cell; in `\t删除` the field in td[1] has nothing before it.
 */
const inCell = (number: number) => ({ xpath: `/html/body/table/tbody/tr[2]/td[${number}]/input` });

// Where `payee` is expected, the page has given no usable name and the default intent below
// supplies it.
test.each<[string, string, Partial<ElementLocator>, Partial<UiSnapshot> | undefined, string?]>([
  ['its label', '收款单位', { labelText: '收款单位：*', placeholder: '请选择' }, { caption: '单位' }],
  ['its caption, before a placeholder', '月份', { placeholder: '如 2026-11', name: 'month' }, { caption: '月份' }],
  ['a placeholder that says something', '请输入姓名', { placeholder: '请输入姓名', name: 'xm' }, beside(brief('span', '查询条件'), input)],
  ['the text before it', '单价', { placeholder: '请输入', name: 'price' }, beside(brief('span', '单价：'), input)],
  ['the text around it', '数量', {}, within(brief('div', '数量'))],
  ['the table cell before its own', '单价', inCell(4), within(brief('td', ''), brief('tr', '数量\t\t单价\t'))],
  ['nothing in its row that comes after it', 'payee', inCell(1), within(brief('td', ''), brief('tr', '\t删除'))],
  ['nothing that may belong to another field', 'payee', {}, within(brief('div', '数量 单价'))],
  ['what the step says, if the page says nothing', '付款单位', { placeholder: '请输入' }, undefined, '在「付款单位」填入内容'],
])('a recorded field is called by %s', (_source, name, locator, ui, intent = '在「payee」填入内容') => {
  const step = { id: 'a', action: 'input', value: '1', intent, locator, ui } as BrowserSkillStep;
  expect(skillParamFields(parameterizeRecordedInputs({ steps: [step] }))[0].description).toBe(name);
});

test.each([
  ['the field that has opened it', '收款人', { tag: 'li', text: '赵丽' }, 'select2-results__option'],
  ['what surrounds it, if nothing is chosen in it', '还需输入一个字', { tag: 'button', text: '查询' }, 'search'],
])('a field that searches a list is called by %s', (_source, name, locator, cls) => {
  // The caption of step a counts only if the steps on both sides of the input are clicks and the
  // later one chooses a suggestion. The class in `cls` decides that here.
  const spec: BrowserSkillSpec = {
    steps: [
      { id: 'a', action: 'click', ui: { caption: '收款人' } as UiSnapshot },
      { id: 'b', action: 'input', value: '赵', ui: within(brief('span', '还需输入一个字')) },
      { id: 'c', action: 'click', locator, ui: within({ tag: 'ul', cls: [cls] }) },
    ],
  };
  expect(skillParamFields(parameterizeRecordedInputs(spec))[0].description).toBe(name);
});

test('steps that were stored in another form are left as they are', () => {
  const odd = [
    null,
    { id: 'a', action: 'click', locator: null, ui: { caption: 1, ancestors: [null, { cls: 'x' }], siblings: [null] } },
    { id: 'b', action: 'click', locator: { css: 7, labelText: {}, wantChecked: true }, ui: null },
    { id: 'c', action: 'select', locator: 'x' },
  ] as unknown as BrowserSkillStep[];
  // Four odd steps come first, so the input at index 4 becomes inputStep5.
  expect(parameterizeRecordedInputs({ steps: [...odd, { id: 'd', action: 'input', value: '1', locator: null } as never] }).steps).toEqual([
    ...odd,
    { id: 'd', action: 'input', value: '{{inputStep5}}', locator: null },
  ]);
});

test('lines that were typed one by one are one value; different fields with the same name are numbered', () => {
  const type = (value: string, xpath: string) => ({ action: 'input', value, locator: { tag: 'textarea', labelText: '备注', xpath } });
  const enter = { action: 'key', key: 'Enter' };
  const recorded = [
    type('甲', 'a'),
    enter,
    type('甲\n乙', 'a'),
    enter,
    enter,
    type('甲\n乙\n\n丙', 'a'),
    enter,
    type('丁', 'b'),
    type('戊', 'a'),
  ];
  const { steps, params, ...spec } = parameterizeRecordedInputs({
    steps: recorded.map((step, index) => ({ ...step, id: String(index) })) as BrowserSkillStep[],
  });
  // Step 0 is dropped with its Enter because step 2 begins with `甲` and a line break; step 2 is
  // dropped with both Enters because of step 5. The Enter at index 6 stays, as `丁` doesn't
  // continue the text.
  expect(steps.map(({ enabled }) => enabled !== false)).toEqual([false, false, false, false, false, true, true, true, true]);
  expect(Object.values(params!)).toEqual(['甲\n乙\n\n丙', '丁', '戊']);
  // `戊` is typed at the same xpath as the first text and shares its name, while xpath `b` gets the
  // number 2. The textarea tag makes even one-line values multiline.
  expect(skillParamFields({ params, ...spec }).map(({ description, multiline }) => [description, multiline])).toEqual([
    ['备注', true],
    ['备注（2）', true],
    ['备注', true],
  ]);
});

test('a date that was typed part by part is one value', () => {
  const date = (value: string) => ({ action: 'input', value, locator: { xpath: 'a' }, ui: { inputType: 'date' } });
  // The key must have the date field's own xpath; elsewhere it wouldn't count as moving between
  // parts of the date.
  const within = (key: string, xpath = 'a') => ({ action: 'key', key, locator: { xpath } });
  const recorded = [date('2026-01-01'), within('ArrowRight'), date('2026-12-01'), within('Tab'), date('2026-12-20'), within('Tab')];
  const { steps, params } = parameterizeRecordedInputs({ steps: recorded.map((step, index) => ({ ...step, id: String(index) }) as never) });
  // The last Tab stays enabled because no later input follows it.
  expect(steps.map(({ enabled }) => enabled !== false)).toEqual([false, false, false, false, true, true]);
  expect(Object.values(params!)).toEqual(['2026-12-20']);
});
