import { useState } from 'react';
import { saveErrorOf } from '../data/errorTexts';
import { toast } from '../layout';

/** Hands a picker's choice to its caller, one at a time. A failure is shown as a toast, and the picker stays open. */
export function useConfirmation(failureText: string) {
  const [busy, setBusy] = useState(false);
  async function confirm(work: () => unknown): Promise<void> {
    if (busy) return;
    setBusy(true);
    try {
      await work();
    } catch (failure) {
      toast.error(saveErrorOf(failure, failureText));
    } finally {
      setBusy(false);
    }
  }
  return { busy, confirm };
}
