/*
 * Builds the leave type records that the approval data starts with. Each record is the shared
 * default form for a type code, overlaid with a name, an id and a version. Both lists are
 * functions, so a call assembles new record objects rather than handing out shared ones.
 */
import type { HrLeaveType, HrLeaveTypeForm } from '../../../../../common/api/approval';
import { applyLeaveGrantMode, createLeaveTypeForm, minimumQuantitiesOf } from '../../../../../common/approval';

/**
 * `more` is spread last, so it can replace anything before it: the service leave ends up with
 * policy version 3, not 1. The sample requests rely on the id pattern, as in `leave-sick_leave`.
 */
const stored = (form: HrLeaveTypeForm, typeName: string, more: Partial<HrLeaveType> = {}): HrLeaveType => ({
  ...form,
  id: `leave-${form.typeCode}`,
  typeName,
  policyVersion: 1,
  ...more,
});

/**
 * Approved overtime is credited to the first active type whose grant mode starts with `overtime_`.
 */
export const startLeaveTypes = (): HrLeaveType[] => [
  stored(createLeaveTypeForm('personal_leave'), '事假'),
  stored(applyLeaveGrantMode(createLeaveTypeForm('sick_leave'), 'annual_auto'), '病假'),
  stored(applyLeaveGrantMode(createLeaveTypeForm('compensatory_leave'), 'overtime_comp'), '调休假', {
    unit: 'hour',
    ...minimumQuantitiesOf('hour'),
  }),
  stored(createLeaveTypeForm('annual_leave'), '年假'),
];

/**
 * The tiers meet at 36 months, and the null maximum leaves the last one open.
 */
export const seedLeaveTypes = (): HrLeaveType[] => [
  // Stored in the older format.
  stored(createLeaveTypeForm('service_leave'), '司龄假', {
    limitMode: 'balance',
    grantMode: 'company_tenure_anniversary',
    validityMode: 'fixed_months',
    validityMonths: 12,
    unit: 'half_day',
    policyVersion: 3,
    scopes: [{ scopeType: 'department', scopeValueId: 'dept-10' }],
    tiers: [
      { tenureBasis: 'company', minimumMonths: 0, maximumMonths: 36, annualQuota: '1.0000', sortOrder: 0 },
      { tenureBasis: 'company', minimumMonths: 36, maximumMonths: null, annualQuota: '3.0000', sortOrder: 1 },
    ],
  }),
  stored(createLeaveTypeForm('marriage_leave'), '婚假', { dayCalculation: 'natural_day', typeStatus: 'inactive' }),
];
