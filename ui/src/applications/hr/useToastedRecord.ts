import { useEffect } from 'react';
import { sentenceOf, toast, useRecord } from '../../kit';

/** A record whose failed load is told as a toast: the server's sentence, or else `failureText`. */
export function useToastedRecord<Value>(name: string, id: string | undefined, load: (id: string) => Promise<Value>, failureText: string) {
  const record = useRecord(name, id, own => load(own).catch(error => Promise.reject(new Error(sentenceOf(error, failureText)))));
  // A failure to read a shown record again is already told by `useRecord`.
  const failure = record.value === undefined && !record.loading ? record.error : undefined;
  useEffect(() => {
    if (failure) toast.error(failure);
  }, [failure]);
  return record;
}
