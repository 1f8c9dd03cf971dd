/*
 * Holds the texts and columns with which approval records are shown and exported. Form columns are
 * derived from the template's fields, and values are formatted by their shape first: empty, list,
 * record, then plain value. The field type matters only for amounts.
 */
import type { ApprovalInstanceStatus, ApprovalTemplateField } from '../api/approval';
import { isRecord } from '../looseValues';

export const approvalStatusLabels: Record<ApprovalInstanceStatus, string> = {
  pending: '审批中',
  approved: '已通过',
  rejected: '已驳回',
  withdrawn: '已撤回',
  exception: '流程异常',
};

/** The columns that every export can have. */
export const approvalExportBaseFields = [
  { key: 'instanceNo', label: '审批单号' },
  { key: 'templateName', label: '审批模板' },
  { key: 'templateVersionNo', label: '模板版本' },
  { key: 'initiatorName', label: '申请人' },
  { key: 'initiatorDepartmentName', label: '申请部门' },
  { key: 'instanceStatus', label: '审批状态' },
  { key: 'submittedAt', label: '提交时间' },
  { key: 'completedAt', label: '完成时间' },
] as const;

export const approvalExportRowLimit = 50_000;

/** One column for each exportable control key: its first position and its last label win. */
export function approvalExportFormFields(fields: readonly ApprovalTemplateField[]): { key: string; label: string }[] {
  // Setting a Map key again replaces the label but keeps the position: a, d, a gives the columns
  // a, d with the later label of a. The prefix keeps control keys apart from the base columns.
  const labels = new Map(fields.filter(isExportable).map(field => [`form.${field.key}`, field.label]));
  return [...labels].map(([key, label]) => ({ key, label }));
}

/**
 * A field without the flag counts as exportable; only an explicit false excludes it.
 */
export const isExportable = (field: ApprovalTemplateField) => field.exportable !== false && field.type !== 'description';
export const isPrintable = (field: ApprovalTemplateField) => field.printable !== false && field.type !== 'description';

/** A submitted value as the drawer, the print and the export show it. */
export function formatApprovalFieldValue(field: Pick<ApprovalTemplateField, 'type'>, value: unknown): string {
  if (value === undefined || value === null || value === '') return '—';
  // An empty list joins to an empty string and so ends as the dash.
  if (Array.isArray(value)) return value.map(item => (isRecord(item) ? nameOf(item, 'name', 'label') : String(item))).join('、') || '—';
  if (isRecord(value)) return nameOf(value, 'name', 'label', 'address');
  // The locale format rounds to at most three decimals. Text that is not a number falls through
  // and is shown as it is.
  if (field.type === 'amount' && Number.isFinite(Number(value))) return `¥${Number(value).toLocaleString('zh-CN')}`;
  return String(value);
}

/**
 * Takes the first truthy key in the given order, so an empty name gives way to the label. A record
 * with none of them is shown as JSON.
 */
const nameOf = (record: Record<string, unknown>, ...keys: string[]) =>
  String(keys.map(key => record[key]).find(Boolean) ?? JSON.stringify(record));
