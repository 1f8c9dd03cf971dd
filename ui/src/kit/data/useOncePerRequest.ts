import { useEffect, useRef } from 'react';
import { useLatest } from './useLatest';

/** Follows a link into the application once; the same request is not followed again while the screen stays. */
export function useOncePerRequest(requestId: string | undefined, follow: () => void): void {
  const latest = useLatest(follow);
  const followed = useRef<string>(undefined);
  useEffect(() => {
    if (requestId === undefined || followed.current === requestId) return;
    followed.current = requestId;
    latest.current();
  }, [requestId, latest]);
}
