/*
 * Handles monthly performance cycles, from choosing the participants to reading graded results. A
 * scope of departments and employees can be previewed, which reports the number of participants
 * and the missing supervisors, and the same scope creates the cycle. Assessments are read or reset
 * by id, while results are filtered and paged. The grade rules are read and saved as one list.
 */
import { type ItemPage, operation, type PageQuery, trimmed } from '../contract';

/** The grades that a team has rules for, the best first. */
export const performanceGrades = ['A+', 'A', 'B', 'C', 'D'] as const;
/**
 * Both ends count, so 0 and 99,999.9999 pass. Null, undefined and NaN give false, the last because
 * comparisons with NaN fail. The number of decimals is not checked: 1.00001 passes.
 */
export const isPerformanceRatio = (ratio: number | null | undefined) => typeof ratio === 'number' && ratio >= 0 && ratio <= 99_999.9999;

export interface HrPerformanceGradeRule {
  grade: string;
  /** Null: no bound. */
  minScore: number | null;
  maxScore: number | null;
  /**
   * Null is allowed here but refused by `isPerformanceRatio`, so a rule without a ratio fails that
   * check.
   */
  performanceRatio: number | null;
  description?: string;
  sortOrder: number;
  status: 'active' | 'inactive';
}

export interface HrPerformanceCycleScope {
  cycleMonth: string;
  departmentIds: string[];
  archiveIds: string[];
}

export interface HrPerformanceCycle extends HrPerformanceCycleScope {
  id: string;
  status: 'completed' | 'active';
  participantCount: number;
  pendingCount: number;
  submittedCount: number;
  rejectedCount: number;
  approvedCount: number;
  createdAt: string;
}

export interface HrPerformanceCyclePreview {
  participantCount: number;
  /**
   * Holds names without ids, enough to tell the user whom it concerns but not to open their
   * archives.
   */
  missingSupervisors: { realName: string }[];
}

export interface PerformanceAssessmentItem {
  id: string;
  name: string;
  indicator: string;
  /** Percent. */
  weight: number;
  score: number;
  selfReview: string;
}

export interface HrPerformanceResult {
  id: string;
  employee: { realName: string; employeeNo: string; departmentName: string };
  cycle: { cycleMonth: string };
  /**
   * Absent is not the same as a score of 0, so test for undefined and not for a falsy value.
   */
  weightedScore?: number;
  finalGrade?: string;
  supervisor?: { realName: string };
  managerComment?: string;
  approvedAt?: string;
}
/**
 * Results are listed without their items; loading one assessment by id adds them.
 */
export type HrPerformanceAssessment = HrPerformanceResult & { items: PerformanceAssessmentItem[] };

/**
 * The full set of filters. The results call takes any subset of them together with the paging
 * fields.
 */
export interface PerformanceResultsQuery {
  cycleMonth: string;
  departmentId: string;
  query: string;
}

/**
 * The results call runs its three text filters through `trimmed` and passes the paging on
 * unchanged; its parameter defaults to an empty object, so it can be made without an argument.
 * Saving the grade rules sends the list in one body, so include the rules that did not change.
 */
export const performanceTable = {
  listHrPerformanceCycles: operation('GET /api/enterprise/hr/performance/cycles').returns<{ cycles: HrPerformanceCycle[] }>(),
  createHrPerformanceCycle: operation('POST /api/enterprise/hr/performance/cycles')
    .takes<HrPerformanceCycleScope>()
    .keyed()
    .returns<{ cycle: HrPerformanceCycle }>(),
  previewHrPerformanceCycle: operation('POST /api/enterprise/hr/performance/cycles/preview')
    .takes<HrPerformanceCycleScope>()
    .unkeyed()
    .returns<HrPerformanceCyclePreview>(),
  getHrPerformanceAssessment: operation('GET /api/enterprise/hr/performance/assessments/:id').returns<{
    assessment: HrPerformanceAssessment;
  }>(),
  resetHrPerformanceAssessment: operation('POST /api/enterprise/hr/performance/assessments/:id/reset').unkeyed().returns<object>(),
  listHrPerformanceResults: operation(
    'GET /api/enterprise/hr/performance/results',
    ({ cycleMonth, departmentId, query, page, pageSize }: PageQuery & Partial<PerformanceResultsQuery> = {}) => ({
      query: { cycleMonth: trimmed(cycleMonth), departmentId: trimmed(departmentId), query: trimmed(query), page, pageSize },
    }),
  ).returns<ItemPage<HrPerformanceResult>>(),
  listHrPerformanceGradeRules: operation('GET /api/enterprise/hr/performance/grade-rules').returns<{ rules: HrPerformanceGradeRule[] }>(),
  saveHrPerformanceGradeRules: operation('PUT /api/enterprise/hr/performance/grade-rules', (rules: HrPerformanceGradeRule[]) => ({
    body: { rules },
  })).returns<{ rules: HrPerformanceGradeRule[] }>(),
};
