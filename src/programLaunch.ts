import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import { basename, join } from 'node:path';

interface Launch {
  cmd: string;
  args: string[];
}

/** Windows ignores a script's shebang line, so there a script is started through the interpreter that the line names. */
export function programLaunch(
  { cmd, args }: Launch,
  { platform = process.platform as string, path = process.env.PATH ?? '' } = {},
): Launch {
  const file = platform === 'win32' ? locate(cmd, path) : undefined;
  const interpreter = file && /^#!\/usr\/bin\/env (node|python)/.exec(readStart(file))?.[1];
  return interpreter ? { cmd: interpreter, args: [file, ...args] } : { cmd, args };
}

/** On the search path an executable takes precedence over a script of the same name, in whichever folder. */
function locate(cmd: string, path: string): string | undefined {
  if (basename(cmd) !== cmd) return existsSync(cmd) ? cmd : undefined;
  const folders = path.split(';').filter(Boolean);
  return [cmd, basename(cmd, '.exe')].flatMap(name => folders.map(folder => join(folder, name))).find(file => existsSync(file));
}

function readStart(path: string): string {
  const file = openSync(path, 'r');
  try {
    const start = Buffer.alloc(64);
    return start.toString('latin1', 0, readSync(file, start));
  } finally {
    closeSync(file);
  }
}
