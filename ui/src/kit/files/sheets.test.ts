/*
 * Checks the name given to a download and the rows read from pasted text, a CSV file and a
 * workbook, along with the clean-up of sheet names.
 */
import { expect, test } from 'vitest';
import { downloadFileName } from './downloadFile';
import { readSheet, toSheetName } from './sheets';

test.each([
  ['https://files.example.com/a/photo?sign=1#x', 'image/jpeg; charset=x', undefined, 'photo.jpg'],
  ['https://files.example.com/a/', 'video/mp4', undefined, 'download.mp4'],
  ['https://files.example.com/a/photo', 'image/png', '合同.PDF', '合同.PDF'],
  ['https://files.example.com/a/data', 'application/x-unknown', undefined, 'data'],
])('%s of type %s is saved under a sensible name', (url, type, name, wanted) => expect(downloadFileName(url, type, name)).toBe(wanted));

test('sheets are read from copied cells and from files of Chinese spreadsheet programs', async () => {
  // The quoted cell keeps its line break, and its doubled quotes become single ones; the blank
  // line stays as a row, but the one after the final break is cut.
  expect(await readSheet('姓名\t说明\r\n王小明\t"两行\n""引号"""\r\n\r\n李娜\t\n')).toEqual([
    ['姓名', '说明'],
    ['王小明', '两行\n"引号"'],
    [''],
    ['李娜', ''],
  ]);
  const gb18030 = new Uint8Array([0xd0, 0xd5, 0xc3, 0xfb, 0x2c, 0x30, 0x30, 0x37, 0x0a]); // 姓名,007
  expect(await readSheet(new File([gb18030], 'a.csv'))).toEqual([['姓名', '007']]);
  const { utils, write } = await import('@e965/xlsx');
  // With a range that starts at row 3, the two rows above must still come out blank.
  const below = { ...utils.aoa_to_sheet([[], [], ['姓名'], ['林晓']]), '!ref': 'A3:A4' };
  const file = new File([write(utils.book_new(below), { type: 'array', bookType: 'xlsx' })], 'a.xlsx');
  expect((await readSheet(file)).map(([cell = '']) => cell)).toEqual(['', '', '姓名', '林晓']);
  expect(toSheetName('薪资:2024/05')).toBe('薪资202405');
  expect(toSheetName('[]', '成本明细')).toBe('成本明细');
});
