/*
 * Resolves paths in the user's home folder, including the engine's own, and recognizes glob
 * patterns.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

export function expandHome(path: string, homeDir = homedir()) {
  if (path === '~') return homeDir;
  // Another user's home, such as `~name/x`, isn't expanded.
  return path.startsWith('~/') ? join(homeDir, path.slice(2)) : path;
}

export const isGlob = (path: string) => /[*?[]/.test(path);

/** The engine's home folder, created if it is missing. */
export function zaruHome(homeDir = homedir()) {
  const folder = join(homeDir, '.zaru');
  mkdirSync(folder, { recursive: true });
  return folder;
}
