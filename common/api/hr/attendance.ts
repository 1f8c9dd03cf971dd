import { operation } from '../contract';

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
};
