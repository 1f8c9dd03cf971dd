/*
 * Maps status codes to a label and, for some, a tone, and derives from that one table the filter
 * choices for orders, receipts and inspection results, as well as a status column for lists.
 */
import { type Column, codeTable, ToneChip } from '../../../kit';

/** The statuses of orders, receipts, inspections and returns. */
export const purchaseStatuses = codeTable({
  DRAFT: ['草稿', 'warning'],
  SUBMITTED: ['已提交', 'info'],
  PART_RECEIVED: ['部分收货', 'warning'],
  RECEIVED: ['已收货', 'success'],
  PART_PAID: ['部分付款', 'warning'],
  PAID: ['已付款', 'success'],
  CLOSED: ['已关闭'],
  VOIDED: ['已作废'],
  PROCESSING: ['处理中', 'warning'],
  COMPLETED: ['已完成', 'success'],
  FAILED: ['失败', 'danger'],
  PENDING: ['待检', 'warning'],
  QUALIFIED: ['合格', 'success'],
  PARTIAL: ['部分合格', 'warning'],
  UNQUALIFIED: ['不合格', 'danger'],
});

/**
 * Labels are looked up in the table, so filters and chips share their wording. The argument order
 * is the order of the choices.
 */
const choices = (...codes: string[]) => codes.map(value => ({ value, label: purchaseStatuses.label(value) }));

export const orderStatusChoices = choices('DRAFT', 'SUBMITTED', 'PART_RECEIVED', 'RECEIVED', 'PART_PAID', 'PAID', 'CLOSED', 'VOIDED');
export const receiptStatusChoices = choices('PROCESSING', 'COMPLETED', 'FAILED');
export const resultChoices = choices('PENDING', 'QUALIFIED', 'PARTIAL', 'UNQUALIFIED');

/**
 * Fits rows of whatever type, as long as they have a string `status`.
 */
export const statusColumn: Column<{ status: string }> = {
  title: '状态',
  cell: row => <ToneChip table={purchaseStatuses} code={row.status} />,
};
