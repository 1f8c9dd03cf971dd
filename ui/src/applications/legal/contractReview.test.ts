/*
 * Checks the helpers around a contract review: naming the sides, padding the parties, composing
 * the instruction and cutting a report into cards. The parties and the report below are shared by
 * several cases, so a change to either affects more than one expectation.
 */
import { expect, test } from 'vitest';
import { atLeastTwo, instructionOf, partyRoleOf, splitReviewSections } from './contractReview';

/**
 * The second party has no label, which makes partyRoleOf fall back to its position or to 另一方.
 */
const parties = [
  { label: '甲方', name: '茶厂' },
  { label: '', name: '商行' },
  { label: '丙方', name: '担保人' },
];

test.each([
  [0, '我方为甲方（茶厂）；对方为另一方（商行）'],
  [1, '我方为第2方（商行）；对方为甲方（茶厂）'],
  [2, '我方为丙方（担保人）；对方为甲方（茶厂）'],
  [undefined, '中立审核'],
])('party %s is ours', (ours, role) => expect(partyRoleOf(parties, ours)).toBe(role));

test('there is always a second party to fill in', () => {
  expect(atLeastTwo([{ label: '乙方', name: '商行' }])).toEqual([
    { label: '乙方', name: '商行' },
    { label: '甲方', name: '' },
  ]);
  expect(atLeastTwo([]).map(party => party.label)).toEqual(['甲方', '乙方']);
  expect(atLeastTwo(parties)).toEqual(parties);
});

test('focus and requirements make the instruction', () => {
  expect(instructionOf([], ' ')).toBe('全面审查');
  expect(instructionOf(['全面审查'], ' 付款条款 ')).toBe('全面审查；付款条款');
});

/**
 * Covers the special cases of splitting: text before the first heading, a level 4 heading that
 * stays in the body, and the heading 空的, which has no text and yields no card.
 */
const report = `先说两句。

# 审查结论
可以签。
## 高风险条款
- 没有验收
#### 细节
缺期限
## 空的
### 修改建议
加上`;

test.each([
  ['plain', report],
  ['in a code fence', `\`\`\`markdown\n${report}\n\`\`\``],
])('a report %s becomes cards by its headings', (_how, text) => {
  expect(splitReviewSections(text)).toEqual([
    { title: '审查结论', content: '先说两句。\n\n可以签。', tone: 'summary' },
    { title: '高风险条款', content: '- 没有验收\n#### 细节\n缺期限', tone: 'high' },
    { title: '修改建议', content: '加上', tone: 'action' },
  ]);
});

test('a report without headings is one card, an empty one none', () => {
  expect(splitReviewSections(' 没有问题。 ')).toEqual([{ title: '合同审查结果', content: '没有问题。', tone: 'summary' }]);
  // An empty code fence leaves nothing once its marks are removed.
  expect(splitReviewSections('```\n```')).toEqual([]);
});
