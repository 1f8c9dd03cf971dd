import { linkSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';

type Start = [argv: string[], workingDirectory: string, additionalData: unknown];

/** Identifies a process by its id and start time, since ids are reused. */
function identity(pid: number): string | undefined {
  try {
    process.kill(pid, 0);
  } catch {
    return undefined;
  }
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return `${pid} ${stat.slice(stat.lastIndexOf(')')).split(' ')[20]}`;
  } catch {
    return String(pid);
  }
}

/**
 * Holds the application's lock in this folder until the returned function is called. If another process holds it, that process is notified
 * of this start and nothing is returned.
 */
export function holdInstanceLock(folder: string, data: unknown, onStart: (...start: Start) => void): (() => void) | undefined {
  const lock = join(folder, 'instance.lock');
  const starts = join(folder, 'instance.starts');
  const own = `${lock}.${process.pid}`;
  mkdirSync(starts, { recursive: true });
  writeFileSync(own, identity(process.pid)!);
  try {
    for (;;) {
      try {
        linkSync(own, lock); // atomic, unlike creating the file and then writing it
        break;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      }
      const holder = readIfExists(lock);
      if (holder !== undefined && holder === identity(Number.parseInt(holder, 10))) {
        const note = join(starts, String(process.pid));
        writeFileSync(`${note}.part`, JSON.stringify([process.argv, process.cwd(), data] satisfies Start));
        renameSync(`${note}.part`, `${note}.json`);
        return undefined;
      }
      rmSync(lock, { force: true }); // its holder was killed
    }
  } finally {
    rmSync(own, { force: true });
  }

  const read = () => {
    for (const name of readdirSync(starts).filter(name => name.endsWith('.json'))) {
      const text = readIfExists(join(starts, name));
      rmSync(join(starts, name), { force: true });
      if (text) onStart(...(JSON.parse(text) as Start));
    }
  };
  for (const name of readdirSync(starts)) rmSync(join(starts, name), { force: true });
  const watcher = watch(starts, read);
  watcher.unref();
  return () => {
    watcher.close();
    rmSync(lock, { force: true });
  };
}

function readIfExists(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}
