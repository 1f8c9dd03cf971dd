import { existsSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { engineHome, type SandboxProfile } from './configuration';

const systemFolders = ['/usr', '/bin', '/sbin', '/lib', '/lib64', '/etc', '/opt', '/proc', '/dev', '/System', '/Library', 'C:\\Windows'];

export type Permissions = ReturnType<typeof createPermissions>;

/** What the run may do: the deny rules of the command line and the lists of its sandbox profile. */
export function createPermissions({ deny, profile, cwd }: { deny: string[]; profile?: SandboxProfile; cwd: string }) {
  const rules = deny.flatMap(rule => {
    const [, action, pattern] = /^(Bash|Read|Edit)\(([\s\S]*)\)$/.exec(rule) ?? [];
    return action ? [{ action, pattern }] : [];
  });
  const deniedPaths = (action: string) => [
    ...rules.filter(rule => rule.action === action).map(rule => rule.pattern),
    ...(profile?.deny ?? []),
  ];

  function checkPath(path: string, action: 'Read' | 'Edit') {
    const file = realPath(resolve(cwd, path));
    if (deniedPaths(action).some(pattern => matchesPath(file, pattern))) throw new Error(`permission denied by rule: ${file}`);
    if (!profile) return file;
    const writable = profile.read_write;
    const readable = [...writable, ...profile.read_only, ...systemFolders, join(engineHome(), 'skills')];
    if (!(action === 'Edit' ? writable : readable).some(folder => isInside(file, realPath(folder))))
      throw new Error(`permission denied by sandbox: ${file}`);
    return file;
  }

  return {
    /** The real path of a readable file; throws if reading is denied. */
    readable: (path: string) => checkPath(path, 'Read'),
    writable: (path: string) => checkPath(path, 'Edit'),
    /** Throws if a deny rule matches the command or any part of a compound command, or if the command names a denied path. */
    checkCommand(command: string) {
      const parts = command.split(/&&|\|\||[;|&\n]/).map(part => part.trim());
      const denied = rules.find(({ action, pattern }) => action === 'Bash' && parts.some(part => globExpression(pattern).test(part)));
      if (denied) throw new Error(`permission denied by rule: Bash(${denied.pattern})`);
      for (const word of command.split(/[\s'"=<>;|&()]+/).filter(Boolean))
        if (deniedPaths('Read').some(pattern => matchesPath(resolve(cwd, word.replace(/^~(?=\/|$)/, process.env.HOME ?? '~')), pattern)))
          throw new Error(`permission denied by rule: ${word}`);
    },
  };
}

const isInside = (file: string, folder: string) => file === folder || file.startsWith(folder.endsWith(sep) ? folder : folder + sep);

function matchesPath(file: string, pattern: string) {
  if (!/[*?[]/.test(pattern)) return isInside(file, pattern);
  return globExpression(pattern, true).test(file);
}

/** `*` matches anything; in paths it stays within one folder, while `**` crosses folders. */
function globExpression(pattern: string, isPath = false) {
  const source = pattern.replace(/\*\*\/?|[*?]|[.+^${}()|[\]\\]/g, piece => {
    if (piece === '**/') return '(?:.*/)?';
    if (piece === '**') return '.*';
    if (piece === '*') return isPath ? '[^/]*' : '[\\s\\S]*';
    return piece === '?' ? '.' : `\\${piece}`;
  });
  return new RegExp(`^${source}$`);
}

/** Resolves links for the part of the path that exists. */
function realPath(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  const parent = dirname(path);
  return parent === path ? path : join(realPath(parent), basename(path));
}
