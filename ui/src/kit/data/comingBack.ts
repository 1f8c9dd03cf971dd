import { type InfiniteData, type Query, type QueryClient, type QueryKey, type QueryMeta, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useOverlayHome } from '../overlay/OverlayHome';
import { useLatest } from './useLatest';

const oldMs = 30_000;

/** Being read again because the user has come back to them: a failure changes nothing on the screen. */
const quiet = new WeakSet<object>();

/** The `meta` of a query that is read again when the user comes back to where it is shown. */
export const useShownPlace = (): QueryMeta => ({ home: useOverlayHome() });

/** What a query keeps if it fails while it is read again quietly; undefined if the failure has to be reported. */
export function keptQuietly<Data>(client: QueryClient, queryKey: QueryKey): Data | undefined {
  const query = client.getQueryCache().find({ queryKey });
  return query && quiet.has(query) ? (query.state.data as Data) : undefined;
}

/** The same for one page of an endless list. */
export function pageKeptQuietly<Page, Position>(client: QueryClient, queryKey: QueryKey, position: Position): Page | undefined {
  const kept = keptQuietly<InfiniteData<Page, Position>>(client, queryKey);
  return kept?.pages[kept.pageParams.indexOf(position)];
}

/** What components load themselves. */
const ownLists = new Set<{ client: QueryClient; readAt: number; place(): QueryMeta; read(): Promise<unknown> }>();

/** Reads again what is on the screen and older than half a minute. */
function readOldData(client: QueryClient): void {
  const shown = client.getQueryCache().findAll({ type: 'active', fetchStatus: 'idle' });
  for (const query of shown) if (isOld(query) && isInSight(query.meta)) void readQuietly(query);
  for (const list of ownLists) {
    if (list.client !== client || Date.now() - list.readAt <= oldMs || !isInSight(list.place())) continue;
    list.readAt = Date.now();
    list.read().catch(() => undefined); // the older data stays
  }
}

/** For a list that is edited in place instead of being loaded by the kit: `read` is called when the user comes back to it, and may fail. */
export function useReadOnReturn(read: () => Promise<unknown>): void {
  const client = useQueryClient();
  const place = useShownPlace();
  const latest = useLatest({ read, place });
  useEffect(() => {
    const list = { client, readAt: Date.now(), place: () => latest.current.place, read: () => latest.current.read() };
    ownLists.add(list);
    return () => void ownLists.delete(list);
  }, [client, latest]);
}

async function readQuietly(query: Query): Promise<void> {
  quiet.add(query);
  await query.fetch().catch(() => undefined); // the older data stays
  quiet.delete(query);
}

const isOld = ({ state }: Query) => state.data !== undefined && Date.now() - state.dataUpdatedAt > oldMs;

function isInSight(meta: QueryMeta | undefined): boolean {
  if (!meta || !('home' in meta)) return false;
  const home = typeof meta.home === 'function' ? (meta.home() as Element | null) : undefined;
  // The element itself has no box.
  return home?.parentElement?.checkVisibility() ?? true;
}

/** Calls the listener when the user comes back to the window. Returns the function that ends this. */
export function onComingBack(listener: () => void): () => void {
  const check = () => {
    if (document.visibilityState === 'visible') listener();
  };
  window.addEventListener('focus', check);
  document.addEventListener('visibilitychange', check);
  return () => {
    window.removeEventListener('focus', check);
    document.removeEventListener('visibilitychange', check);
  };
}

/** Once for each window. */
export function useFreshDataOnFocus(client: QueryClient): void {
  useEffect(() => onComingBack(() => readOldData(client)), [client]);
}

/** For a part of the window that stays mounted while it is hidden. */
export function useFreshDataWhenShown(shown: boolean): void {
  const client = useQueryClient();
  useEffect(() => {
    if (shown) readOldData(client);
  }, [client, shown]);
}
