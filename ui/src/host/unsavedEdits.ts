import { useEffect } from 'react';
import { confirm } from '../kit';

/** The warning of each built-in application that has unsaved edits, by its key. */
const warnings = new Map<string, string>();
/** True while a confirmed action runs, so that the steps inside it don't ask again. */
let confirmed = false;

/** While `warning` is set, anything that would close the application shows it and asks first. */
export function useUnsavedEdits(appKey: string, warning: string | undefined): void {
  useEffect(() => {
    if (!warning) return;
    warnings.set(appKey, warning);
    return () => void warnings.delete(appKey);
  }, [appKey, warning]);
}

/** Runs `leave` at once, or after a confirmation when it would discard edits of the application (of any, without `appKey`). */
export function confirmLeaving(leave: () => void, appKey?: string): void {
  const message = appKey === undefined ? [...warnings.values()].at(0) : warnings.get(appKey);
  if (!message || confirmed) leave();
  else void askAndLeave(message, leave);
}

async function askAndLeave(message: string, leave: () => void): Promise<void> {
  if (!(await confirm({ title: '放弃未保存的修改', message, confirmText: '放弃修改', danger: true }))) return;
  confirmed = true;
  try {
    leave();
  } finally {
    confirmed = false;
  }
}
