import { useEffect } from 'react';
import { toast } from '../layout/toast';
import { sentenceOf } from './outcome';
import { useRecord } from './useRecord';

/** `useRecord` for screens that tell every failed load as a toast, also the first: the server's sentence, else `failure`. */
export function useReportedRecord<Value>(
  name: string,
  id: string | undefined,
  load: (id: string) => Promise<Value>,
  { failure, freshMs }: { failure: string; freshMs?: number },
) {
  const explained = (asked: string) => load(asked).catch(cause => Promise.reject(new Error(sentenceOf(cause, failure), { cause })));
  const record = useRecord(name, id, explained, freshMs);
  const untold = record.value === undefined && !record.loading ? record.error : undefined;
  useEffect(() => {
    if (untold) toast.error(untold);
  }, [untold]);
  return record;
}
