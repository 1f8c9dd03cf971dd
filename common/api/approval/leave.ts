import { type FormFile, type ItemPage, operation, type PageQuery } from '../contract';

export type LeaveGrantMode = 'annual_auto' | 'monthly_auto' | 'manual_import' | 'overtime_comp';
export type LegacyLeaveGrantMode = 'unlimited' | 'manual' | 'overtime_conversion' | 'work_tenure_monthly' | 'company_tenure_anniversary';
export type LeaveQuotaRule = 'fixed' | 'company_tenure' | 'work_tenure';
export type LeaveValidityMode = 'permanent' | 'after_grant' | 'annual_fixed_date';

export interface HrLeaveTypeScope {
  scopeType: 'all' | 'department' | 'archive';
  /** A department or an employee archive; null for the whole company. */
  scopeValueId: string | null;
}

/** A tenure range in months; the lower bound is inclusive, the upper bound exclusive. */
export interface HrLeaveTypeTier {
  id?: string;
  tenureBasis: 'work' | 'company';
  minimumMonths: number;
  maximumMonths: number | null;
  annualQuota: string;
  sortOrder: number;
}

/** A leave type as the editor holds and sends it. Decimals are sent as strings. Stored types may still hold the older values. */
export interface HrLeaveTypeForm {
  id?: string;
  typeCode: string;
  typeName: string;
  typeStatus: 'active' | 'inactive' | 'deleted';
  policyVersion?: number | string;
  /** `freeze` freezes the remaining balances while the type is disabled; any other value keeps them. */
  disableHandling: string;
  scopes: HrLeaveTypeScope[];
  newHireRule: 'immediate' | 'after_months' | 'after_probation';
  newHireWaitMonths: number;
  unit: 'day' | 'hour' | 'half_day';
  dayCalculation: 'natural_day' | 'workday';
  hoursPerDay: string | number;
  minimumApplicationQuantity: string;
  minimumRelease: string;
  limitMode: 'unlimited' | 'balance';
  grantMode: LeaveGrantMode | LegacyLeaveGrantMode;
  grantAnchor: 'calendar_year' | 'hire_date' | null;
  grantFrequency: 'monthly' | 'anniversary' | 'event' | 'none';
  grantMonth: number | null;
  grantDay: number | null;
  quotaRule: LeaveQuotaRule | null;
  fixedQuota: string | null;
  prorateByWorkDays: boolean;
  tiers: HrLeaveTypeTier[];
  validityMode: LeaveValidityMode | 'fixed_months' | 'calendar_year';
  validityDurationValue: number | null;
  validityDurationUnit: 'month' | 'year' | null;
  validityMonth: number | null;
  validityDay: number | null;
  /** Only in older records, with `fixed_months`. */
  validityMonths?: number;
  extensionEnabled: boolean;
  extensionMonths: number | null;
}

export type HrLeaveType = HrLeaveTypeForm & { id: string; policyVersion: number | string };

/** One employee's balance of one leave type, in the type's unit. */
export interface HrLeaveBalance {
  archiveId: string;
  leaveTypeId: string;
  employeeName: string;
  employeeNo: string;
  departmentName: string;
  leaveTypeName: string;
  leaveTypeCode: string;
  limitMode: HrLeaveType['limitMode'];
  available: string;
  frozen: string;
  consumed: string;
  nextExpiresAt: string | null;
}

/** One grant or adjustment of a balance. Kind and state arrive as display texts. */
export interface HrLeaveBalanceLot {
  id: string;
  sourceType: string;
  sourceId: string;
  lotStatus: string;
  granted: string;
  adjusted: string;
  available: string;
  frozen: string;
  consumed: string;
  expired: string;
  grantedAt: string;
  expiresAt: string | null;
  policyVersion: number | string;
}

export interface HrLeaveBalanceLedgerEntry {
  id: string;
  entryType: string;
  /** The signed change of the available quantity. */
  quantity: string;
  availableBefore: string;
  availableAfter: string;
  reason: string;
  createdAt: string;
}

