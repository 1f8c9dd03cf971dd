/*
 * Covers payroll from the formula to the results. A formula holds input and result fields and the
 * employees assigned to it; uploading a month's file against it starts a calculation run, whose
 * detail carries the fields and the values of each employee. An assistant call turns messages into
 * a snapshot of fields with open questions, and a cost report arranges figures in cards.
 * `shownPayrollFields` settles which fields become columns and in which order.
 */
import { type FormFile, operation } from '../contract';
import type { EmploymentStatus } from './employees';

/**
 * The field key and the label of net pay. `as const` keeps both as literal types, so a mistyped
 * comparison with the key fails to compile.
 */
export const netPayField = { key: 'net_salary', name: '实发工资' } as const;

export interface HrPayrollField {
  key: string;
  name: string;
  kind: 'input' | 'result';
  /**
   * Orders a field within its own group. Inputs come before results in a salary detail whatever
   * the numbers are.
   */
  sortOrder: number;
  /** False keeps an input field out of the salary detail. */
  excelVisible?: boolean;
  /** The expression by which the server calculates a result; it refers to other fields by name. */
  expression?: string;
}

interface PayrollFields {
  inputFields: HrPayrollField[];
  resultFields: HrPayrollField[];
}

/** The columns of a salary detail: the visible inputs, then all results, each in their order. */
export function shownPayrollFields({ inputFields, resultFields }: PayrollFields): HrPayrollField[] {
  // `toSorted` returns a new array, so the caller's lists keep their order. Fields with equal
  // numbers stay in the order in which they came.
  const inOrder = (fields: HrPayrollField[]) => fields.toSorted((one, other) => one.sortOrder - other.sortOrder);
  // Comparing with `false` keeps inputs whose `excelVisible` is absent. Inputs a (order 2), b
  // (order 1) and c (order 0, `excelVisible` false) with a result r (order 0) give b, a, r.
  // Results are not filtered, even if they carry the flag.
  return [...inOrder(inputFields.filter(field => field.excelVisible !== false)), ...inOrder(resultFields)];
}

/**
 * Sent whole for creating and for updating, so an update has to include the full list of
 * `archiveIds` along with the fields.
 */
export interface HrPayrollFormulaBody extends PayrollFields {
  name: string;
  note: string | null;
  naturalLanguageDescription: string;
  archiveIds: string[];
}
export type HrPayrollFormula = Omit<HrPayrollFormulaBody, 'archiveIds'> & { id: string; assignmentCount: number };
/**
 * The ids are optional here but required in HrPayrollFormulaBody, so an editor must deal with
 * their absence before it saves.
 */
export type HrPayrollFormulaDetail = HrPayrollFormula & { archiveIds?: string[] };

/**
 * Not yet a body that can be saved: the name and texts may be absent, and the assigned employees
 * are not part of it. Look at `readyForConfirmation` and the open `questions` before offering it
 * for saving.
 */
export interface PayrollFormulaDraftSnapshot extends PayrollFields {
  readyForConfirmation: boolean;
  questions: { question: string }[];
  name?: string;
  note?: string;
  naturalLanguageDescription?: string;
}

export interface PayrollAssignmentOption {
  id: string;
  realName: string;
  employeeNo: string;
  departmentName: string;
  positionName: string;
  employmentStatus: EmploymentStatus;
  /** False when the employee belongs to another formula. */
  selectable: boolean;
  assignedFormulaName?: string;
}

/** A refused upload carries these as its `details`. */
export interface PayrollImportRowError {
  rowNumber: number;
  /**
   * Absent when the message is not tied to one field.
   */
  fieldKey?: string;
  message: string;
}

/**
 * An import answers with just the id of its run. The status is read by listing the runs of a
 * month, and `completedAt` may be absent.
 */
export interface HrPayrollCalculationRun {
  id: string;
  formulaId: string;
  formulaName: string;
  status: 'succeeded' | 'running' | 'failed';
  totalEmployees: number;
  completedAt?: string;
}

