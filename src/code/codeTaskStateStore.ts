import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Account, isOwnedBy } from '../../common/account';
import { type CodeTaskProgressEvent, type CodeTaskSnapshot, unconfirmedStops } from '../../common/codeTask';
import { isRecord, trimmed } from '../../common/looseValues';
import { replaceFile, replaceFileWhenComplete } from '../replaceFile';

export const RESTART_INTERRUPTED_MESSAGE = '桌面应用退出，任务未能继续执行';

interface Options {
  /** Folder of the state file; without it the state is kept in memory only. */
  userDataDir?: string;
  persistDelayMs?: number;
  /** Who uses this computer. Nothing is returned of another account's tasks. */
  account?(): Account | undefined;
  now?(): number;
  log?(line: string): void;
}

interface NewExecution {
  executionId: string;
  sessionId: string;
  projectId?: string;
  resourceDeviceId?: string;
}

interface End {
  status?: string;
  result?: unknown;
  error?: unknown;
}

const fileName = 'code-task-state-v1.json';
const keptExecutions = 20;
const keptEvents = 1200;
const keptTextLength = 120_000;
/** The file is written several times a second while a task runs, so it must stay small. */
const maxFileLength = 4_000_000;
const endings = new Set(['completed', 'failed', 'aborted']);

const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value;
const plainOutput = new Set<unknown>(['stdout', 'stderr']);
const kindOf = ({ stream, type }: Record<string, unknown>) => stream || type || 'progress';
const byStart = (one: CodeTaskSnapshot, other: CodeTaskSnapshot) => one.startedAt - other.startedAt || one.updatedAt - other.updatedAt;

export type CodeTaskStateStore = ReturnType<typeof createCodeTaskStateStore>;

/**
 * Stores the progress and outcome of every code task execution, in memory and in one file. An execution that was running when the
 * application quit is restored as failed. All returned values are copies.
 */
