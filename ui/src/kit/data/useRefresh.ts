import { useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import { refresh } from './names';

/** Reads everything under a name again, after a change that no `useSave` made. */
export function useRefresh(name: string): () => void {
  const client = useQueryClient();
  return useCallback(() => refresh(client, name), [client, name]);
}
