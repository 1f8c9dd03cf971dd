import { useCallback, useRef, useState } from 'react';
import { toast } from '../layout/toast';
import { type Latest, overStored, type StoredRecord } from './storedRecord';

/**
 * `overStored` for an editor on a page. Failures are shown as toasts; without a value there is nothing to save. While it is `busy`,
 * another call does nothing.
 */
export function useOverStored() {
  const running = useRef(false);
  const [busy, setBusy] = useState(false);
  const layOver = useCallback(async <Form>(opened: Form, typed: Form, stored: StoredRecord<Form>): Promise<Latest<Form> | undefined> => {
    if (running.current) return undefined;
    running.current = true;
    setBusy(true);
    const merged = await overStored(opened, typed, stored);
    running.current = false;
    setBusy(false);
    if (merged.ok) return merged.value;
    if (!merged.reported) toast.error(merged.error);
    return undefined;
  }, []);
  return { layOver, busy };
}
