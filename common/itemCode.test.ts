/*
 * Checks generated item codes against worked examples, and the tidying of typed ones.
 */
import { expect, test } from 'vitest';
import { generateItemCode, normalizeManualItemCode } from './itemCode';

// `0550ml` gives 550ML: the number drops its leading zero and takes the letters after it, while 瓶装
// after 24 is a unit and disappears. A run of sixteen digits is kept as typed.
test.each([
  ['良品', '良品牛肉干', '良品牛肉干 香辣味 100g×2袋', 'LPNRG-XLW-100G-2'],
  ['清泉', '饮用水', '矿泉水 0550ml 24瓶装', 'QQYYS-KQS-550ML-24'],
  ['清泉', '饮用水', '饮用水', 'QQYYS'],
  ['清泉', '清泉', '整箱装 24箱装', 'QQ-ZXZ-24'],
  ['', '纸', 'A4 2袋装入', 'Z-A-4-2-DZR'],
  ['', '纸', '007 000 0012345678901234', 'Z-7-0-0012345678901234'],
  ['C++', 'c++书', 'C++入门', 'CS-RM'],
  ['清泉', '', '矿泉水', ''],
  ['清泉', '饮用水', '  ', ''],
])('%s, %s, %s gives "%s"', (brandName, groupName, name, code) => {
  expect(generateItemCode(name, undefined, { brandName, groupName })).toBe(code);
});

// The empty rule refuses too; a missing rule, as in the table above, does not.
test('a rule that does not allow typed codes gives no preview', () => {
  const codeBy = (rule: object) => generateItemCode('龙井', rule, { groupName: '绿茶' });
  expect([{ allowManualCode: false }, {}, { allowManualCode: true }].map(codeBy)).toEqual(['', '', 'LC-LJ']);
});

test('a typed code has its spaces removed and its full-width characters converted', () => {
  expect(normalizeManualItemCode('ab （1）× 2／c＿d')).toBe('ab(1)-2/c_d');
});
