import type { ReactNode } from 'react';
import type { Loaded } from '../data';
import { LoadFailure, RegionalLoading } from '../layout';

/** Renders what `useRecord` has loaded; until then, a loading indicator or the error with a retry button. */
export function RecordBody<Value>({
  record: { value, error, reload },
  failureTitle,
  minHeight,
  children,
}: {
  record: Loaded & { value?: Value };
  /** Shown above the error message. */
  failureTitle?: string;
  minHeight?: number;
  children(value: Value): ReactNode;
}) {
  if (value !== undefined) return children(value);
  if (error === undefined) return <RegionalLoading minHeight={minHeight} />;
  return <LoadFailure title={failureTitle ?? error} description={failureTitle && error} onReload={reload} sx={{ minHeight }} />;
}
