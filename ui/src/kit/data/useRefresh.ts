import { useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import { refresh } from './names';

/** Reloads everything under a name, after a change that was not made with `useSave`. */
export function useRefresh(name: string): () => void {
  const client = useQueryClient();
  return useCallback(() => void refresh(client, name), [client, name]);
}
