/*
 * Pins down how the mention helpers read titles and free text: the query after a trailing "@", the
 * title left once picked names are removed, and the members a text names.
 */
import { expect, test } from 'vitest';
import { completeMention, membersNamedIn, mentionQueryOf, titleWithoutMentions } from './mentions';

test.each([
  ['整理报表 @', ''],
  ['整理报表@张', '张'],
  ['整理报表 @张三 ', undefined],
  ['回复 anna@', undefined],
  ['回复张三@qq.com', undefined],
])('%j searches for %j', (text, query) => {
  expect(mentionQueryOf(text)).toBe(query);
});

test.each([
  ['@Anna Li 整理报表 @Anna ', ['Anna', 'Anna Li'], '整理报表'],
  ['@张三(华东)整理报表', ['张三(华东)'], '整理报表'],
  ['整理报表 @Annabel @随手写的', ['Anna'], '整理报表 @Annabel @随手写的'],
  ['回复 anna@example.com @张三 ', ['张三', 'example'], '回复 anna@example.com'],
  ['下午3点@三号会议室开评审会', [], '下午3点@三号会议室开评审会'],
  ['整理 @张三 报表', ['张三'], '整理 报表'],
  ['@张三 @李四 ', ['李四', '张三'], ''],
])('%j with %j picked has the title %j', (text, names, title) => {
  expect(titleWithoutMentions(text, names)).toBe(title);
});

// 林晓 begins 林晓东, so the longer name has to win, and 李雷 is in the list twice, so it resolves to
// nobody.
test.each([
  ['@周远 核对合同', '周远'],
  ['请@林晓东核对，@周远复核', '林晓东 周远'],
  ['@三号会议室 @李雷 开会', ''],
  ['回复 anna@周远.cn', ''],
])('%j names the members %j', (text, names) => {
  const members = ['林晓', '周远', '林晓东', '李雷', '李雷'].map(displayName => ({ displayName }));
  expect(membersNamedIn(text, members).map(({ displayName }) => displayName)).toEqual(names ? names.split(' ') : []);
});

// As a plain replacement string, `$&` would insert the matched text again.
test('a picked name replaces the typed mention literally', () => {
  expect(completeMention('报表 @a', 'A$&B')).toBe('报表 @A$&B ');
});
