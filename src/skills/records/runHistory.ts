import {
  appendFileSync,
  chmodSync,
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
} from 'node:fs';
import { join } from 'node:path';
import { type Account, isOwnedBy } from '../../../common/account';
import { isRecord } from '../../../common/looseValues';
import type { LocalRunRecord } from '../../../common/skill/run';
import { replaceFile } from '../../replaceFile';

const maxRecords = 200;
export const runHistoryFile = (userDataDir: string) => join(userDataDir, 'browser-skill-runs-v1.jsonl');
const onlyOwner = { mode: 0o600 };

interface Options {
  userDataDir: string;
  /** Holds the captures of each run in a folder with the run's id. */
  snapshotRoot: string;
  isRunning(runId: string): boolean;
  /** Who uses this computer. Only their own runs are listed. */
  account(): Account | undefined;
  log(message: string): void;
}

/** The most recent runs on this computer, stored one per line in a file. */
export function createRunHistory({ userDataDir, snapshotRoot, isRunning, account, log }: Options) {
  const file = runHistoryFile(userDataDir);

  /** Oldest first. A line left incomplete by a crash is skipped. */
  function readLocalRunHistory(): LocalRunRecord[] {
    try {
      if (!existsSync(file)) return [];
      const { values, damaged } = readJsonLines(readFileSync(file, 'utf8'));
      if (damaged > 0) log(`读取本地技能执行历史失败：${damaged} 行内容不完整，已跳过`);
      return values.filter(isRecord) as unknown as LocalRunRecord[];
    } catch (error) {
      log(`读取本地技能执行历史失败：${(error as Error).message}`);
      return [];
    }
  }

  function replaceAll(records: LocalRunRecord[]) {
    replaceFile(file, records.map(record => `${JSON.stringify(record)}\n`).join(''));
  }

  /** Older versions stored no user; their runs go to the first user to whom the computer is bound. */
  function readWithOwners(): LocalRunRecord[] {
    const records = readLocalRunHistory();
    const userId = account()?.userId;
    if (!userId || records.every(record => record.userId)) return records;
    const owned = records.map(record => (record.userId ? record : { ...record, userId }));
    try {
      replaceAll(owned);
    } catch (error) {
      log(`保存本地技能执行历史失败：${(error as Error).message}`);
    }
    return owned;
  }

  function trim() {
    // Counting lines avoids parsing the records, which can be long, after most runs.
    if (countLines(readFileSync(file)) <= maxRecords) return;
    const records = readLocalRunHistory();
    if (records.length <= maxRecords) return;
    const kept = records.slice(-maxRecords);
    replaceAll(kept);
    const runIds = new Set(kept.map(({ localRunId }) => localRunId));
    for (const name of existsSync(snapshotRoot) ? readdirSync(snapshotRoot) : []) {
      const isLeft = /^browser-run-[A-Za-z0-9_.-]+$/.test(name) && !runIds.has(name) && !isRunning(name);
      if (isLeft) rmSync(join(snapshotRoot, name), { recursive: true, force: true });
    }
  }

  return {
    readWithOwners,
    /** Never throws. */
    add(record: LocalRunRecord) {
      try {
        mkdirSync(userDataDir, { recursive: true });
        appendFileSync(file, `${endsInLine(file) ? '\n' : ''}${JSON.stringify(record)}\n`, onlyOwner);
        try {
          chmodSync(file, onlyOwner.mode);
        } catch {
          // the file system doesn't support permissions
        }
        trim();
      } catch (error) {
        log(`保存本地技能执行历史失败：${(error as Error).message}`);
      }
    },
    /** The runs of the account that uses the computer, newest first. */
    listLocalRuns(query: Record<string, unknown> = {}): LocalRunRecord[] {
      const limit = Math.min(50, Math.max(1, Math.floor(Number(query.limit) || 10)));
      const offset = Math.max(0, Math.floor(Number(query.offset) || 0));
      const wanted = (['localRunId', 'skillId', 'name'] as const)
        .map(field => [field, String(query[field] ?? '').trim()] as const)
        .filter(([, text]) => text);
      const user = account();
      return readWithOwners()
        .filter(record => isOwnedBy(user, record))
        .filter(record => wanted.every(([field, text]) => record[field] === text))
        .reverse()
        .slice(offset, offset + limit);
    },
  };
}

export function readJsonLines(text: string): { values: unknown[]; damaged: number } {
  const values: unknown[] = [];
  let damaged = 0;
  for (const line of text.split('\n')) {
    if (!line.trim()) continue;
    try {
      values.push(JSON.parse(line));
    } catch {
      damaged++;
    }
  }
  return { values, damaged };
}

function countLines(content: Buffer): number {
  let count = 0;
  for (let at = content.indexOf(10); at >= 0; at = content.indexOf(10, at + 1)) count++;
  return count;
}

/** Whether the file ends mid-line, as it does after an interrupted write. */
function endsInLine(file: string): boolean {
  if (!existsSync(file)) return false;
  const opened = openSync(file, 'r');
  try {
    const { size } = fstatSync(opened);
    const last = Buffer.alloc(1);
    return size > 0 && readSync(opened, last, 0, 1, size - 1) === 1 && last.toString() !== '\n';
  } finally {
    closeSync(opened);
  }
}
