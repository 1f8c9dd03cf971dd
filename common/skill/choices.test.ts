import { expect, test } from 'vitest';
import { withRowChoices } from './choices';
import { inFormOf } from './dateForm';
import { parameterizeRecordedInputs, skillParamFields } from './parameters';
import type { BrowserSkillStep } from './spec';

const around = (...cls: string[]) => ({ ancestors: [{ tag: 'div', role: '', cls }] });
const field = (caption: string, locator = {}) => ({ action: 'click', locator: { tag: 'input', ...locator }, ui: { caption } });
const entry = (domText: string) => ({ action: 'click', locator: { tag: 'li', domText, xpath: '/ul/li[2]' } });
const inCalendar = (domText: string) => ({ action: 'click', locator: { tag: 'span', domText }, ui: around('el-date-table') });
const chosen = (optionText: string) => ({ ...field('出生日期'), action: 'select', optionText });
const arrowDown = { action: 'key', key: 'ArrowDown', locator: { tag: 'select' } };
const save = { action: 'click', locator: { tag: 'button', domText: '保存' } };

test.each<[string, object[], object[]]>([
  [
    'a native list',
    [{ action: 'select', locator: { labelText: '级别：' }, value: '2', optionText: '金牌' }],
    [{ value: '', optionText: '{{v}}' }],
  ],
  ['a drawn list', [field('级别'), entry('金牌'), save], [{}, { locator: { domText: '{{v}}', xpath: undefined } }, save]],
  [
    'lists that follow one another',
    [field('级别'), entry('浙江'), entry('杭州')],
    [{}, { locator: { domText: '{{vLevels.0}}' } }, { locator: { domText: '{{vLevels.1}}' } }],
  ],
  [
    'lists side by side under one caption',
    [field('级别'), entry('浙江'), { ...field(''), ui: {} }, entry('杭州'), field('仓库')],
    [{}, { locator: { domText: '{{vLevels.0}}' } }, {}, { locator: { domText: '{{vLevels.1}}' } }, {}],
  ],
  ['a radio button', [field('级别', { labelText: '金牌', wantChecked: true })], [{ locator: { labelText: '{{v}}', wantChecked: true } }]],
  [
    'a radio button, by a click on its text',
    [{ action: 'click', locator: { tag: 'div', domText: '金牌' }, ui: { caption: '级别', inputType: 'radio' } }],
    [{ locator: { tag: 'div', domText: '{{v}}', caption: '级别' } }],
  ],
  [
    'a radio button called like its question, named in the menu',
    [{ ...field('级别', { labelText: '级别', role: 'radio' }), action: 'check' }],
    [{ action: 'check', locator: { labelText: '{{v}}', caption: '级别' } }],
  ],
  ['a switch', [field('级别', { wantChecked: true })], [{ locator: { wantChecked: '{{v}}' } }]],
  [
    'a check box, named in the menu',
    [{ ...field('级别', { labelText: '级别' }), action: 'check', ui: { caption: '级别', inputType: 'checkbox' } }],
    [{ checked: '{{v}}', locator: { labelText: '级别' } }],
  ],
  [
    'a calendar',
    [field('级别'), inCalendar('›'), inCalendar('15'), save],
    [{ action: 'input', value: '{{v}}' }, { action: 'key', key: 'Tab' }, { enabled: false }, save],
  ],
])('what was chosen in %s can be chosen by a row; without a row, nothing changes', (_where, steps, expected) => {
  const recorded = steps.map((step, index) => ({ ...step, id: `s${index}` })) as BrowserSkillStep[];
  const spec = parameterizeRecordedInputs({ steps: recorded });
  const [{ name, description }, ...others] = skillParamFields(spec);
  expect([description, others]).toEqual(['级别', []]);
  expect(withRowChoices(spec, [{}]).spec.steps).toEqual(recorded);
  const changed = withRowChoices(spec, [{ [name]: '江苏/南京' }]).spec.steps;
  expect(JSON.parse(JSON.stringify(changed).replaceAll(name, 'v'))).toMatchObject(JSON.parse(JSON.stringify(expected)));
});

test.each([
  ['a button’s menu', [{ action: 'click', locator: { tag: 'button', ariaLabel: '更多' } }, entry('复制')]],
  ['two days of a calendar', [field('期间'), inCalendar('3'), inCalendar('15')]],
  ['lists of one name for year, month and day', ['1991', '2', '11'].map(chosen)],
  ['the same lists, by keys', [arrowDown, chosen('1990'), arrowDown, chosen('1991'), arrowDown, chosen('2'), arrowDown, chosen('11')]],
  ['the calendar of a read-only field', [{ ...field('日期'), ui: { caption: '日期', readOnly: true } }, inCalendar('15')]],
  ['the calendar of a button', [field('日期', { tag: 'button', domText: '选择日期' }), inCalendar('15')]],
  ['a field without a name', [{ action: 'click', locator: { tag: 'input' } }, entry('金牌')]],
])('a row can’t choose in %s', (_what, steps) => {
  expect(
    skillParamFields(parameterizeRecordedInputs({ steps: steps.map((step, id) => ({ ...step, id: String(id) })) as BrowserSkillStep[] })),
  ).toEqual([]);
});

test.each([
  ['2026-12-01', '2027/3/5', '2027-03-05'],
  ['2026/3/5', '2027-12-01', '2027/12/1'],
  ['2026年12月1日', '2027-3-5 0:00', '2027年3月5日'],
  ['2026-11', '2027年3月', '2027-03'],
  ['2026-12-01', '下周一', '下周一'],
  ['12 件', '2027/3/5', '2027/3/5'],
])('taught with %s, a field gets %s as %s', (sample, value, written) => {
  expect(inFormOf(sample, value)).toBe(written);
});