export function createCodeTaskStateStore({
  userDataDir = '',
  persistDelayMs = 200,
  account = () => undefined,
  now = Date.now,
  log = () => {},
}: Options = {}) {
  const { tasks, flush, flushSoon } = openTaskFile({ userDataDir, persistDelayMs, now, log });

  /** A copy for the pages. Older versions stored no user with a task. */
  const forPages = <Value>(task: CodeTaskSnapshot, value: Value) => (!task.userId || isOwnedBy(account(), task) ? copy(value) : null);

  const latestOf = (sessionId: string, isWanted: (task: CodeTaskSnapshot) => boolean = () => true) =>
    [...tasks.values()]
      .filter(task => task.sessionId === sessionId && isWanted(task))
      .sort(byStart)
      .at(-1);

  return {
    start({ projectId, resourceDeviceId, ...ids }: NewExecution): CodeTaskSnapshot {
      const [executionId, sessionId, project] = [trimmed(ids.executionId), trimmed(ids.sessionId), trimmed(projectId)];
      if (!executionId || !sessionId) throw new Error('Code task executionId and sessionId are required');
      const snapshot: CodeTaskSnapshot = {
        executionId,
        sessionId,
        ...account(),
        ...(project && { projectId: project }),
        ...(resourceDeviceId !== undefined && { resourceDeviceId: String(resourceDeviceId) }),
        status: 'running',
        startedAt: now(),
        updatedAt: now(),
        revision: 0,
        events: [],
      };
      tasks.set(executionId, snapshot);
      const newestFirst = [...tasks.values()].sort((one, other) => other.updatedAt - one.updatedAt);
      for (const old of newestFirst.slice(keptExecutions)) if (old.status !== 'running') tasks.delete(old.executionId);
      flush(true);
      return copy(snapshot);
    },

    /**
     * Records an event and returns it in the form sent to pages, with only its own text fragment; null if the execution isn't running, or if its
     * account has left.
     */
    append(executionId: string, progress: unknown): CodeTaskProgressEvent | null {
      const task = tasks.get(String(executionId));
      if (task?.status !== 'running') return null;
      const fields = isRecord(progress) ? progress : { stream: 'progress', text: String(progress ?? '') };
      const revision = ++task.revision;
      const event = copy({ ...fields, executionId: task.executionId, sessionId: task.sessionId, revision }) as CodeTaskProgressEvent;
      const last = task.events.at(-1);
      const kind = kindOf(event);
      const continues = (kind === 'text' || kind === 'thought') && last && kindOf(last) === kind;
      if (continues && typeof last.text === 'string' && typeof event.text === 'string') {
        last.text = (last.text + event.text).slice(-keptTextLength);
        last.revision = revision;
      } else {
        task.events.push(event);
        if (task.events.length > keptEvents) task.events.splice(0, task.events.length - keptEvents);
      }
      task.updatedAt = now();
      flushSoon();
      return forPages(task, event);
    },

    /** Stores what a running execution is about to submit, so that even a killed application knows it afterwards; nothing once it is answered. */
    noteUnanswered(executionId: string, unanswered?: CodeTaskSnapshot['unanswered']) {
      const task = tasks.get(executionId);
      if (task?.status !== 'running') return;
      task.unanswered = unanswered;
      flush(true);
    },

    /** Finishes an execution, or overwrites its outcome. Returns null if it is unknown, or if its account has left. */
    finish(executionId: string, { status = '', result, error }: End): CodeTaskSnapshot | null {
      const task = tasks.get(String(executionId));
      if (!task) return null;
      task.status = (endings.has(status) ? status : 'failed') as CodeTaskSnapshot['status'];
      if (result !== undefined) task.result = copy(result) as CodeTaskSnapshot['result'];
      if (error !== undefined) task.error = String(error);
      if (task.status === 'aborted' && task.unanswered) task.error = unconfirmedStops[task.unanswered];
      task.updatedAt = now();
      flush(true);
      return forPages(task, task);
    },

    isRunning: (executionId: string) => tasks.get(executionId)?.status === 'running',

    /** The session's most recently started execution. */
    snapshot(sessionId: string): CodeTaskSnapshot | null {
      const task = latestOf(trimmed(sessionId));
      return task ? forPages(task, task) : null;
    },

    /** Removes a finished execution, by default the session's latest. */
    acknowledge(sessionId: string, executionId = ''): boolean {
      const session = trimmed(sessionId);
      const named = trimmed(executionId);
      const task = named ? tasks.get(named) : latestOf(session, ({ status }) => status !== 'running');
      if (!task || task.sessionId !== session || task.status === 'running' || !forPages(task, true)) return false;
      tasks.delete(task.executionId);
      flush(true);
      return true;
    },

    flush,
  };
}

