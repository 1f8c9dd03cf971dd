import type { QueryClient } from '@tanstack/react-query';
import { keyOf, refresh } from './names';
import { isUnanswered } from './outcome';

const firstPauseMs = 3_000;
const maxPauseMs = 30_000;

/** The names that are being read again, for each window. Their failures were announced by the save that caused this. */
const runs = new WeakMap<QueryClient, Set<string>>();

/** Lists that the kit doesn't load: they are reloaded once the server has answered for their name. */
export const followers = new Set<{ client: QueryClient; name: string; reload(): void }>();

export const isRereading = (client: QueryClient, name: string): boolean => runs.get(client)?.has(name) ?? false;

/** Reloads the on-screen data under these names after a lost response: at once, and again until the server can be reached. */
export async function reread(client: QueryClient, names: string | readonly string[]): Promise<void> {
  const running = runs.get(client) ?? new Set();
  runs.set(client, running);
  const own = [...new Set([names].flat())].filter(name => !running.has(name));
  for (const name of own) running.add(name);
  let pauseMs = firstPauseMs;
  let unread = own;
  while (unread.length > 0) {
    await refresh(client, unread);
    unread = unread.filter(name => isUnread(client, name));
    if (unread.length > 0) await connectionOr(pauseMs);
    pauseMs = Math.min(2 * pauseMs, maxPauseMs);
  }
  for (const name of own) running.delete(name);
  for (const follower of followers) if (follower.client === client && own.includes(follower.name)) follower.reload();
}

const isUnread = (client: QueryClient, name: string) =>
  client
    .getQueryCache()
    .findAll({ queryKey: keyOf(name), type: 'active' })
    .some(({ state }) => isUnanswered(state.error));

/** Waits until the browser reports a connection, or for the given time: a server that is down causes no event. */
function connectionOr(pauseMs: number): Promise<void> {
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer);
      window.removeEventListener('online', end);
      resolve();
    };
    const timer = setTimeout(end, pauseMs);
    window.addEventListener('online', end);
  });
}
