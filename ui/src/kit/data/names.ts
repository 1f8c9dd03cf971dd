import type { QueryClient, QueryKey } from '@tanstack/react-query';
import { createContext, useContext } from 'react';

/** Everything that is read under a name; `useSave` refreshes by it. */
export const keyOf = (name: string, ...rest: unknown[]): QueryKey => ['kit', name, ...rest];

/** The account and team that data belongs to. Another one starts without any. */
export const OwnerContext = createContext('');
export const useOwner = (): string => useContext(OwnerContext);

/** Reads again, silently, whatever is on screen under these names. */
export function refresh(client: QueryClient, names: string | readonly string[]): void {
  for (const name of new Set([names].flat())) {
    const queryKey = keyOf(name);
    // A first answer that is still on its way may be older than the change; it would not be asked for again.
    void client.cancelQueries({ queryKey }).then(() => client.invalidateQueries({ queryKey }));
  }
}

/** Data under a name as it is loaded again on request. */
export interface Loaded {
  loading: boolean;
  error?: string;
  reload(): Promise<void>;
}

/** The row's own `id`, for lists that do not say otherwise. */
export const ownId = (row: unknown): string => String((row as { id?: unknown } | null)?.id ?? '');

export const loadFailure = '加载失败，请重试';
