/*
 * Runs small sheets through `readSheetColumns`, which looks for the header line, and then
 * `readSheetRows`, which assigns columns to fields and reads the values. Both get the same fields
 * and hints, because a column chosen last time counts in either step. Several tests compare
 * `Object.values` of the first row, so their expected values stand in the order of the fields, not
 * of the columns.
 */
import { expect, test } from 'vitest';
import type { RunParamField } from '../../../../../common/skill/parameters';
import { readSheetColumns, readSheetRows, unusedColumns, withHeaderLine } from './sheetRows';

const field = (name: string, more: Partial<RunParamField> = {}): RunParamField => ({
  ...{ name, description: '', type: 'string', required: false, multiple: false },
  ...more,
});

// Width and punctuation are dropped before names are compared, so 售价（元） and 售价(元) are both 售价元.
// The last case is a single line that names no field: it gets header -1, and its cells go to the
// fields by position.
test.each([
  ['by their names', [['售价（元）', '商品名称'], [], ['9', '龙井']], {}],
  [
    'by the header chosen last time',
    [
      ['价', '品'],
      ['9', '龙井'],
    ],
    { name: '品', price: '价' },
  ],
  ['in order when no line is a header', [['龙井', '9']], {}],
])('columns feed fields %s', (_name, cells, hints) => {
  const fields = [field('name', { description: '请输入商品名称' }), field('price', { description: '售价(元)' })];
  expect(readSheetRows(readSheetColumns(cells, fields, hints), fields, hints).rows).toEqual([{ name: '龙井', price: '9' }]);
});

// In the second case 客户 alone makes the header, being part of 客户名称; 电话 and 联系手机 match no field, so
// their values stay empty. In the third, 10 and 138 hold no letter and can't be part of a name, so
// both lines are rows.
test.each([
  ['客户名称 / 手机号 / 说明', ['青岚', '138', '老客户'], 1],
  ['客户 / 电话 / 联系手机', ['青岚', '', ''], 1],
  ['10 / 138 / 已发货', ['10', '138', '已发货'], 2],
])('a first line “%s” is told from a task by what recorded fields ask for', (header, first, count) => {
  const fields = [
    field('inputStep2', { description: '请输入客户名称，1-100 个字' }),
    field('inputStep3', { description: '请填写11位手机号码' }),
    field('inputStep4', { description: '说明（待付款/已发货，选填）' }),
  ];
  const cells = [header.split(' / '), ['青岚', '138', '老客户']];
  const { rows } = readSheetRows(readSheetColumns(cells, fields, {}), fields, {});
  expect([rows.length, Object.values(rows[0])]).toEqual([count, first]);
});

// Cells that contain a field's subject are counted: more than one is needed, and none in the next
// line. 无姓名 / 138 has one, as has the last case, where a single cell mentions both fields. 测试姓名1 /
// 测试手机号1 has two, but so does the line below it.
test.each([
  ['客户姓名 / 手机号码', ['林晓 / 138'], ['林晓', '138'], 1],
  ['无姓名 / 138', ['林晓 / 138'], ['无姓名', '138'], 2],
  ['测试姓名1 / 测试手机号1', ['测试姓名2 / 测试手机号2'], ['测试姓名1', '测试手机号1'], 2],
  ['测试姓名 / 测试手机号', [], ['测试姓名', '测试手机号'], 1],
  ['姓名和手机号都待补 / 138', ['林晓 / 138'], ['姓名和手机号都待补', '138'], 2],
])('a first line “%s” is a header if it names several fields more exactly, and the next line doesn’t', (top, others, first, count) => {
  const fields = [field('inputStep2', { description: '请输入姓名' }), field('inputStep3', { description: '请输入手机号' })];
  const cells = [top, ...others].map(line => line.split(' / '));
  const { rows } = readSheetRows(readSheetColumns(cells, fields, {}), fields, {});
  expect([rows.length, Object.values(rows[0])]).toEqual([count, first]);
});

const payment = [
  field('inputStep2', { description: '收款单位' }),
  field('inputStep3', { description: '数量' }),
  field('inputStep4', { description: '单价' }),
  field('choiceStep5', { description: '客户等级', choice: 'option' }),
];
const goods = ['单价 / 数量 / 收款单位', '9 / 20 / 青岚茶业', '8 / 30 / 云溪茶庄'];

