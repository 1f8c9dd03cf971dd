import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../common/looseValues';
import { withBatch } from '../../../common/skill/batch';
import type { LocalRunRecord, RunArtifact, TraceEntry } from '../../../common/skill/run';
import { fileErrorOf } from '../../fileErrors';
import { interruptedBatch } from '../batchRows';
import type { RunNote } from '../skillRun';
import { mergeRunArtifacts } from './artifacts';
import { readJsonLines } from './runHistory';
import { summarize } from './summary';

type RunBeginning = Pick<
  LocalRunRecord,
  'localRunId' | 'skillId' | 'name' | 'startedAt' | 'outputDirectory' | 'batch' | 'userId' | 'enterpriseId'
>;

/**
 * Records the progress of each active run in its own file, which is deleted when the run ends. A file found at the next start belongs to a run
 * that was interrupted by the application's exit.
 */
export function createRunJournals({ folder, log }: { folder: string; log(message: string): void }) {
  const pathOf = (runId: string) => join(folder, `${runId}.jsonl`);
  const running = new Set<string>();

  /** Returns what went wrong, for the user. */
  function write(runId: string, line: unknown): string | undefined {
    if (!running.has(runId)) return;
    try {
      appendFileSync(pathOf(runId), `${JSON.stringify(line)}\n`, { mode: 0o600 });
    } catch (error) {
      running.delete(runId); // stop writing, so that the error is logged only once
      log(`记录技能执行进度失败：${messageOf(error)}`);
      return fileErrorOf(error);
    }
  }

  return {
    isRunning: (runId: string) => running.has(runId),
    /** Returns why the run leaves no trace if the application ends during it. */
    begin(beginning: RunBeginning): string | undefined {
      running.add(beginning.localRunId);
      try {
        mkdirSync(folder, { recursive: true, mode: 0o700 });
      } catch {
        // the first write reports the error
      }
      return write(beginning.localRunId, beginning);
    },
    /** An entry's children have already been recorded, so only their count is stored. */
    note(runId: string, note: RunNote) {
      write(runId, 'entry' in note ? { entry: { ...note.entry, children: note.entry.children?.length } } : note);
    },
    end(runId: string) {
      running.delete(runId);
      try {
        rmSync(pathOf(runId), { force: true });
      } catch (error) {
        log(`删除技能执行进度失败：${messageOf(error)}`); // the next start takes the run for an interrupted one
      }
    },
    /** The runs interrupted by an earlier exit, oldest first. Each is returned only once. */
    takeInterrupted(): LocalRunRecord[] {
      const found: LocalRunRecord[] = [];
      for (const name of existsSync(folder) ? readdirSync(folder) : []) {
        const runId = name.replace(/\.jsonl$/, '');
        if (runId === name || running.has(runId)) continue;
        try {
          const record = toRecord(readJsonLines(readFileSync(pathOf(runId), 'utf8')).values);
          if (record) found.push(record);
          rmSync(pathOf(runId), { force: true });
        } catch (error) {
          log(`读取被中断的技能执行失败：${(error as Error).message}`);
        }
      }
      return found.sort((one, other) => one.startedAt.localeCompare(other.startedAt));
    },
  };
}

interface Line {
  entry?: Omit<TraceEntry, 'children'> & { children?: number };
  artifact?: RunArtifact;
  /** A row of a batch that has begun. */
  begunRow?: number;
  /** A row that has ended with this error. */
  failedRow?: number;
  error?: string;
}

function toRecord([beginning, ...lines]: unknown[]): LocalRunRecord | undefined {
  if (!(beginning as RunBeginning | undefined)?.localRunId) return undefined;
  const runTrace: TraceEntry[] = [];
  const files = new Map<string, RunArtifact>();
  let currentRow = 0;
  const rowErrors = new Map<number, string>();
  for (const { entry, artifact, begunRow, failedRow, error = '' } of lines as Line[]) {
    currentRow = begunRow ?? currentRow;
    if (failedRow) rowErrors.set(failedRow, error);
    if (artifact) files.set(artifact.path, artifact);
    if (!entry) continue;
    const { children, ...own } = entry;
    const parts = children === undefined ? {} : { children: runTrace.splice(Math.max(0, runTrace.length - children), children) };
    runTrace.push({ ...own, ...parts } as TraceEntry);
  }
  const artifacts = mergeRunArtifacts([...files.values()], runTrace);
  const error = `应用在技能执行中退出，执行被中断（已完成 ${runTrace.filter(({ ok }) => ok).length} 步，下一步可能已经生效，请核对后再执行）`;
  const { batch: planned, ...about } = beginning as RunBeginning;
  const batch = planned ? interruptedBatch(planned, runTrace, currentRow, rowErrors) : null;
  const summary = summarize(runTrace);
  return {
    ...about,
    status: 'stopped',
    finishedAt: new Date().toISOString(),
    summary: { ...(batch ? withBatch(summary, batch) : summary), status: 'stopped', artifacts },
    artifacts,
    batch,
    runTrace,
    technicalEvidence: [],
    error,
  };
}