export interface HrLeaveBalanceAdjustment {
  archiveId: string;
  leaveTypeId: string;
  /** Positive adds a lot; negative is taken from the lots that expire first. */
  quantity: string;
  expiresAt: string | null;
  reason: string;
}

export interface HrLeaveImportRow {
  rowNumber: number;
  employeeName: string;
  employeeNo: string;
  leaveTypeName: string;
  leaveTypeCode: string;
  quantity: string;
  /** Empty: never expires. */
  expiresAt: string;
  reason: string;
}

export interface HrLeaveImportError {
  rowNumber: number;
  /** Empty: the whole row. */
  field: string;
  message: string;
}

/** A checked import file; nothing is booked until its token is applied. */
export interface HrLeaveBalanceImport {
  valid: boolean;
  rows: HrLeaveImportRow[];
  errors: HrLeaveImportError[];
  validationToken: string;
}

export interface HrLeaveBalanceFilters {
  keyword?: string;
  departmentId?: string;
  leaveTypeId?: string;
}

export const leaveTable = {
  listHrLeaveTypes: operation('GET /api/enterprise/hr/leave/types', (withInactive: boolean) => ({ query: { withInactive } })).returns<{
    leaveTypes: HrLeaveType[];
  }>(),
  createHrLeaveType: operation('POST /api/enterprise/hr/leave/types')
    .takes<HrLeaveTypeForm>()
    .keyed()
    .returns<{ leaveType: HrLeaveType }>(),
  updateHrLeaveType: operation('PUT /api/enterprise/hr/leave/types/:id').takes<HrLeaveTypeForm>().returns<{ leaveType: HrLeaveType }>(),
  setHrLeaveTypeStatus: operation('PATCH /api/enterprise/hr/leave/types/:id/status', (id: string, status: 'active' | 'inactive') => ({
    path: { id },
    body: { status },
  })).returns<object>(),

  listHrLeaveBalances: operation('GET /api/enterprise/hr/leave/balances')
    .takes<HrLeaveBalanceFilters & PageQuery>()
    .returns<ItemPage<HrLeaveBalance>>(),
  listHrLeaveBalanceLots: operation('GET /api/enterprise/hr/leave/balances/:archiveId/:leaveTypeId/lots')
    .takes<undefined>()
    .returns<{ lots: HrLeaveBalanceLot[] }>(),
  listHrLeaveBalanceLedger: operation(
    'GET /api/enterprise/hr/leave/balances/:archiveId/:leaveTypeId/ledger',
    (archiveId: string, leaveTypeId: string, page: number, pageSize: number) => ({
      path: { archiveId, leaveTypeId },
      query: { page, pageSize },
    }),
  ).returns<ItemPage<HrLeaveBalanceLedgerEntry>>(),
  adjustHrLeaveBalance: operation('POST /api/enterprise/hr/leave/balances/adjust')
    .takes<HrLeaveBalanceAdjustment>()
    .keyedIn({ field: 'clientRequestId', prefix: 'admin-adjust-' }, { honoured: true, record: ['archiveId', 'leaveTypeId'] })
    .returns<object>(),
  exportHrLeaveBalances: operation('GET /api/enterprise/hr/leave/balances/export').takes<HrLeaveBalanceFilters>().returnsFile(),
  downloadHrLeaveBalanceImportTemplate: operation('GET /api/enterprise/hr/leave/balances/import-template').takes<undefined>().returnsFile(),
  validateHrLeaveBalanceImport: operation('POST /api/enterprise/hr/leave/balances/import/validate', (file: FormFile) => ({
    form: { file },
  }))
    .unkeyed()
    .returns<HrLeaveBalanceImport>(),
  applyHrLeaveBalanceImport: operation('POST /api/enterprise/hr/leave/balances/import/apply', (validationToken: string) => ({
    body: { validationToken },
  }))
    .keyedIn({ field: 'idempotencyKey', prefix: 'admin-import-' }, { honoured: true })
    .returns<{ appliedCount: number }>(),
};
