import type { HrPayrollCalculationRun } from '../../../../../common/api/hr';

/** The cache name of the monthly calculations. */
export const payrollRuns = 'hr-pay-runs';

/** A month can hold several runs of one formula; the newest one counts. A run that isn't finished has no time yet. */
export function newestRun(runs: HrPayrollCalculationRun[] = [], formulaId?: string): HrPayrollCalculationRun | undefined {
  const timeOf = ({ completedAt }: HrPayrollCalculationRun) => (completedAt ? Date.parse(completedAt) : Infinity);
  const own = runs.filter(run => run.formulaId === formulaId);
  return own.reduce<HrPayrollCalculationRun | undefined>(
    (newest, run) => (newest && timeOf(newest) >= timeOf(run) ? newest : run),
    undefined,
  );
}
