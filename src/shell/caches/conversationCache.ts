import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFileWhenComplete } from '../../replaceFile';
import type { Log } from '../log';
import { addFile } from './imageCache';

export const MAX_ENTRIES = 100;
const maxBytes = 16 * 1024 * 1024;
// Version 1 snapshots can lack messages that paging would never load again.
const version = 2;

interface Key {
  scope: string;
  scene: string;
  sessionId: string;
}
interface Snapshot {
  messages: unknown[];
  updatedAt: number;
}

/** Caches the messages of recent conversations on disk, so that they appear immediately after a start. The server remains authoritative. */
export function createConversationCache({ userDataDir, log }: { userDataDir: string; log: Log }) {
  const folder = join(userDataDir, 'conversation-cache');
  /** The latest operation on each file; the next one waits for it. */
  const pending = new Map<string, Promise<unknown>>();
  let clearings = 0;
  const fail = (what: string, error: unknown) => log('error', `[conversation-cache] ${what}：${(error as Error).message}`);
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    fail('初始化目录失败', error);
  }

  const pathOf = ({ scope, scene, sessionId }: Key) =>
    join(folder, `${createHash('sha256').update([scope, scene, sessionId].join('\n')).digest('hex')}.json`);
  const snapshots = () => {
    try {
      return readdirSync(folder).flatMap(name => (/^[0-9a-f]{64}\.json$/.test(name) ? [join(folder, name)] : []));
    } catch {
      return []; // nothing was stored
    }
  };

  function inTurn<Answer>(path: string, work: () => Promise<Answer>): Promise<Answer> {
    const turn = (pending.get(path) ?? Promise.resolve()).then(work);
    pending.set(path, turn);
    void turn.finally(() => {
      if (pending.get(path) === turn) pending.delete(path);
    });
    return turn;
  }

  async function store(path: string, key: Key, messages: unknown[], isCurrent: () => boolean) {
    try {
      const text = snapshotText(key, messages);
      const isStored = text !== undefined && (await replaceFileWhenComplete(path, part => writeFile(part, text), isCurrent));
      if (isStored) prune(path);
      return isStored;
    } catch (error) {
      fail('写入失败', error);
      return false;
    }
  }

  function prune(newest: string) {
    const age = (path: string) => (path === newest ? Number.POSITIVE_INFINITY : (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0));
    const byAge = snapshots().map(path => ({ path, at: age(path) }));
    byAge.sort((a, b) => (a.at === b.at ? 0 : b.at - a.at));
    for (const { path } of byAge.slice(MAX_ENTRIES)) addFile({ count: 0, bytes: 0 }, path, () => rmSync(path));
  }

  return {
    async read(input: unknown): Promise<Snapshot | null> {
      const key = keyOf(input);
      if (!key) return null;
      const path = pathOf(key);
      try {
        const stored = JSON.parse(await readFile(path, 'utf8'));
        const isOwn = Object.entries(key).every(([part, text]) => stored.key[part] === text);
        if (stored.version !== version || !isOwn || !Array.isArray(stored.messages)) return null;
        const now = new Date();
        utimes(path, now, now).catch(() => {}); // at worst the snapshot is pruned earlier
        return { messages: stored.messages, updatedAt: Number(stored.updatedAt) || 0 };
      } catch {
        return null; // missing or unusable: the server has the messages
      }
    },

    /** `written` is false if nothing was stored, including when the cache was cleared meanwhile. */
    async write(input: unknown): Promise<{ written: boolean }> {
      const key = keyOf(input);
      const messages = (input as { messages?: unknown } | undefined)?.messages;
      if (!key || !Array.isArray(messages)) return { written: false };
      const asked = clearings;
      const path = pathOf(key);
      return { written: await inTurn(path, () => store(path, key, messages, () => clearings === asked)) };
    },

    async remove(input: unknown): Promise<{ removed: boolean }> {
      const key = keyOf(input);
      if (!key) return { removed: false };
      const path = pathOf(key);
      // Queued after pending writes, which would otherwise recreate the snapshot.
      const removed = inTurn(path, () =>
        rm(path).then(
          () => true,
          () => false, // there was none
        ),
      );
      return { removed: await removed };
    },

    size() {
      const total = { count: 0, bytes: 0 };
      for (const path of snapshots()) addFile(total, path);
      return total;
    },

    /** Deletes every snapshot, including those still being written. */
    clear() {
      clearings += 1;
      const total = { count: 0, bytes: 0 };
      for (const path of snapshots()) addFile(total, path, () => rmSync(path));
      return total;
    },
  };
}

function keyOf(input: unknown): Key | undefined {
  const { scope, scene, sessionId } = (input ?? {}) as Record<string, unknown>;
  const part = (value: unknown, length: number) => (typeof value === 'string' ? value.trim().slice(0, length) : '');
  const key = { scope: part(scope, 160), scene: part(scene || 'assistant', 80), sessionId: part(sessionId, 240) };
  return key.scope && key.sessionId ? key : undefined;
}

/** Leaves out the oldest messages until the text is small enough; undefined when one alone is too large. */
function snapshotText(key: Key, all: unknown[]): string | undefined {
  for (let messages = all; ; messages = messages.slice(Math.max(1, Math.floor(messages.length / 4)))) {
    const text = JSON.stringify({ version, key, updatedAt: Date.now(), messages });
    if (Buffer.byteLength(text) <= maxBytes) return text;
    if (messages.length <= 1) return undefined;
  }
}