// The header's expected place counts from 0 among the lines that hold something. 收款 is accepted as
// part of 收款单位 because its line is wider than the title above. 单位 isn't, since the line above it
// is just as wide and whole names are then required.
test.each<[string, string[], number | undefined, string[]]>([
  ['in the first line', goods, 0, ['青岚茶业', '20', '9']],
  ['below a title', ['12月发货清单', ...goods], 1, ['青岚茶业', '20', '9']],
  ['below a title and a line about the sheet', ['12月发货清单', '制表：林晓 / 2026-12-01', ...goods], 2, ['青岚茶业', '20', '9']],
  ['below a title, in other words', ['12月发货清单', '单价（元） / 发货数量 / 收款', '9 / 20 / 青岚茶业'], 1, ['青岚茶业', '20', '9']],
  ['nowhere', ['9 / 20 / 青岚茶业', '8 / 30 / 云溪茶庄'], undefined, ['9', '20', '青岚茶业']],
  ['nowhere in a single line, which is then data', ['9 / 20 / 青岚茶业'], -1, ['9', '20', '青岚茶业']],
  ['not in data that mention a field', ['青岚茶业 / 20 / 9', '单位 / 30 / 8'], undefined, ['青岚茶业', '20', '9']],
])('the header is found %s', (_place, lines, headerLine, first) => {
  const cells = lines.map(line => line.split(' / '));
  const sheet = readSheetColumns(cells, payment, {});
  expect([sheet.headerLine, Object.values(readSheetRows(sheet, payment, {}).rows[0])]).toEqual([headerLine, first]);
});

test('a column without a name that was chosen last time doesn’t replace the one with the field’s name', () => {
  const cells = [
    ['', '数量', '单价'],
    ['1', '20', '9'],
  ];
  // The empty header cell makes the first column 第 1 列. `inputStep3` finds 数量 by its description
  // before hints for unnamed columns are tried; `inputStep2` finds nothing else and takes the
  // hint.
  const hints = { inputStep2: '第 1 列', inputStep3: '第 1 列' };
  const { rows } = readSheetRows(readSheetColumns(cells, payment, hints), payment, hints);
  expect(rows).toEqual([{ inputStep2: '1', inputStep3: '20', inputStep4: '9' }]);
});

test('the sum below the rows is none of them', () => {
  const cells = [...goods, ' / 合 计： / 50', '制表人 / 林晓 / 12月'].map(line => line.split(' / '));
  // The total is at index 3 of 5 lines, within the last three, and matches once its spaces are
  // removed. It is cut off with everything below, which leaves the header and two rows.
  expect(readSheetRows(readSheetColumns(cells, payment, {}), payment, {}).rows).toHaveLength(2);
});

test('a header that the user has moved names the columns anew', () => {
  const sheet = readSheetColumns([[], ['名单'], [''], ['乙', '甲', '乙'], ['1', '2', '3']], [], {});
  expect(sheet.numbers).toEqual([2, 4, 5]);
  const [one, other] = [field('a', { description: '甲' }), field('b', { description: '乙（2）' })];
  // The second 乙 is renamed 乙（2）, so field `b` reads the third column.
  expect(readSheetRows(withHeaderLine(sheet, 1), [one, other], {}).rows).toEqual([{ a: '2', b: '3' }]);
  expect(readSheetRows(withHeaderLine(sheet, -1), [one, other], {}).rows).toHaveLength(3);
});

test.each(['客户等级', '请选择客户等级'])('a choice called %s follows only the column with its name; others are told', description => {
  const payment = [field('inputStep3', { description: '数量' }), field('choiceStep5', { description, choice: 'option' })];
  const read = (header: string) => {
    const sheet = readSheetColumns(
      [
        ['序号', '数量', '备注', header],
        ['1', '20', '', '金牌'],
      ],
      payment,
      {},
    );
    const { rows, headerByField } = readSheetRows(sheet, payment, {});
    return [rows[0].choiceStep5, unusedColumns(sheet, payment, headerByField)];
  };
  // 数量 makes the first line a header in both calls. 等级 is left unused although it is part of 客户等级;
  // 序号 is passed over as numbering and 备注 because it holds no data.
  expect(read('客户等级')).toEqual(['金牌', []]);
  expect(read('等级')).toEqual([undefined, ['等级']]);
});
