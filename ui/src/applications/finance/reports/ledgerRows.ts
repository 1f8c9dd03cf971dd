import type { LedgerEntryRow } from '../../../api';
import { codeTable, toBeijingValue } from '../../../kit';
import { getEntryTypeMeta, hasDueDate } from '../bookkeeping';

export const ENTRY_SOURCE_LABELS = codeTable({
  quick_entry: ['记一笔'],
  bank_import: ['银行导入'],
  settlement: ['核销生成'],
  manual: ['手工录入'],
});

/** Ids are unique only within one store. */
export const ledgerRowKey = (row: LedgerEntryRow): string => `${row.source}-${row.id}`;

/** When an entry was booked, in Beijing time like the accounting months; undefined if the time is invalid. */
export function bookingTime({ createdAt }: Pick<LedgerEntryRow, 'createdAt'>): { day: string; full: string } | undefined {
  const date = createdAt && toBeijingValue(createdAt, 'date');
  if (!date) return undefined;
  return { day: date.slice(5), full: new Date(createdAt).toLocaleString('zh-CN', { timeZone: 'Asia/Shanghai', hourCycle: 'h23' }) };
}

/** Vouchers are stored as a list of addresses, or as its JSON text. */
export function voucherUrlsOf(stored: unknown): string[] {
  try {
    const list = typeof stored === 'string' ? JSON.parse(stored) : stored;
    return Array.isArray(list) ? list.filter(url => typeof url === 'string' && url) : [];
  } catch {
    return []; // the text is not a JSON list
  }
}

export function voucherFileName(url: string, position: number): string {
  try {
    return decodeURIComponent(new URL(url, 'http://base/').pathname.split('/').at(-1) ?? '') || `凭证${position}`;
  } catch {
    return `凭证${position}`;
  }
}

/** The label of a settled document: turned into income or expense. */
export const settledInto = (row: LedgerEntryRow): string => (getEntryTypeMeta(row.entryType).tone === 'income' ? '已转收入' : '已转支出');

export function settleStatusText(row: LedgerEntryRow): string {
  if (!hasDueDate(row.entryType)) return '';
  if (row.settleStatus === 'none') return '未核销';
  return row.settleStatus === 'partial' ? '部分核销' : `已核销（${settledInto(row)}）`;
}

const LEDGER_EXPORT_COLUMNS: [header: string, value: (row: LedgerEntryRow) => string | number | undefined][] = [
  ['记账日期', row => bookingTime(row)?.full],
  ['业务日期', row => row.entryDate],
  ['记账类型', row => row.entryTypeLabel],
  ['金额', row => row.amount],
  ['已核销', row => (hasDueDate(row.entryType) ? row.settledAmount : undefined)],
  ['未核销', row => (hasDueDate(row.entryType) ? row.openAmount : undefined)],
  ['核销状态', settleStatusText],
  ['公司主体', row => row.companyName],
  ['银行账户', row => row.accountName],
  ['往来企业', row => row.counterpartyName],
  ['会计科目', row => row.subjectName],
  ['收支类型', row => row.paymentTypeName],
  ['摘要', row => row.summary],
  ['到期日期', row => row.dueDate],
  ['单号', row => row.serialNo],
  ['来源', row => ENTRY_SOURCE_LABELS.label(row.entrySource)],
  ['附件数', row => row.voucherCount],
];

/** The cells and the column widths of the exported sheet. Numbers stay numbers. */
export function toLedgerSheet(rows: LedgerEntryRow[]) {
  const headers = LEDGER_EXPORT_COLUMNS.map(([header]) => header);
  return {
    cells: [headers, ...rows.map(row => LEDGER_EXPORT_COLUMNS.map(([, value]) => value(row) ?? null))],
    widths: headers.map(header => (header.length <= 3 ? 12 : 16)),
  };
}
