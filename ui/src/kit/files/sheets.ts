import type { CellObject } from '@e965/xlsx';
import { decodeText } from '../../../../common/decodeText';
import { saveContentAsFile } from './saveContentAsFile';

const spreadsheetType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';

/** A name that spreadsheet programs accept for a sheet. */
export const toSheetName = (name: string, fallback = 'Sheet1'): string => {
  const allowed = name
    .replace(/[:\\/?*[\]]/g, '')
    .slice(0, 31)
    .replace(/^'+|'+$/g, '');
  return allowed.trim() ? allowed : fallback;
};

/** Writes one sheet and saves it; texts stay texts, so nothing in them is run as a formula. Widths are in characters. */
export async function exportSheet(
  fileName: string,
  sheetName: string,
  rows: (string | number | null)[][],
  widths?: number[],
): Promise<void> {
  const { utils, write } = await import('@e965/xlsx');
  const sheet = utils.aoa_to_sheet(rows);
  if (widths) sheet['!cols'] = widths.map(wch => ({ wch }));
  const book = utils.book_new();
  utils.book_append_sheet(book, sheet, toSheetName(sheetName));
  await saveContentAsFile(
    new Blob([write(book, { type: 'array', bookType: 'xlsx' })], { type: spreadsheetType }),
    /\.xlsx$/i.test(fileName) ? fileName : `${fileName}.xlsx`,
  );
}

/**
 * The cells of a workbook's first sheet, or of text pasted from a spreadsheet, as displayed text. With `asShown`, nothing in a text file is
 * parsed as a number or date, plain dates read 2025/3/5, and numbers keep their digits and sign. Blank lines stay, so that each line has its
 * place in the sheet.
 */
export async function readSheet(source: File | string, { asShown = false } = {}): Promise<string[][]> {
  const { read, utils } = await import('@e965/xlsx');
  const options = { dense: true, ...(asShown && { raw: true, dateNF: 'yyyy/m/d', cellNF: true }) };
  const book = typeof source === 'string' ? undefined : read(await contentOf(source), options);
  if (book && !book.Sheets[book.SheetNames[0]]) throw new Error('表格中没有可读取的工作表');
  for (const cell of (asShown && book?.Sheets[book.SheetNames[0]]['!data']?.flat()) || []) if (cell?.t === 'n') cell.w = shownNumber(cell);
  const rows = book
    ? utils.sheet_to_json<unknown[]>(book.Sheets[book.SheetNames[0]], { header: 1, range: 0, raw: false, defval: '' })
    : readPasted(source as string);
  const texts = rows.map(row => row.map(cell => String(cell ?? '')));
  return texts.slice(0, texts.findLastIndex(row => row.some(cell => cell.trim())) + 1);
}

/** What a spreadsheet program shows of a number in a column that is wide enough. */
function shownNumber({ v, z, w }: CellObject): string {
  const value = Number(v);
  const text = String(Number.isSafeInteger(value) ? value : Number(value.toPrecision(15)));
  const shown = w === undefined || (z === 'General' && !text.includes('e')) ? text : w;
  // Some formats mark negative numbers only by a colour.
  return value < 0 && /[1-9]/.test(shown) && !/[-−(（]/.test(shown) ? `-${shown}` : shown;
}

/** Text files are decoded here, because the workbook reader doesn't recognise GB18030. */
async function contentOf(file: File): Promise<ArrayBuffer | Uint8Array> {
  const content = await file.arrayBuffer();
  if (!/\.(csv|tsv|txt)$/i.test(file.name)) return content;
  return new TextEncoder().encode(`\uFEFF${decodeText(content)}`);
}

/** Copied cells: columns between tabs, rows between line breaks, quotes around cells that hold either. */
function readPasted(text: string): string[][] {
  const rows: string[][] = [[]];
  const cells = /("(?:[^"]|"")*"(?=\t|\r?\n|$)|[^\t\r\n]*)(\t|\r\n|\n|\r|$)/g;
  for (const [, cell, end] of text.matchAll(cells)) {
    rows.at(-1)!.push(cell.startsWith('"') && cell.endsWith('"') && cell.length > 1 ? cell.slice(1, -1).replaceAll('""', '"') : cell);
    if (!end) break;
    if (end !== '\t') rows.push([]);
  }
  return rows;
}
