import { expect, test } from 'vitest';
import { isInCalendar, isInNamedList, isInPopup, isListEntry, recordedKinds } from './listEntries';

const step = (tag: string, own: object, ...containers: object[]) =>
  recordedKinds({ tag, ...own }, { ancestors: containers.map(one => ({ tag: 'div', cls: [], ...one })) });
const called = (...cls: string[]) => ({ cls });

/** Whether it is an entry if that is unknown, if a list has just been opened, and if the page shows that nothing is open. */
test.each<[string, ReturnType<typeof step>, unknown: boolean, opened: boolean, closed: boolean]>([
  ['an option', step('div', { role: 'option' }), true, true, true],
  ['a text inside an option', step('span', {}, {}, { role: 'option' }), true, true, true],
  ['what a library calls an option', step('span', {}, called('ant-select-item-option')), true, true, false],
  ['a suggestion', step('div', { css: 'div.tt-suggestion' }), true, true, false],
  ['an entry of a named list', step('li', {}, { tag: 'ul', ...called('ui-autocomplete') }), true, true, false],
  ['an entry of a list with such an id', step('li', {}, { tag: 'ul', id: 'suggest' }), true, true, false],
  ['a text in it', step('span', {}, { tag: 'li' }, { tag: 'ul', ...called('ui-autocomplete') }), true, true, false],
  ['an entry of any list', step('li', {}, { tag: 'ul' }), false, true, false],
  ['a node of any tree', step('div', {}, called('el-tree-node')), false, true, false],
  ['a command of a menu', step('div', { role: 'menuitem' }, { role: 'menu' }), false, true, false],
  ['a link in the page’s navigation', step('a', {}, { tag: 'li' }, { tag: 'ul', ...called('dropdown-menu') }), false, true, false],
  ['something in a list made of plain boxes', step('div', {}, called('options')), false, true, false],
  ['the field that opens a list', step('div', { css: 'div.el-select__wrapper' }, called('el-select')), false, false, false],
])('%s', (_element, kinds, unknown, opened, closed) => {
  expect([isListEntry(kinds), isListEntry(kinds, true), isListEntry(kinds, false)]).toEqual([unknown, opened, closed]);
});

test('a list’s field isn’t taken for an entry in a form of list items', () => {
  expect(isListEntry(step('div', {}, called('el-select'), { tag: 'li' }, { tag: 'ul' }))).toBe(false);
});

test('without its context, a step is judged by its path', () => {
  const path = (css: string, tag = 'span') => recordedKinds({ tag, css });
  expect(isListEntry(path('ul.el-autocomplete-list > li > span'))).toBe(true);
  expect([isInPopup, isInNamedList].map(rule => rule(path('div.el-cascader-panel > div > span')))).toEqual([true, true]);
  expect([isInPopup, isInNamedList].map(rule => rule(path('div.el-select > div')))).toEqual([false, true]);
  expect(isInCalendar(path('div.el-date-table > table > td > span'))).toBe(true);
  expect(isInCalendar(path('div.el-date-editor > input', 'input'))).toBe(false);
  expect(isListEntry(recordedKinds({ tag: 'li', css: 7 }, { ancestors: [null, { cls: 'x' }] }), true)).toBe(true);
});
