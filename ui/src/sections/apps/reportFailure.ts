import { reportUiError } from '../../kit';

/** Reports a failed operation on an application to the diagnostics. */
export function reportFailure(error: unknown, about: { feature: string; operation: string; appKey?: string; taskId?: string }): void {
  try {
    reportUiError(error, { kind: 'application', ...about });
  } catch {
    // the user still sees the failure
  }
}
