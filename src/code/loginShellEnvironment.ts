import { spawnSync } from 'node:child_process';
import { delimiter } from 'node:path';
import type { Log } from '../engine';
import { bundledNodeEnvironment, gitEnvironment } from '../engine';

type Environment = Record<string, string>;

const marker = '__QIWU_SHELL_ENV__\0';
const limitMs = 5000;
const maxBytes = 1024 * 1024;

/** Keeps only the variables that have a string value. */
export const stringEnvironment = (source: Record<string, string | undefined> = process.env): Environment =>
  Object.fromEntries(Object.entries(source).filter((entry): entry is [string, string] => typeof entry[1] === 'string'));

/**
 * The environment for code tasks. An application started from the desktop lacks the PATH of the user's shell, where version managers put
 * their tools, so the shell is queried once, at the first call.
 */
export function createLoginShellEnvironment({ log, platform = process.platform }: { log: Log; platform?: string }) {
  let known: Environment | undefined;

  function askShell(): Environment {
    const inherited = stringEnvironment();
    const { stdout, error } = spawnSync(
      process.env.SHELL || '/bin/bash',
      ['-ilc', `printf '%s\\0' ${marker.slice(0, -1)}; /usr/bin/env -0`],
      {
        env: inherited,
        timeout: limitMs,
        maxBuffer: maxBytes,
        stdio: ['ignore', 'pipe', 'ignore'],
        // An interactive shell ignores SIGTERM, so the wait would never end.
        killSignal: 'SIGKILL',
        // Otherwise the shell would take over the controlling terminal and, from the background, stop this whole process group.
        ...({ detached: true } as object),
      },
    );
    const start = stdout?.indexOf(marker) ?? -1;
    if (error && start < 0) log('error', `[code-shell] 读取登录环境失败：${error.message}`);
    if (start < 0) return inherited;
    const pairs = stdout
      .subarray(start + marker.length)
      .toString('utf8')
      .split('\0')
      .flatMap(piece => {
        const at = piece.indexOf('=');
        return at > 0 ? [[piece.slice(0, at), piece.slice(at + 1)]] : [];
      });
    return withInheritedPath({ ...inherited, ...Object.fromEntries(pairs) }, inherited);
  }

  return () => {
    if (platform !== 'win32') known ??= askShell();
    return gitEnvironment(bundledNodeEnvironment(known ?? stringEnvironment()));
  };
}

/** Appends the application's own PATH to the shell's, because login files often replace it. */
function withInheritedPath(environment: Environment, { PATH = '' }: Environment): Environment {
  const folders = [...(environment.PATH ?? '').split(delimiter), ...PATH.split(delimiter)].filter(Boolean);
  return { ...environment, PATH: [...new Set(folders)].join(delimiter) };
}
