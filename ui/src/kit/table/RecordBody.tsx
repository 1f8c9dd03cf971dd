import type { ReactNode } from 'react';
import type { Loaded } from '../data';
import { LoadFailure, RegionalLoading } from '../layout';

/** Draws what `useRecord` has read; until then it says that it is loading, or why it can't and offers to try again. */
export function RecordBody<Value>({
  record: { value, error, reload },
  failureTitle,
  minHeight,
  children,
}: {
  record: Loaded & { value?: Value };
  /** Stands above the reason. */
  failureTitle?: string;
  minHeight?: number;
  children(value: Value): ReactNode;
}) {
  if (value !== undefined) return children(value);
  if (error === undefined) return <RegionalLoading minHeight={minHeight} />;
  return <LoadFailure title={failureTitle ?? error} description={failureTitle && error} onReload={reload} sx={{ minHeight }} />;
}
