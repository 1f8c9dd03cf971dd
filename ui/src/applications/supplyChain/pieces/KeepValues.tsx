import { type RefObject, useEffect } from 'react';

/** Copies a form's values into a ref that outlives its dialog. */
export function KeepValues<Values>({ values, into }: { values: NoInfer<Values>; into: RefObject<Values> }) {
  useEffect(() => {
    into.current = values;
  }, [values, into]);
  return null;
}
