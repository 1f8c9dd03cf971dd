import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

interface SessionPlace {
  cwd: string;
  sessionId: string;
  homeDir?: string;
  /** Overrides the engine's home folder, which is normally inside the user's home. */
  zaruHomeDir?: string;
}

export interface FollowerOptions extends SessionPlace {
  /** Skip what earlier runs of the session wrote. */
  resume?: boolean;
  intervalMs?: number;
  onEvent?(record: unknown): void;
}

/** The engine's folder for one session. The working folder's path is encoded as a single folder name. */
export function zaruSessionFolder({ cwd, sessionId, homeDir = homedir(), zaruHomeDir }: SessionPlace) {
  return join(zaruHomeDir || join(homeDir, '.zaru'), 'sessions', encodeURIComponent(resolve(cwd)), String(sessionId));
}

export const createZaruSessionUpdateFollower = (options: FollowerOptions) => follow('updates.jsonl', options);
export const createZaruSessionLifecycleFollower = (options: FollowerOptions) => follow('events.jsonl', options);

const defaultIntervalMs = 120;
const shortestIntervalMs = 25;

/** Passes on each record that is appended to a JSON Lines file. */
function follow(name: string, options: FollowerOptions) {
  const file = join(zaruSessionFolder(options), name);
  let offset = options.resume ? (sizeOf(file) ?? 0) : 0;
  let partial = Buffer.alloc(0);
  let stopped = false;
  const timer = setInterval(poll, Math.max(shortestIntervalMs, Number(options.intervalMs) || defaultIntervalMs));
  timer.unref();

  function poll() {
    const size = stopped ? undefined : sizeOf(file);
    if (size === undefined) return;
    if (size < offset) {
      offset = 0;
      partial = Buffer.alloc(0);
    }
    if (size === offset) return;
    const added = readRange(file, offset, size);
    if (!added) return; // the engine may be replacing the file: the next poll tries again
    offset = size;
    const bytes = Buffer.concat([partial, added]);
    const end = bytes.lastIndexOf(10) + 1;
    partial = Buffer.from(bytes.subarray(end));
    for (const line of bytes.toString('utf8', 0, end).split('\n')) if (line.trim()) deliver(line);
  }

  function deliver(line: string) {
    try {
      options.onEvent?.(JSON.parse(line));
    } catch {
      // An invalid line, or an error in the listener, must not lose the following lines.
    }
  }

  return {
    file,
    poll,
    /** Reads one last time, then stops. */
    stop() {
      poll();
      stopped = true;
      clearInterval(timer);
    },
  };
}

function sizeOf(file: string): number | undefined {
  try {
    return statSync(file).size;
  } catch {
    return undefined;
  }
}

function readRange(file: string, from: number, to: number): Buffer | undefined {
  let handle: number | undefined;
  try {
    handle = openSync(file, 'r');
    const bytes = Buffer.alloc(to - from);
    let length = 0;
    while (length < bytes.length) {
      const read = readSync(handle, bytes, length, bytes.length - length, from + length);
      if (read === 0) return undefined; // shrank since its size was read
      length += read;
    }
    return bytes;
  } catch {
    return undefined;
  } finally {
    if (handle !== undefined) closeSync(handle);
  }
}
