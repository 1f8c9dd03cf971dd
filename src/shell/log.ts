import { appendFileSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The one log function of the main process. Levels in use: info, warn, error. */
export type Log = (level: string, message: string) => void;

interface Options {
  console: Pick<Console, 'log' | 'error'>;
  /** Electron's `shell`, for showing the file to the user. */
  shell: { showItemInFolder(path: string): void; openPath(path: string): Promise<string> };
}

/** Writes to the console, and to the log file too once it is open. */
export function createLog({ console, shell }: Options) {
  let path = '';
  let works = false;

  const appendLog: Log = (level, message) => {
    const line = `[${new Date().toISOString()}] [${level}] ${message}`;
    if (level === 'error') console.error(line);
    else console.log(line);
    if (!works) return;
    try {
      appendFileSync(path, `${line}\n`);
    } catch {
      // this line stays on the console only
    }
  };

  return {
    appendLog,
    /** `what` names the application in the first line. */
    initLog(userDataDir: string, what: string) {
      path = join(userDataDir, 'logs', 'app.log');
      try {
        mkdirSync(dirname(path), { recursive: true });
        works = true;
      } catch {
        return; // keep logging to the console only
      }
      appendLog('info', `启动 ${what}，日志：${path}`);
    },
    /** Shows the file to the user, or its folder while there is no file. */
    openLogs() {
      if (path && existsSync(path)) shell.showItemInFolder(path);
      else if (path) void shell.openPath(dirname(path));
    },
  };
}
