import { useCallback, useRef, useState } from 'react';
import { toast } from '../layout/toast';
import { type Latest, overStored, type StoredRecord } from './storedRecord';

/**
 * `overStored` for an editor on a page, which saves what it returns. Failures are shown as toasts; without a value there is nothing to
 * save. While it is `busy`, another call does nothing.
 */
export function useOverStored() {
  const running = useRef(false);
  const sent = useRef<unknown>(undefined);
  const [busy, setBusy] = useState(false);
  const layOver = useCallback(async <Form>(opened: Form, typed: Form, stored: StoredRecord<Form>): Promise<Latest<Form> | undefined> => {
    if (running.current) return undefined;
    running.current = true;
    setBusy(true);
    const merged = await overStored(opened, typed, stored, sent.current as Form | undefined);
    running.current = false;
    setBusy(false);
    if (merged.ok) {
      sent.current = merged.value.value;
      return merged.value;
    }
    if (!merged.reported) toast.error(merged.error);
    return undefined;
  }, []);
  return { layOver, busy };
}
