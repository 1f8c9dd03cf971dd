/*
 * Runs a three-way merge over a table of cases, with one test body for all rows. A row gives what
 * the user opened, what they typed, what is stored now and the value the merge must return. An
 * optional last element holds the options and the paths expected as clashes or as changes by
 * others; leaving a path list out asserts that it is empty.
 */
import { expect, test } from 'vitest';
import { type MergeOptions, mergeChanges } from './mergeChanges';

/**
 * Without a second argument the text equals the id, so a differing text marks who changed the
 * entry. The id becomes the path segment: a changed text is reported as `2.text`, an added entry
 * as `3`.
 */
const step = (id: string, text = id) => ({ id, text });

// An empty string among the paths or in `keyless` means the outermost list, whose path has no
// segments. Keyless entries are named by their index in the opened list, hence `2.phone` for the
// third one.
test.each<[string, unknown, unknown, unknown, unknown, Partial<{ clashes: string[]; others: string[]; options: MergeOptions }>?]>([
  [
    'fields of both',
    { a: '1', b: '1', version: 1 },
    { a: '2', b: '1', version: 1 },
    { a: '1', b: '3', version: 4 },
    { a: '2', b: '3', version: 4 },
    { others: ['b'] },
  ],
  ['the same change', { a: '1' }, { a: ' 2' }, { a: '2' }, { a: '2' }],
  ['one field differently', { a: '1' }, { a: '2' }, { a: '3' }, { a: '2' }, { clashes: ['a'] }],
  [
    'one field, taking theirs',
    { a: '1', b: '1' },
    { a: '2', b: '2' },
    { a: '3', b: '1' },
    { a: '3', b: '2' },
    { clashes: ['a'], options: { takesTheirs: () => true } },
  ],
  ['nested fields', { a: { b: 1, c: 1 } }, { a: { b: 2, c: 1 } }, { a: { b: 1, c: 3 } }, { a: { b: 2, c: 3 } }, { others: ['a.c'] }],
  ['members added and removed by both', ['a', 'b', 'c'], ['a', 'c', 'x'], ['a', 'b', 'y'], ['a', 'x', 'y'], { others: ['y', 'c'] }],
  ['a single choice', { to: ['a'] }, { to: ['b'] }, { to: ['c'] }, { to: ['b'] }, { clashes: ['to'], options: { single: ['to'] } }],
  ['an order and a new entry', ['a', 'b'], ['b', 'a'], ['a', 'n', 'b'], ['b', 'a', 'n'], { others: ['n'] }],
  [
    'different entries',
    [step('1'), step('2')],
    [step('1', 'mine'), step('2')],
    [step('1'), step('2', 'theirs'), step('3')],
    [step('1', 'mine'), step('2', 'theirs'), step('3')],
    { others: ['2.text', '3'] },
  ],
  [
    'an entry that one changes and the other removes',
    [step('1'), step('2')],
    [step('2', 'mine')],
    [step('1', 'theirs')],
    [step('2', 'mine')],
    { clashes: ['1', '2'] },
  ],
  [
    'an entry whose first save lost its response',
    [],
    [{ clientKey: 'k', text: 'new' }],
    [{ id: '7', clientKey: 'k2', text: 'new' }],
    [{ id: '7', clientKey: 'k2', text: 'new' }],
  ],
  [
    'a changed entry that was stored under a new key',
    [{ id: 'a', text: 'old' }],
    [{ id: 'a', text: 'new' }],
    [{ id: 'b', text: 'new' }],
    [{ id: 'b', text: 'new' }],
  ],
  [
    'an added and a removed empty value, and a changed type',
    { removed: '', n: 5, other: 1 },
    { added: '', n: '5', other: 1 },
    { removed: '', n: 5, other: 2 },
    { added: '', n: '5', other: 2 },
    { others: ['other'] },
  ],
  ['entries without keys', [{ n: 1 }], [{ n: 2 }], [{ n: 1 }, { n: 3 }], [{ n: 2 }], { clashes: [''] }],
  [
    'entries without keys that both have added',
    [{ name: '甲', phone: '1' }],
    [{ name: '甲', phone: '1' }, { name: '乙' }, { name: '丁' }],
    [{ name: '甲', phone: '1' }, { name: '丙' }, { name: '丁' }],
    [{ name: '甲', phone: '1' }, { name: '乙' }, { name: '丙' }, { name: '丁' }],
    { others: ['{"name":"丙"}'], options: { keyless: [''] } },
  ],
  [
    'entries without keys: one changed by each, one by both, one removed',
    [{ name: '甲', phone: '1' }, { name: '乙', phone: '2' }, { name: '丙', phone: '3' }, { name: '丁' }],
    [
      { name: '甲', phone: '1a' },
      { name: '乙', phone: '2' },
      { name: '丙', phone: '3a' },
    ],
    [{ name: '甲', phone: '1' }, { name: '乙', phone: '2b' }, { name: '丙', phone: '3b' }, { name: '丁' }],
    [
      { name: '甲', phone: '1a' },
      { name: '乙', phone: '2b' },
      { name: '丙', phone: '3a' },
    ],
    { clashes: ['2.phone'], others: ['1.phone'], options: { keyless: [''] } },
  ],
  ['a value that the server empties', { a: '' }, { a: '' }, { a: null }, { a: null }],
])('%s', (_behaviour, opened, typed, current, value, { clashes = [], others = [], options } = {}) => {
  const merged = mergeChanges(opened, typed, current, options);
  // Sorted, because the merge reports paths in the order it meets them, which is not under test.
  const paths = (list: string[][]) => list.map(path => path.join('.')).toSorted();
  // `toEqual` compares the order of list entries but skips fields that are undefined, so it can't
  // tell a removed field from one left as undefined.
  expect(merged.value).toEqual(value);
  // Only `others` is sorted here; a row with several clashes must list them in sorted order
  // already, as in `1`, `2`.
  expect({ clashes: paths(merged.clashes.map(({ path }) => path)), others: paths(merged.others) }).toEqual({
    clashes,
    others: others.toSorted(),
  });
});
