import { type FormFile, operation, type PageQuery, trimmed } from '../contract';

/** Performance and payroll. */
export const payTable = {
  listHrPerformanceCycles: operation('GET /api/enterprise/hr/performance/cycles'),
  createHrPerformanceCycle: operation('POST /api/enterprise/hr/performance/cycles'),
  previewHrPerformanceCycle: operation('POST /api/enterprise/hr/performance/cycles/preview'),
  getHrPerformanceAssessment: operation('GET /api/enterprise/hr/performance/assessments/:id'),
  resetHrPerformanceAssessment: operation('POST /api/enterprise/hr/performance/assessments/:id/reset'),
  listHrPerformanceResults: operation(
    'GET /api/enterprise/hr/performance/results',
    ({
      cycleMonth,
      departmentId,
      query,
      page,
      pageSize,
    }: PageQuery & { cycleMonth?: string; departmentId?: string; query?: string } = {}) => ({
      query: { cycleMonth: trimmed(cycleMonth), departmentId: trimmed(departmentId), query: trimmed(query), page, pageSize },
    }),
  ),
  listHrPerformanceGradeRules: operation('GET /api/enterprise/hr/performance/grade-rules'),
  saveHrPerformanceGradeRules: operation('PUT /api/enterprise/hr/performance/grade-rules', (rules: unknown[]) => ({ body: { rules } })),

  listHrPayrollFormulas: operation('GET /api/enterprise/hr/payroll/formulas'),
  getHrPayrollFormula: operation('GET /api/enterprise/hr/payroll/formulas/:id'),
  createHrPayrollFormula: operation('POST /api/enterprise/hr/payroll/formulas'),
  updateHrPayrollFormula: operation('PUT /api/enterprise/hr/payroll/formulas/:id'),
  deleteHrPayrollFormula: operation('DELETE /api/enterprise/hr/payroll/formulas/:id'),
  assistHrPayrollFormulaDraft: operation('POST /api/enterprise/hr/payroll/formulas/assist'),
  listHrPayrollFormulaAssignmentOptions: operation('GET /api/enterprise/hr/payroll/assignment-options', (formulaId?: string) => ({
    query: { formulaId },
  })),
  downloadHrPayrollFormulaTemplate: operation('GET /api/enterprise/hr/payroll/formulas/:id/template').takes<undefined>().returnsFile(),
  importHrPayrollFormulaData: operation(
    'POST /api/enterprise/hr/payroll/formulas/:formulaId/data',
    ({ formulaId, payrollMonth, file }: { formulaId: string; payrollMonth: string; file: FormFile }) => ({
      path: { formulaId },
      form: { payrollMonth, file },
    }),
  ),
  listHrPayrollCalculations: operation('GET /api/enterprise/hr/payroll/calculations'),
  getHrPayrollCalculation: operation('GET /api/enterprise/hr/payroll/calculations/:id'),
  downloadHrPayrollCalculation: operation('GET /api/enterprise/hr/payroll/calculations/:id/file').takes<undefined>().returnsFile(),
  getHrPayrollCostReport: operation('GET /api/enterprise/hr/payroll/cost-report'),
};
