import { type FormFile, operation } from '../contract';

/** Attendance and leave. */
export const attendanceTable = {
  getHrAttendanceOverview: operation('GET /api/enterprise/hr/attendance/overview'),
  listHrAttendanceRules: operation('GET /api/enterprise/hr/attendance/rules'),
  createHrAttendanceRule: operation('POST /api/enterprise/hr/attendance/rules'),
  updateHrAttendanceRule: operation('PUT /api/enterprise/hr/attendance/rules/:id'),
  copyHrAttendanceRule: operation('POST /api/enterprise/hr/attendance/rules/:id/copy'),
  deleteHrAttendanceRule: operation('DELETE /api/enterprise/hr/attendance/rules/:id'),
  setHrAttendanceRuleStatus: operation(
    'PATCH /api/enterprise/hr/attendance/rules/:id/status',
    (id: string, status: 'active' | 'inactive') => ({
      path: { id },
      body: { status },
    }),
  ),
  previewHrAttendanceRuleCoverage: operation('POST /api/enterprise/hr/attendance/rules/coverage'),
  listHrAttendanceDaily: operation('GET /api/enterprise/hr/attendance/daily'),
  listHrAttendanceMonthly: operation('GET /api/enterprise/hr/attendance/monthly'),
  listHrAttendanceMonthlyDepartments: operation('GET /api/enterprise/hr/attendance/monthly/departments'),
  settleHrAttendanceMonth: operation('POST /api/enterprise/hr/attendance/monthly/settle'),
  recalculateHrAttendanceMonth: operation('POST /api/enterprise/hr/attendance/monthly/recalculate'),
  unlockHrAttendanceMonth: operation('POST /api/enterprise/hr/attendance/monthly/unlock'),
  exportHrAttendanceMonth: operation('GET /api/enterprise/hr/attendance/monthly/export').returnsFile(),
  listHrAttendanceCorrections: operation('GET /api/enterprise/hr/attendance/corrections'),
  reviewHrAttendanceCorrection: operation('POST /api/enterprise/hr/attendance/corrections/:id/review'),

  listHrLeaveTypes: operation('GET /api/enterprise/hr/leave/types', (withInactive: boolean) => ({ query: { withInactive } })),
  createHrLeaveType: operation('POST /api/enterprise/hr/leave/types'),
  updateHrLeaveType: operation('PUT /api/enterprise/hr/leave/types/:id'),
  setHrLeaveTypeStatus: operation('PATCH /api/enterprise/hr/leave/types/:id/status', (id: string, status: 'active' | 'inactive') => ({
    path: { id },
    body: { status },
  })),
  listHrLeaveBalances: operation('GET /api/enterprise/hr/leave/balances'),
  listHrLeaveBalanceLots: operation('GET /api/enterprise/hr/leave/balances/:archiveId/:leaveTypeId/lots'),
  listHrLeaveBalanceLedger: operation(
    'GET /api/enterprise/hr/leave/balances/:archiveId/:leaveTypeId/ledger',
    (archiveId: string, leaveTypeId: string, page: number, pageSize: number) => ({
      path: { archiveId, leaveTypeId },
      query: { page, pageSize },
    }),
  ),
  adjustHrLeaveBalance: operation('POST /api/enterprise/hr/leave/balances/adjust'),
  exportHrLeaveBalances: operation('GET /api/enterprise/hr/leave/balances/export').returnsFile(),
  downloadHrLeaveBalanceImportTemplate: operation('GET /api/enterprise/hr/leave/balances/import-template').takes<undefined>().returnsFile(),
  validateHrLeaveBalanceImport: operation('POST /api/enterprise/hr/leave/balances/import/validate', (file: FormFile) => ({
    form: { file },
  })),
  applyHrLeaveBalanceImport: operation(
    'POST /api/enterprise/hr/leave/balances/import/apply',
    (validationToken: string, idempotencyKey: string) => ({ body: { validationToken, idempotencyKey } }),
  ),
};
