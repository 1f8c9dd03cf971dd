import { reportUiError } from '../../kit';

/** Tells the diagnostics about a failed operation on an application. */
export function reportFailure(error: unknown, about: { feature: string; operation: string; appKey?: string; taskId?: string }): void {
  try {
    reportUiError(error, { kind: 'application', ...about });
  } catch {
    // the user is told all the same
  }
}
