// How approvals affect balances: leave is reserved while its request is pending, and approved overtime becomes compensatory leave.
import type { HrLeaveType } from '../../../../../common/api/approval';
import { chosenLeaveTypeIds, timeSettingsOf } from '../../../../../common/approval';
import { beijingDay } from '../../../beijingDay';
import type { Employee } from '../../../company';
import { Refusal } from '../../../kit';
import type { StoredInstance } from '../instance';
import { addLot, endHold, hold } from './account';
import type { LeaveBooks } from './books';
import { expiryOf, monthsBetween } from './grants';
import { toCount, toQuantity } from './quantities';

/** The value of a business control; `duration` is in the control's unit. */
export interface BusinessValue {
  label: string;
  duration: number;
  leaveTypeId?: string;
  /** The first day of a leave. */
  startDate?: string;
}

/** An approved leave, in days. With `calendarDays`, days off count towards them too. */
export interface ApprovedLeave {
  archiveId: string;
  startDate: string;
  days: number;
  calendarDays: boolean;
}

export function approvedLeaves(instances: StoredInstance[]): ApprovedLeave[] {
  return instances.flatMap(instance => {
    const request = instance.instanceStatus === 'approved' && businessRequest(instance, 'business_leave');
    if (!request || !request.value.startDate) return [];
    const { startDate, duration } = request.value;
    const { unit, hoursPerDay, durationCalculation } = timeSettingsOf(request.field);
    const days = unit === 'hour' ? duration / hoursPerDay : duration;
    return { archiveId: instance.initiatorArchiveId, startDate, days, calendarDays: durationCalculation === 'natural' };
  });
}

/** Refuses a request for leave that the applicant may not take or does not have. */
export function holdRequestedLeave(books: LeaveBooks, instance: StoredInstance, applicant: Employee): void {
  const request = businessRequest(instance, 'business_leave');
  if (!request) return;
  const type = books.types.find({ id: applicant.teamId }, request.value.leaveTypeId ?? '');
  const tenure = monthsBetween(applicant.hiredAt, beijingDay(instance.submittedAt));
  const isOffered = type.typeStatus === 'active' && chosenLeaveTypeIds(request.field, [type]).includes(type.id);
  if (!isOffered || !books.appliesTo(type, applicant) || tenure < type.newHireWaitMonths)
    throw new Refusal(400, `${applicant.realName}不能申请${type.typeName}`, 'LEAVE_NOT_ALLOWED');
  if (type.limitMode !== 'balance') return;
  hold(books.accountOf(applicant, type), instance.id, request.countIn(type), {
    entryType: '申请冻结',
    reason: instance.instanceNo,
    createdAt: instance.submittedAt,
  });
}

/** Books the effect of a finished request on the applicant's balances. */
export function settleEndedRequest(books: LeaveBooks, instance: StoredInstance, applicant: Employee): void {
  const team = { id: applicant.teamId };
  const approved = instance.instanceStatus === 'approved';
  const { instanceNo: reason, completedAt: createdAt } = instance;
  const leave = businessRequest(instance, 'business_leave');
  if (leave) {
    const type = books.types.find(team, leave.value.leaveTypeId ?? '');
    const account = books.accountOf(applicant, type);
    // Taking what was frozen leaves the available quantity as it is, so the entry names the quantity in words.
    const taken = `${Number(toQuantity(leave.countIn(type)))} ${type.unit === 'hour' ? '小时' : '天'}`;
    endHold(account, instance.id, approved ? 'consumed' : 'available', {
      entryType: approved ? '请假扣减' : '解除冻结',
      reason: approved ? `${reason}，使用已冻结的 ${taken}` : reason,
      createdAt,
    });
  }
  const overtime = approved && businessRequest(instance, 'business_overtime');
  const type = books.listTypes(team).find(entry => entry.typeStatus === 'active' && entry.grantMode.startsWith('overtime_'));
  if (!overtime || !type) return;
  const grantedAt = beijingDay(instance.completedAt);
  const source = {
    sourceType: '加班调休',
    sourceId: reason,
    grantedAt,
    expiresAt: expiryOf(type, grantedAt),
    policyVersion: type.policyVersion,
  };
  addLot(books.accountOf(applicant, type), source, 'granted', overtime.countIn(type), { entryType: '加班调休', reason, createdAt });
}

function businessRequest({ templateSnapshot, formValues }: StoredInstance, controlType: string) {
  const field = templateSnapshot.form?.fields.find(entry => entry.type === controlType);
  const value = field && (formValues[field.key] as BusinessValue | undefined);
  if (!field || !value) return undefined;
  const { unit, hoursPerDay } = timeSettingsOf(field);
  const hours = unit === 'hour' ? value.duration : value.duration * hoursPerDay;
  return { field, value, countIn: (type: HrLeaveType) => toCount(type.unit === 'hour' ? hours : hours / hoursPerDay) };
}
