import type { HrLeaveBalance, HrLeaveImportError, HrLeaveType, HrLeaveTypeScope } from '../../../../../common/api/approval';
import { codeTable, toBeijingValue } from '../../../kit';

export const leaveUnits = codeTable({ day: ['按天'], hour: ['按小时'], half_day: ['按半天'] });
export const dayCalculations = codeTable({ natural_day: ['自然日'], workday: ['工作日'] });

export const grantModeLabels = {
  annual_auto: '按年自动发放',
  monthly_auto: '按月自动发放',
  manual_import: '手动导入余额',
  overtime_comp: '加班自动调休',
};

const storedGrantModes: Record<HrLeaveType['grantMode'], { name: string; caption?: string }> = {
  annual_auto: { name: grantModeLabels.annual_auto },
  monthly_auto: { name: grantModeLabels.monthly_auto },
  manual_import: { name: grantModeLabels.manual_import },
  overtime_comp: { name: grantModeLabels.overtime_comp },
  unlimited: { name: '不限额' },
  manual: { name: grantModeLabels.manual_import },
  overtime_conversion: { name: grantModeLabels.overtime_comp },
  work_tenure_monthly: { name: '按工龄发放', caption: '按月计算，最低释放 0.5 天' },
  company_tenure_anniversary: { name: '按司龄发放', caption: '每年入职周年发放' },
};

export const grantTextsOf = ({ limitMode, grantMode }: HrLeaveType) =>
  storedGrantModes[limitMode === 'unlimited' ? 'unlimited' : grantMode] ?? { name: grantMode };

export const unitWordOf = ({ unit }: { unit: string }) => (unit === 'hour' ? '小时' : '天');

export const scopeIdsOf = (scopes: HrLeaveTypeScope[], scopeType: HrLeaveTypeScope['scopeType']) =>
  scopes.flatMap(scope => (scope.scopeType === scopeType && scope.scopeValueId) || []);

export function scopeSummary(scopes: HrLeaveTypeScope[] = []): string {
  const [departments, employees] = [scopeIdsOf(scopes, 'department').length, scopeIdsOf(scopes, 'archive').length];
  return [departments > 0 && `${departments} 个部门`, employees > 0 && `${employees} 名员工`].filter(Boolean).join('、') || '全公司';
}

/** A balance with the word for its type's unit, which is empty for a type that isn't listed. */
export type ShownLeaveBalance = HrLeaveBalance & { unitWord: string };

/** Without trailing zeros: 5.5000 is 5.5, with its unit 5.5 天. */
export const formatLeaveQuantity = (quantity: string | undefined, unitWord = '') =>
  `${Number(quantity || 0).toLocaleString('zh-CN', { maximumFractionDigits: 4 })} ${unitWord}`.trim();

/** A stored quota as a person would type it; what is being typed stays. */
export const typedQuota = (quota: string) => (/^\d+\.\d{4}$/.test(quota) ? String(Number(quota)) : quota);

export const formatLeaveDate = (day: string | null | undefined, absent = '—') => (day && toBeijingValue(day, 'date')) || absent;

/** Starts with a byte order mark, so that spreadsheet programs read it as UTF-8. */
export function importErrorsAsCsv(errors: HrLeaveImportError[]): string {
  const quoted = (text = '') => `"${text.replaceAll('"', '""')}"`;
  return [
    '\uFEFF行号,字段,错误原因',
    ...errors.map(({ rowNumber, field, message }) => `${rowNumber},${quoted(field)},${quoted(message)}`),
  ].join('\n');
}
