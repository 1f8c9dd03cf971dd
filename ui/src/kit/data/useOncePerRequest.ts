import { useEffect, useRef } from 'react';
import { useLatest } from './useLatest';

/** Handles a link into the application once; the same request is not handled again while the screen is mounted. */
export function useOncePerRequest(requestId: string | undefined, follow: () => void): void {
  const latest = useLatest(follow);
  const followed = useRef<string>(undefined);
  useEffect(() => {
    if (requestId === undefined || followed.current === requestId) return;
    followed.current = requestId;
    latest.current();
  }, [requestId, latest]);
}