/** The stored executions by id, and the functions that write them back. */
function openTaskFile({ userDataDir, persistDelayMs, now, log }: Required<Omit<Options, 'account'>>) {
  const folder = userDataDir.trim();
  const file = join(folder, fileName);
  const tasks = new Map<string, CodeTaskSnapshot>();
  let timer: NodeJS.Timeout | undefined;
  let isForeign = false;
  /** Counts the writes, so that a slow one never replaces a later one. */
  let lastWrite = 0;
  let isWriting = false;

  if (folder && existsSync(file)) restore();

  function restore() {
    let text: string;
    let stored: unknown;
    isForeign = true; // until the format has been recognized
    try {
      text = readFileSync(file, 'utf8');
      stored = JSON.parse(text);
    } catch (error) {
      return log(`[code task state] restore ignored: ${(error as Error).message}`);
    }
    if (!isRecord(stored) || stored.version !== 1 || !Array.isArray(stored.tasks)) return;
    isForeign = false;
    let isOutdated = text.length > maxFileLength;
    for (const task of stored.tasks.filter(isSnapshot)) {
      const snapshot = { ...task, startedAt: Number(task.startedAt) || now(), updatedAt: Number(task.updatedAt) || now() };
      snapshot.events = task.events.slice(-keptEvents);
      if (task.status === 'running') {
        Object.assign(snapshot, { status: 'failed', error: RESTART_INTERRUPTED_MESSAGE, updatedAt: now() });
        isOutdated = true;
      }
      tasks.set(task.executionId, snapshot);
    }
    if (isOutdated) flush();
  }

  function reportFailure(error: unknown) {
    log(`[code task state] persist failed: ${(error as Error).message}`);
  }

  function toText() {
    const content = { version: 1, tasks: [...tasks.values()].sort(byStart) };
    const text = JSON.stringify(content);
    if (text.length <= maxFileLength) return text;
    dropEvents(content.tasks, text.length - maxFileLength / 2);
    return JSON.stringify(content);
  }

  /** Writes at once. With `syncToDisk` the file survives a power loss. */
  function flush(syncToDisk = false) {
    clearTimeout(timer);
    timer = undefined;
    if (!folder) return;
    lastWrite++;
    try {
      mkdirSync(folder, { recursive: true });
      // Keep a file that this version can't read: another version may have written it.
      if (isForeign && existsSync(file)) renameSync(file, `${file}.damaged-${now()}`);
      isForeign = false;
      if (tasks.size === 0) return rmSync(file, { force: true });
      replaceFile(file, toText(), { syncToDisk });
    } catch (error) {
      reportFailure(error);
    }
  }

  /** Writes without blocking the application. */
  async function flushProgress() {
    timer = undefined;
    if (!folder) return;
    const write = ++lastWrite;
    isWriting = true;
    try {
      await replaceFileWhenComplete(
        file,
        part => writeFile(part, toText(), { mode: 0o600 }),
        () => write === lastWrite,
      );
    } catch (error) {
      reportFailure(error);
    }
    isWriting = false;
  }

  function flushSoon() {
    if (persistDelayMs <= 0) return flush();
    timer ??= setTimeout(() => {
      if (!isWriting) return void flushProgress();
      timer = undefined;
      flushSoon();
    }, persistDelayMs).unref();
  }

  return { tasks, flush, flushSoon };
}

/** Drops the oldest events until this many characters are saved: first the engine's plain output, then any others but open questions. */
function dropEvents(tasks: CodeTaskSnapshot[], excess: number) {
  const isOutput = (event: CodeTaskProgressEvent) => plainOutput.has(event.stream);
  const isProgress = (event: CodeTaskProgressEvent) => !isOutput(event) && event.stream !== 'interaction';
  let remaining = excess;
  for (const isDroppable of [isOutput, isProgress])
    for (const task of tasks)
      task.events = task.events.filter(event => {
        if (remaining <= 0 || !isDroppable(event)) return true;
        remaining -= JSON.stringify(event).length;
        return false;
      });
}

function isSnapshot(task: unknown): task is CodeTaskSnapshot {
  if (!isRecord(task)) return false;
  const { executionId, sessionId, status, revision, events, result } = task;
  const isText = (value: unknown) => typeof value === 'string' && value !== '';
  if (!isText(executionId) || !isText(sessionId) || !Number.isInteger(revision) || (revision as number) < 0) return false;
  if (status !== 'running' && !endings.has(String(status))) return false;
  if (status === 'completed') {
    if (!isRecord(result) || typeof result.content !== 'string') return false;
    if (result.status !== 'completed' && result.status !== 'loop_limit') return false;
  }
  if (!Array.isArray(events)) return false;
  let previous = 0;
  return events.every(event => {
    if (!isRecord(event) || event.executionId !== executionId || event.sessionId !== sessionId) return false;
    const number = event.revision as number;
    const follows = Number.isInteger(number) && number > previous && number <= (revision as number);
    previous = number;
    return follows;
  });
}
