import { dirname, resolve } from 'node:path';
import { globSource } from '../globSource';
import { expandHome } from './homeFolder';

/**
 * Whether a path or one of its parent folders is on the list of those that the AI may never read or write: `SECURITY.DENY_PATHS` in `env.ts`,
 * globs or plain paths. The engine enforces the list itself; this is for what the application reads on the server's behalf.
 */
export function isDenied(path: string, denyPaths: string[]): boolean {
  const tests = denyPaths.map(entry => toPattern(resolve('/', expandHome(entry)).replaceAll('\\', '/')));
  for (let at = path; ; at = dirname(at)) {
    if (tests.some(pattern => pattern.test(at.replaceAll('\\', '/')))) return true;
    if (dirname(at) === at) return false;
  }
}

// Case-insensitive, because some file systems ignore letter case.
function toPattern(glob: string) {
  const pieces = glob.split(/(\*\*\/|\[[^\]]*\])/).map(piece => {
    if (piece === '**/') return '(?:.*/)?';
    return /^\[.*\]$/s.test(piece) ? piece.replace('[!', '[^') : globSource(piece);
  });
  return new RegExp(`^${pieces.join('')}$`, 'is');
}
