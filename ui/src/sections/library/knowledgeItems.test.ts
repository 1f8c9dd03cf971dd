/*
 * Checks the pure functions behind the library's display and forms without rendering anything.
 * Most cases are tables of inputs and results, covering sizes, file names, placeholder texts,
 * titles that follow files, profile values and completed link addresses.
 */
import { expect, test } from 'vitest';
import type { KnowledgeSource, MemberProfileField } from '../../api/library';
import { titleFromFileName } from '../../shared/knowledgeUpload/fileRules';
import { titleAfter } from './editors/itemForm';
import { formatStorageSize, knowledgeFileName, linkAddress, shownText } from './knowledgeItems';
import { summarizeProfileRecord, toProfileFields, validateProfileValues } from './memberProfile/profileValues';

test('sizes, titles, names and texts of items', () => {
  // 1536 / 1024 is 1.5, and values below 10 keep one decimal. TB is the last unit, so 5 * 1024 **
  // 5 bytes stay at 5120 TB.
  expect([0, Number.NaN, 1023, 1536, 10 * 1024, 5 * 1024 ** 5].map(size => formatStorageSize(size))).toEqual([
    '0 B',
    '0 B',
    '1023 B',
    '1.5 KB',
    '10 KB',
    '5120 TB',
  ]);
  // Just the last extension is dropped, and a leading dot does not start one.
  expect(['report.final.pdf', '.env', '说明'].map(titleFromFileName)).toEqual(['report.final', '.env', '说明']);
  const nameOf = (filePath: string) => knowledgeFileName({ title: '标题', filePath } as KnowledgeSource);
  // The first address loses its query and is decoded, the second has no path segment and falls
  // back to the title, and the third keeps its name because `%.t` cannot be decoded.
  expect(['https://a.cn/f/%E8%8C%B6.pdf?x=1', 'https://a.cn/', '/f/100%.txt'].map(nameOf)).toEqual(['茶.pdf', '标题', '100%.txt']);
  // A placeholder counts as no text only if nothing follows it.
  expect([' [图片文件:a.png] ', '[图片:a.png] 茶园'].map(content => shownText({ content }))).toEqual(['', '[图片:a.png] 茶园']);
});

/**
 * The rows share these two objects because titleAfter compares files by identity; another File of
 * the same name would count as new.
 */
const [quote, menu] = ['报价.pdf', '菜单.pdf'].map(name => new File([], name));
test.each([
  ['a single file names its item', '', [], [quote], '报价'],
  ['a typed title stays', '春季报价', [], [quote], '春季报价'],
  ['a second file leaves the title', '报价', [quote], [quote, menu], '报价'],
  ['a removed file takes its title along', '报价', [quote], [], ''],
  ['also if another one stays', '报价', [quote, menu], [menu], ''],
  ['but not a typed one', '春季报价', [quote], [], '春季报价'],
  ['an exchanged file names the item anew', '报价', [quote], [menu], '菜单'],
  ['an emptied title stays empty', '', [quote], [quote], ''],
])('%s', (_rule, title, before, files, expected) => expect(titleAfter(title, before, files)).toBe(expected));

const fields: MemberProfileField[] = [
  { key: 'name', label: '姓名', required: true, listRole: 'primary' },
  { key: 'photo', label: '照片', fieldType: 'image' },
  { key: 'years', label: '年限', fieldType: 'number' },
  { key: 'skills', label: '擅长' },
];

// The rows cover a blank required value, an image that is a local path, a word in place of a
// number and a name one character over the limit. In the last row `1e1` passes as a number and an
// upper-case scheme is accepted; undefined means no fault.
test.each([
  [{ name: ' ', years: 'x' }, '请填写姓名'],
  [{ name: '梁宇', photo: 'C:\\a.png' }, '照片需上传图片'],
  [{ name: '梁宇', years: '三' }, '年限需填写数字'],
  [{ name: '长'.repeat(501) }, '姓名最多 500 字'],
  [{ name: '梁宇', years: '1e1', photo: 'HTTPS://a.cn/a.png' }, undefined],
])('profile values %#: %s', (values, fault) => {
  expect(validateProfileValues(fields, values)).toBe(fault);
});

test('a profile is stored with numbers as numbers, and its card skips what is blank', () => {
  // The title is trimmed while the stored name keeps its space, and fields without a value are
  // stored as ''.
  expect(toProfileFields(fields, { name: ' 梁宇', years: '1e1' })).toEqual({
    title: '梁宇',
    profileValues: { name: ' 梁宇', photo: '', years: 10, skills: '' },
  });
  // The blank `years` gives no line, and the empty entry among the skills is dropped before they
  // are joined.
  const card = summarizeProfileRecord({ id: '1', title: '', profileValues: { years: ' ', skills: ['点茶', '', '冷泡'] } }, fields);
  expect(card).toMatchObject({ title: '未命名拓展信息', avatarLetter: '未', lines: [{ label: '擅长', value: '点茶、冷泡' }] });
});

test('a link typed without a scheme opens as https; no other address is changed', () => {
  const completed = (url: string) => linkAddress({ url });
  // A port is accepted after the host, and surrounding spaces are removed.
  expect([' www.a.cn/茶?x=1 ', 'a.cn:8443'].map(completed)).toEqual(['https://www.a.cn/茶?x=1', 'https://a.cn:8443']);
  // To be completed, an address must begin with letters, digits or hyphens followed directly by a
  // dot. Here a slash, a colon, an @ or the end of the text comes first.
  const unchanged = ['http://a.cn', '/files/a.pdf', 'javascript:a.b()', 'file:///a.txt', 'lin@a.cn', '见群公告'];
  expect(unchanged.map(completed)).toEqual(unchanged);
});
