import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { followers } from './reread';
import { useLatest } from './useLatest';

/**
 * For a list that is edited in place instead of being loaded by the kit: `reload` is called after a save under this name whose response
 * was lost. The name must also have a `useLedger` or `useRecord`, which finds out when the server can be reached.
 */
export function useReread(name: string, reload: () => unknown): void {
  const client = useQueryClient();
  const latest = useLatest(reload);
  useEffect(() => {
    const follower = { client, name, reload: () => void latest.current() };
    followers.add(follower);
    return () => void followers.delete(follower);
  }, [client, name, latest]);
}
