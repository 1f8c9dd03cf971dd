import { expect, test } from 'vitest';
import { completeMention, mentionQueryOf, titleWithoutMentions } from './mentions';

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
  ['整理报表 @Annabel @随手写的', ['Anna'], '整理报表'],
  ['回复 anna@example.com @张三 ', ['张三', 'example'], '回复 anna@example.com'],
  ['@张三 @李四 ', [], ''],
])('%j with %j picked has the title %j', (text, names, title) => {
  expect(titleWithoutMentions(text, names)).toBe(title);
});

test('a picked name replaces the typed mention literally', () => {
  expect(completeMention('报表 @a', 'A$&B')).toBe('报表 @A$&B ');
});
