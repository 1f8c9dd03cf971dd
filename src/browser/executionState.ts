import type { RunStatus } from '../../common/browser/executionWindow';
import { isRecord, recordOf } from '../../common/looseValues';
import { verdictLine, verdictOf } from '../../common/skill/verdict';

/** The task state shown in a task's window. */
export interface TaskState {
  readonly taskId: string;
  skillName: string;
  skillId: string;
  canManageSkill: boolean;
  sourceKind: string;
  sourceLabel: string;
  /** With "status-only", neither the page nor the intent may be shown. */
  privacyMode: string;
  status: RunStatus;
  running: boolean;
  stepText: string;
  index: number;
  total: number;
  /** ISO time. */
  startedAt: string;
  result?: unknown;
}

export type ProgressEvent = Record<string, unknown>;
type Change = Partial<TaskState>;

const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const number = (value: unknown) => (Number.isFinite(Number(value)) ? Math.max(0, Math.trunc(Number(value))) : 0);
const statuses: readonly RunStatus[] = ['success', 'failed', 'partial', 'stopped', 'needs_confirmation'];
const toEndStatus = (value: unknown, otherwise: RunStatus) => statuses.find(status => status === value) ?? otherwise;

/** The state change for a progress event; undefined for events that the window doesn't show. */
export function progressChange(state: TaskState, event: ProgressEvent): Change | undefined {
  const isQuiet = state.privacyMode === 'status-only';
  const messageOr = (otherwise: string) => (isQuiet ? '' : text(event.message)) || otherwise;
  switch (event.stage) {
    case 'start':
      return { status: 'running', total: number(event.total) || state.total, stepText: '开始执行…' };
    case 'step':
    case 'foreach-step': {
      const index = number(event.index) || state.index;
      const total = number(event.total) || state.total;
      const place = index ? (total ? `第 ${Math.min(index, total)} / ${total} 步` : `第 ${index} 步`) : '';
      // A skill reports its step's `intent`; the web agent describes its action in `text`.
      const intent = isQuiet ? '' : text(event.intent) || text(event.text).split('\n')[0];
      const isEnding = state.status === 'pausing' || state.status === 'stopping';
      return {
        status: isEnding ? state.status : 'running',
        index,
        total,
        stepText: [place, intent].filter(Boolean).join(' · ') || '正在执行…',
      };
    }
    case 'pause-requested':
      return { status: 'pausing', stepText: messageOr('正在完成当前步骤，随后暂停') };
    case 'paused':
      return { status: 'paused', stepText: messageOr('任务已暂停') };
    case 'resumed':
      return { status: 'running', stepText: messageOr('任务已继续执行') };
    case 'stopping':
      return { status: 'stopping', stepText: messageOr('正在停止…') };
    case 'tab-migrate':
      return { stepText: messageOr('已转到当前标签页继续执行') };
    case 'stopped':
    case 'error':
    case 'done': {
      const { stage, status, message, summary } = event;
      const verdict = verdictOf({ ok: stage === 'done', aborted: stage === 'stopped', status, error: message, summary: recordOf(summary) });
      const told = isRecord(summary) && !isQuiet ? verdictLine(verdict) : messageOr('');
      return { status: verdict.status, stepText: told || verdict.title };
    }
  }
}

const maxEndedWindows = 10;

/**
 * The ended tasks whose windows are closed when another task begins: those of an hourly task would otherwise fill the memory over a weekend. The
 * newest stay, and so does every window in which the user may have worked, because the computer was used after the task's end.
 */
export function leftBehind<Session extends { endedAt?: number }>(sessions: Session[], lastUsedAt: number): Session[] {
  return sessions.filter(({ endedAt }) => endedAt !== undefined && endedAt > lastUsedAt).slice(0, -maxEndedWindows);
}

export interface TaskEnd {
  taskId: string;
  success?: boolean;
  status?: string;
  message?: string;
  result?: unknown;
  skillId?: string;
  skillName?: string;
}

/** The final state of a task's window. */
export function endChange(state: TaskState, end: TaskEnd): Change {
  const status = toEndStatus(end.status, end.success ? 'success' : 'failed');
  const isApplication = state.sourceKind === 'application';
  const isDone = status === 'success' || status === 'needs_confirmation';
  const plain = isApplication
    ? isDone
      ? '应用操作已完成'
      : status === 'stopped'
        ? '应用操作已停止'
        : '应用操作未完成'
    : verdictOf({ status }).title;
  const message = state.privacyMode === 'status-only' ? '' : text(end.message);
  const stepText = message || plain;
  const outcome = isDone ? { ok: true, status, summary: stepText } : { ok: false, status, error: stepText, summary: stepText };
  return {
    running: false,
    status,
    stepText,
    skillId: text(end.skillId) || state.skillId,
    skillName: text(end.skillName) || state.skillName,
    result: end.result ?? state.result ?? outcome,
  };
}
