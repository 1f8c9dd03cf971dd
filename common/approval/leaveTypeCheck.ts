/*
 * Finds the first rule that a leave type breaks and returns its message, or undefined when none is
 * broken. The general fields are checked first, then the grant settings, and the validity only if
 * the grant has no problem. The checks read the type without changing it, so normalization has to
 * happen before the call.
 */
import type { HrLeaveTypeForm, HrLeaveTypeTier } from '../api/approval';

/** The days of a month in a leap year, so that 29 February can be chosen. */
export const daysInMonth = (month: number) => new Date(Date.UTC(2000, month, 0)).getUTCDate();

/** The first problem with a payload; undefined if it can be saved. */
export function validateLeaveType(type: HrLeaveTypeForm): string | undefined {
  if (!type.typeName.trim() || !type.typeCode.trim()) return '请填写假期名称和假期编码';
  if (!/^[a-z][a-z0-9_]*$/.test(type.typeCode.trim())) return '假期编码只能包含小写字母、数字和下划线';
  if (type.scopes.length === 0) return '请至少选择一个适用范围';
  // Written as a negated comparison so that a missing value or NaN fails as well.
  if (type.newHireRule === 'after_months' && !(type.newHireWaitMonths >= 1)) return '请填写新员工请假限制月数';
  if (!isQuantity(type.hoursPerDay) || Number(type.hoursPerDay) === 0) return '一天折算小时数必须大于0';
  // Unlimited types skip both checks because they have neither a grant nor an expiry to verify.
  return type.limitMode === 'unlimited' ? undefined : (grantProblem(type) ?? validityProblem(type));
}

const isQuantity = (value: unknown) => Number.isFinite(Number(value)) && Number(value) >= 0;
const isWithin = (value: number | null, max: number): value is number => value !== null && value >= 1 && value <= max;
/**
 * The month is checked first, since the day's upper limit is computed from it. 30 February fails,
 * 29 February passes.
 */
const isRealDate = (month: number | null, day: number | null) => isWithin(month, 12) && isWithin(day, daysInMonth(month));

function grantProblem(type: HrLeaveTypeForm): string | undefined {
  const annual = type.grantMode === 'annual_auto';
  if (!annual && type.grantMode !== 'monthly_auto') return undefined;
  if (annual && type.grantAnchor === 'calendar_year' && !isRealDate(type.grantMonth, type.grantDay)) return '请设置有效的年度发放日期';
  if (!annual && !isWithin(type.grantDay, 31)) return '请设置每月发放日期';
  if (type.quotaRule === 'fixed') return isQuantity(type.fixedQuota) ? undefined : '请填写有效的固定发放额度';
  return annual ? tiersProblem(type.tiers) : undefined;
}

function tiersProblem(given: HrLeaveTypeTier[]): string | undefined {
  if (given.length === 0) return '请至少设置一条额度阶梯';
  // Sorts a copy, so the order in the caller's form is kept.
  const tiers = [...given].sort((one, other) => one.minimumMonths - other.minimumMonths);
  if (tiers[0].minimumMonths !== 0 || tiers[tiers.length - 1].maximumMonths !== null) return '额度阶梯必须从0开始且最后一档不设上限';
  for (const [index, tier] of tiers.entries()) {
    if (!isQuantity(tier.annualQuota)) return '请填写有效的阶梯额度';
    // A maximum is exclusive and must equal the next minimum: 0–12 followed by 12–120 passes,
    // while 0–12 followed by 13–120 leaves a gap.
    if (tiers[index + 1] && tier.maximumMonths !== tiers[index + 1].minimumMonths) return '额度阶梯必须连续且不能重叠';
  }
  return undefined;
}

function validityProblem(type: HrLeaveTypeForm): string | undefined {
  if (type.validityMode === 'after_grant' && !(type.validityDurationValue && type.validityDurationUnit)) return '请完整设置假期有效时长';
  if (type.validityMode === 'annual_fixed_date') {
    if (!type.validityMonth || !type.validityDay) return '请完整设置每年失效日期';
    if (!isRealDate(type.validityMonth, type.validityDay)) return '请设置有效的每年失效日期';
  }
  return type.extensionEnabled && !type.extensionMonths ? '请填写延长有效期月数' : undefined;
}
