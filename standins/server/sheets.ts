import { read, SSF, utils, write } from '@e965/xlsx';
import { typeOf } from './fileTypes';
import { Refusal, Reply } from './kit';

/** A workbook of one sheet. Texts stay texts, so nothing in them runs as a formula. */
export function makeSheet(name: string, rows: unknown[][], columnWidth = 18): Buffer {
  const sheet = utils.aoa_to_sheet(rows);
  const { e: end } = utils.decode_range(sheet['!ref'] ?? 'A1');
  sheet['!cols'] = Array.from({ length: end.c + 1 }, () => ({ wch: columnWidth }));
  const book = utils.book_new();
  utils.book_append_sheet(book, sheet, name);
  return write(book, { type: 'buffer', bookType: 'xlsx' });
}

export const sheetReply = (content: Buffer) => new Reply(content, { headers: { 'content-type': typeOf('.xlsx') } });

/** The cells of an uploaded workbook's first sheet as trimmed texts, dates as 2025-03-05. Row 1 is at index 0; blank rows stay. */
export async function readUploadedSheet(file: unknown): Promise<string[][]> {
  if (!(file instanceof Blob)) throw new Refusal(400, '缺少文件', 'NO_FILE');
  const content = Buffer.from(await file.arrayBuffer());
  try {
    const book = read(content, { cellNF: true, dense: true });
    const rows = book.Sheets[book.SheetNames[0]]['!data'] ?? [];
    return Array.from(rows, row =>
      Array.from(row ?? [], cell => {
        const isDate = cell?.t === 'n' && SSF.is_date(cell.z ?? '');
        return isDate ? SSF.format('yyyy-mm-dd', cell.v) : String(cell?.v ?? '').trim();
      }),
    );
  } catch {
    throw new Refusal(400, '无法读取该文件，请使用 Excel 模板', 'UNREADABLE_SHEET');
  }
}