export interface PayrollResult {
  id: string;
  employeeIdentity: { archiveId: string; name: string; employeeNo: string; departmentName: string };
  /** By field key. */
  values: Record<string, number>;
}
/**
 * The fields come with the results, so this answer can go straight into `shownPayrollFields`, and
 * each cell is then read from `values` by the key of its column, without loading the formula.
 */
export type PayrollCalculationDetail = PayrollFields & { results: PayrollResult[] };

/** Besides these, a value under the key of each column. */
export type HrPayrollCostRow = Record<string, string | number | boolean | null | undefined> & {
  archiveId: string;
  employeeName: string;
  employeeNo?: string;
  departmentName?: string;
  /**
   * A summary row stands beside the employees' rows in the same list; leave it out when adding up
   * amounts, or they count twice.
   */
  isSummary: boolean;
};

export interface HrPayrollCostCard {
  cardKey: string;
  cardName: string;
  /** Segments joined by " · "; a total is a result column's name, "合计" and the amount. */
  cardTitle: string;
  /**
   * Without `sortOrder`, so the columns cannot be passed to `shownPayrollFields`; their order is
   * that of the array.
   */
  columns: Pick<HrPayrollField, 'key' | 'name' | 'kind'>[];
  list: HrPayrollCostRow[];
}

export interface HrPayrollCostReport {
  categories: { id: string; name: string }[];
  cards: HrPayrollCostCard[];
}

type FormulaAnswer = { formula: HrPayrollFormulaDetail };

/**
 * The import is the one call here that sends a form: the formula id goes into the path, the month
 * and the file into form fields. The assistant accepts messages of the role `user` alone, so its
 * own questions cannot be sent back as messages of another role.
 */
export const payTable = {
  listHrPayrollFormulas: operation('GET /api/enterprise/hr/payroll/formulas').returns<{ formulas: HrPayrollFormula[] }>(),
  getHrPayrollFormula: operation('GET /api/enterprise/hr/payroll/formulas/:id').returns<FormulaAnswer>(),
  createHrPayrollFormula: operation('POST /api/enterprise/hr/payroll/formulas')
    .takes<HrPayrollFormulaBody>()
    .keyed()
    .returns<FormulaAnswer>(),
  updateHrPayrollFormula: operation('PUT /api/enterprise/hr/payroll/formulas/:id').takes<HrPayrollFormulaBody>().returns<FormulaAnswer>(),
  deleteHrPayrollFormula: operation('DELETE /api/enterprise/hr/payroll/formulas/:id').returns<object>(),
  assistHrPayrollFormulaDraft: operation('POST /api/enterprise/hr/payroll/formulas/assist')
    .takes<{ messages: { role: 'user'; content: string }[] }>()
    .unkeyed()
    .returns<{ snapshot: PayrollFormulaDraftSnapshot }>(),
  listHrPayrollFormulaAssignmentOptions: operation('GET /api/enterprise/hr/payroll/assignment-options', (formulaId?: string) => ({
    query: { formulaId },
  })).returns<{ employees: PayrollAssignmentOption[] }>(),
  downloadHrPayrollFormulaTemplate: operation('GET /api/enterprise/hr/payroll/formulas/:id/template').takes<undefined>().returnsFile(),
  importHrPayrollFormulaData: operation(
    'POST /api/enterprise/hr/payroll/formulas/:formulaId/data',
    ({ formulaId, payrollMonth, file }: { formulaId: string; payrollMonth: string; file: FormFile }) => ({
      path: { formulaId },
      form: { payrollMonth, file },
    }),
  )
    .keyed()
    .returns<{ calculationRunId: string }>(),
  listHrPayrollCalculations: operation('GET /api/enterprise/hr/payroll/calculations')
    .takes<{ month: string }>()
    .returns<{ runs: HrPayrollCalculationRun[] }>(),
  getHrPayrollCalculation: operation('GET /api/enterprise/hr/payroll/calculations/:id').returns<PayrollCalculationDetail>(),
  downloadHrPayrollCalculation: operation('GET /api/enterprise/hr/payroll/calculations/:id/file').takes<undefined>().returnsFile(),
  getHrPayrollCostReport: operation('GET /api/enterprise/hr/payroll/cost-report')
    .takes<{ month: string; tagId?: string }>()
    .returns<HrPayrollCostReport>(),
};
