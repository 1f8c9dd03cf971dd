import type { QueryClient, QueryKey } from '@tanstack/react-query';
import { createContext, useContext } from 'react';

/** The query key for data loaded under a name; `useSave` refreshes by that name. */
export const keyOf = (name: string, ...rest: unknown[]): QueryKey => ['kit', name, ...rest];

/** The account and team that the data belongs to. When they change, no cached data is shown. */
export const OwnerContext = createContext('');
export const useOwner = (): string => useContext(OwnerContext);

/** Silently reloads the on-screen data under these names. Resolves after the responses, whether or not they are errors. */
export async function refresh(client: QueryClient, names: string | readonly string[]): Promise<void> {
  const reload = async (name: string) => {
    const queryKey = keyOf(name);
    // Cancel first: a pending first load may predate the change, and invalidating wouldn't restart it.
    await client.cancelQueries({ queryKey });
    await client.invalidateQueries({ queryKey });
  };
  await Promise.all([...new Set([names].flat())].map(reload));
}

/** Loaded data that can be reloaded on request. */
export interface Loaded {
  loading: boolean;
  error?: string;
  reload(): Promise<void>;
}

/** The default row id: the row's `id` field. */
export const ownId = (row: unknown): string => String((row as { id?: unknown } | null)?.id ?? '');

export const loadFailure = '加载失败，请重试';
