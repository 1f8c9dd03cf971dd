/*
 * Provides the file and network steps for preparing a runtime: fetching, unpacking, writing and
 * replacing. Failures are thrown, and the download and tar steps put the caller's own text in
 * front of the cause.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve, sep } from 'node:path';

export type Fetch = (url: string, init: { signal: AbortSignal }) => Promise<Response>;

export interface PreparationOptions {
  /** The application's root folder. */
  sourceRoot: string;
  fetch?: Fetch;
}

export async function download(fetch: Fetch, url: string, seconds: number, failure: string): Promise<Buffer> {
  // The signal also covers reading the body below, so `seconds` limits the whole transfer.
  const response = await fetch(url, { signal: AbortSignal.timeout(seconds * 1000) });
  if (!response.ok) throw new Error(`${failure}HTTP ${response.status}`);
  return Buffer.from(await response.arrayBuffer());
}

export function extractTar(archive: string, folder: string, failure: string) {
  const { error, status, stderr } = spawnSync('tar', ['-xzf', archive, '-C', folder], { encoding: 'utf8', timeout: 120_000 });
  if (error || status !== 0) throw new Error(`${failure}${error?.message ?? stderr}`);
}

/**
 * The added separator keeps `/a/bin2` from counting as inside `/a/bin`; the folder itself doesn't
 * count either.
 */
export const isInside = (folder: string, path: string) => resolve(path).startsWith(resolve(folder) + sep);

export function writeEntry(path: string, content: Uint8Array, mode = 0) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  // One execute bit is enough: 0o744 becomes 0o755, while 0o644 leaves the file's mode as it was
  // written.
  if (mode & 0o111) chmodSync(path, 0o755);
}

/** Replaces the old runtime with the prepared one; link targets are kept verbatim. */
export function replaceFolder(target: string, source: string) {
  mkdirSync(dirname(target), { recursive: true });
  rmSync(target, { recursive: true, force: true });
  cpSync(source, target, { recursive: true, verbatimSymlinks: true });
}

/** Runs `work` in a temporary folder that is always removed afterwards. */
export async function inTemporaryFolder<Answer>(prefix: string, work: (folder: string) => Promise<Answer>, parent = tmpdir()) {
  const folder = mkdtempSync(join(parent, prefix));
  try {
    // Without `await` the folder would be removed while `work` is still running.
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
