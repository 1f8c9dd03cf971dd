import type { HrLeaveTypeForm } from '../../../../../common/api/approval';
import { toCount } from './quantities';

/** The quantity due to an employee so far in the current period of an automatic grant. */
interface DueGrant {
  /** The first day of the period. */
  periodStart: string;
  count: number;
  expiresAt: string | null;
}

/** Company tenure counts from `hiredAt`, work tenure from `careerStart`. */
export function dueGrant(type: HrLeaveTypeForm, hiredAt: string, today: string, careerStart = hiredAt): DueGrant | undefined {
  const periodStart = periodStartOf(type, hiredAt, today);
  if (!periodStart || today < hiredAt) return undefined;
  const tenureStart = type.quotaRule === 'work_tenure' ? careerStart : hiredAt;
  const quota = toCount(quotaOf(type, Math.max(0, monthsBetween(tenureStart, periodStart))));
  const expiresAt = expiryOf(type, periodStart);
  if (!type.prorateByWorkDays) return { periodStart, count: quota, expiresAt };
  const monthsWorked = monthsBetween(hiredAt > periodStart ? hiredAt : periodStart, today) + 1;
  const step = toCount(type.minimumRelease);
  return { periodStart, count: Math.floor((quota * Math.min(12, monthsWorked)) / 12 / step) * step, expiresAt };
}

/** The last day on which a balance granted on the given day can be used; null when it never expires. */
export function expiryOf(type: HrLeaveTypeForm, grantedAt: string): string | null {
  if (type.validityMode === 'permanent') return null;
  const [year, month, day] = partsOf(grantedAt);
  const extension = (type.extensionEnabled && type.extensionMonths) || 0;
  if (type.validityMode === 'after_grant') {
    const months = (type.validityDurationValue ?? 1) * (type.validityDurationUnit === 'year' ? 12 : 1);
    return new Date(Date.parse(dayOf(year, month + months + extension, day)) - 86_400_000).toISOString().slice(0, 10);
  }
  const [lastMonth, lastDay] = [type.validityMonth ?? 12, type.validityDay ?? 31];
  return dayOf(dayOf(year, lastMonth, lastDay) < grantedAt ? year + 1 : year, lastMonth + extension, lastDay);
}

export function monthsBetween(from: string, to: string): number {
  const [[fromYear, fromMonth, fromDay], [toYear, toMonth]] = [partsOf(from), partsOf(to)];
  return (toYear - fromYear) * 12 + toMonth - fromMonth - (to < dayOf(toYear, toMonth, fromDay) ? 1 : 0);
}

function periodStartOf(type: HrLeaveTypeForm, hiredAt: string, today: string): string | undefined {
  const [year, month] = partsOf(today);
  const latest = (...days: string[]) => days.find(day => day <= today);
  if (type.grantMode === 'monthly_auto') return latest(dayOf(year, month, type.grantDay ?? 1), dayOf(year, month - 1, type.grantDay ?? 1));
  if (type.grantMode !== 'annual_auto') return undefined;
  const [grantMonth, grantDay] = type.grantAnchor === 'hire_date' ? partsOf(hiredAt).slice(1) : [type.grantMonth ?? 1, type.grantDay ?? 1];
  return latest(dayOf(year, grantMonth, grantDay), dayOf(year - 1, grantMonth, grantDay));
}

function quotaOf(type: HrLeaveTypeForm, tenureMonths: number): string | null {
  if (type.quotaRule === 'fixed') return type.fixedQuota;
  return (
    type.tiers.find(tier => tenureMonths >= tier.minimumMonths && tenureMonths < (tier.maximumMonths ?? Infinity))?.annualQuota ?? null
  );
}

const partsOf = (day: string) => day.split('-').map(Number);

/** Excess months carry over into the next year; a day beyond the month's end becomes its last day. */
function dayOf(year: number, month: number, day: number): string {
  const lastDay = new Date(Date.UTC(year, month, 0)).getUTCDate();
  return new Date(Date.UTC(year, month - 1, Math.min(day, lastDay))).toISOString().slice(0, 10);
}
