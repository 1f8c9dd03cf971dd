import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { BrowserSkillSchedule } from '../../../common/bridge/browser';
import { openStateFile } from '../../stateFile';
import { isTime, nextRunDate } from './nextRunDate';

const tickMs = 30_000;
/** A run that is overdue by more than this is skipped. */
const graceMs = 90_000;
const clockJumpMs = tickMs + 2 * 60_000;
const maxActiveRuns = 20;

/** A schedule as it is stored, with its account. */
export type Schedule = BrowserSkillSchedule & {
  id: string;
  enterpriseId: string;
  userId: string;
  createdAt: string;
  lastRunAt: string;
  lastStatus: string;
  lastRunId: string;
  /** Runs that have started but haven't reported a result yet. */
  activeRunIds?: string[];
  /** The time at which it should have run, until its user has been told. */
  missedAt?: string;
};
export type DueSchedule = Schedule & { runId: string };
type Input = Partial<Schedule>;
type Account = Pick<Schedule, 'enterpriseId' | 'userId'>;

interface Options {
  userDataDir: string;
  /** Called to start the skill. */
  onDue(due: DueSchedule): void;
  /** Called with the account's schedules that were not run at their time. */
  onMissed(missed: Schedule[]): void;
  /** Called when the schedules can't be read or stored, with a sentence for the user. */
  onDataFailure(sentence: string, details: string): void;
  log(message: string): void;
  now?(): Date;
}

const clockOf = (at: Date) => ({ time: at.getTime(), offset: at.getTimezoneOffset() });
const copyOf = <Value>(value: Value): Value => structuredClone(value);

function plan(schedule: Schedule, at: Date) {
  schedule.nextRunAt = schedule.enabled ? nextRunDate(schedule, at).toISOString() : '';
  schedule.updatedAt = at.toISOString();
}
/** Gives a schedule that was not run its next time. An interval is no appointment that its user would miss. */
function skip(schedule: Schedule, at: Date) {
  if (schedule.cadence !== 'interval' && Date.parse(schedule.nextRunAt ?? '') <= at.getTime()) schedule.missedAt = schedule.nextRunAt;
  plan(schedule, at);
}
/** Whether a stored schedule's time has passed; a missing time counts as passed. */
const isMissed = ({ nextRunAt }: Schedule, at: Date) => !(Date.parse(nextRunAt ?? '') >= at.getTime() - graceMs);

function dispatch(schedule: Schedule, at: Date): DueSchedule {
  const runId = randomUUID();
  Object.assign(schedule, {
    lastRunAt: at.toISOString(),
    lastStatus: 'dispatched',
    lastRunId: runId,
    activeRunIds: [...(schedule.activeRunIds ?? []), runId].slice(-maxActiveRuns),
  });
  return copyOf({ ...schedule, runId });
}

export const scheduleFile = (userDataDir: string) => join(userDataDir, 'browser-skill-schedules.json');

/** Stores an account's skill schedules on this computer and reports when one is due. It doesn't run skills itself. */
export function createBrowserSkillScheduler({ userDataDir, onDue, onMissed, onDataFailure, log, now = () => new Date() }: Options) {
  const file = openStateFile({
    path: scheduleFile(userDataDir),
    content: '网页任务的定时计划',
    onFailure: onDataFailure,
  });
  const stored = file.read(value => Array.isArray((value as { schedules?: unknown } | null)?.schedules)) as
    | { schedules: Schedule[] }
    | undefined;
  let schedules = (stored?.schedules ?? []).filter(schedule => schedule && typeof schedule === 'object');
  let account: Account = { enterpriseId: '', userId: '' };
  let lastTick = clockOf(now());
  /** Whether a page is there to run what is due. */
  let isAttended = false;

  const save = () => file.write({ version: 1, schedules });
  const isSignedIn = () => account.enterpriseId !== '' && account.userId !== '';
  const isOwn = ({ enterpriseId, userId }: Schedule) => isSignedIn() && enterpriseId === account.enterpriseId && userId === account.userId;
  const own = () => schedules.filter(isOwn);
  const find = (skillId: unknown) => own().find(schedule => schedule.skillId === String(skillId));

  function reportMissed() {
    const missed = own().filter(({ missedAt }) => missedAt);
    if (!isAttended || missed.length === 0) return;
    const told = copyOf(missed);
    for (const schedule of missed) delete schedule.missedAt;
    save();
    onMissed(told);
  }
  function rescheduleMissed() {
    const at = now();
    const missed = schedules.filter(schedule => schedule.enabled && isMissed(schedule, at));
    for (const schedule of missed) skip(schedule, at);
    if (missed.length > 0) save();
  }

  function tick(): DueSchedule[] {
    const at = now();
    const clock = clockOf(at);
    const passedMs = clock.time - lastTick.time;
    const isSet = passedMs < 0 || clock.offset !== lastTick.offset;
    lastTick = clock;
    if (isSet || passedMs > clockJumpMs) {
      // After a sleep, an interval that hasn't ended yet goes on: a computer that often sleeps would never reach its end otherwise.
      const isGoingOn = ({ cadence, nextRunAt }: Schedule) =>
        !isSet && cadence === 'interval' && Date.parse(nextRunAt ?? '') > at.getTime();
      const replanned = schedules.filter(schedule => schedule.enabled && !isGoingOn(schedule));
      for (const schedule of replanned) skip(schedule, at);
      if (replanned.length > 0) save();
      reportMissed();
      return [];
    }
    if (!isAttended) return [];
    const reached = own().filter(({ enabled, nextRunAt }) => enabled && (!nextRunAt || Date.parse(nextRunAt) <= at.getTime()));
    const due = reached.flatMap(schedule => {
      const isLate = isMissed(schedule, at);
      if (isLate) skip(schedule, at);
      else plan(schedule, at);
      return isLate ? [] : [dispatch(schedule, at)];
    });
    if (reached.length > 0) save();
    reportMissed();
    for (const schedule of due) {
      try {
        onDue(schedule);
      } catch (error) {
        log(`定时任务无法开始：${(error as Error).message}`);
      }
    }
    return due;
  }

  function change(skillId: unknown, edit: (schedule: Schedule) => void) {
    const schedule = find(skillId);
    if (!schedule) return null;
    edit(schedule);
    save();
    return copyOf(schedule);
  }
  function keepOnly(isKept: (schedule: Schedule) => boolean): number {
    const kept = schedules.filter(schedule => !isOwn(schedule) || isKept(schedule));
    const removed = schedules.length - kept.length;
    schedules = kept;
    if (removed > 0) save();
    return removed;
  }

  rescheduleMissed();
  const timer = setInterval(tick, tickMs);
  timer.unref();

  return {
    tick,
    dispose: () => clearInterval(timer),
    setContext({ enterpriseId, userId }: Partial<Record<keyof Account, unknown>> = {}) {
      isAttended = true;
      account = { enterpriseId: String(enterpriseId ?? ''), userId: String(userId ?? '') };
      rescheduleMissed();
      reportMissed();
      return copyOf(own());
    },
    /** The page that runs the skills has gone. What falls due waits for the next `setContext`. */
    leave() {
      isAttended = false;
    },
    account: () => (isSignedIn() ? account : undefined),
    list: () => copyOf(own()),
    get: (skillId: string) => copyOf(find(skillId) ?? null),
    /** Throws a user-facing error if no user is signed in or no skill is named. */
    upsert(input: Input) {
      if (!isSignedIn()) throw new Error('请先登录后再设置定时执行');
      const skillId = String(input?.skillId ?? '').trim();
      if (!skillId) throw new Error('缺少自动化技能');
      const before = find(skillId);
      const schedule = normalize({ ...input, skillId, ...account }, before, now());
      plan(schedule, now());
      schedules = before ? schedules.map(one => (one === before ? schedule : one)) : [...schedules, schedule];
      const isStored = save();
      return { ...copyOf(schedule), ...(!isStored && { warning: '定时设置已生效，但没能写入磁盘，重启后会恢复原来的设置' }) };
    },
    setEnabled: (skillId: string, enabled: unknown) =>
      change(skillId, schedule => {
        schedule.enabled = Boolean(enabled);
        plan(schedule, now());
      }),
    remove: (skillId: string) => ({ removed: keepOnly(schedule => schedule.skillId !== String(skillId)) > 0 }),
    /** Drops the schedules of skills that the user can no longer use. */
    reconcile(skillIds: unknown[]) {
      const known = new Set((Array.isArray(skillIds) ? skillIds : []).map(String));
      return { removed: keepOnly(({ skillId }) => known.has(skillId)), schedules: copyOf(own()) };
    },
    /** An older run that ends late doesn't overwrite the status of the newest one. */
    complete: (skillId: string, status?: string, runId?: string) =>
      change(skillId, schedule => {
        if (runId) schedule.activeRunIds = (schedule.activeRunIds ?? []).filter(id => id !== runId);
        if (!runId || runId === schedule.lastRunId) schedule.lastStatus = status || 'completed';
        schedule.updatedAt = now().toISOString();
      }),
  };
}

function normalize(input: Input, before: Schedule | undefined, at: Date): Schedule {
  const clamp = (low: number, value: unknown, high: number) => Math.min(high, Math.max(low, Math.floor(Number(value)) || 1));
  const timeOf = (field: 'time' | 'windowStart' | 'windowEnd', fallback: string) => {
    const value = input[field] || before?.[field];
    return isTime(value) ? value : fallback;
  };
  const days = Array.isArray(input.daysOfWeek) ? input.daysOfWeek : (before?.daysOfWeek ?? [1]);
  const cadence = (['weekly', 'monthly', 'interval'] as const).find(name => name === input.cadence) ?? 'daily';
  return {
    ...before,
    id: before?.id || randomUUID(),
    enterpriseId: input.enterpriseId!,
    userId: input.userId!,
    skillId: input.skillId!,
    skillName: input.skillName || before?.skillName || '自动化',
    enabled: input.enabled !== false,
    cadence,
    time: timeOf('time', '09:00'),
    daysOfWeek: [...new Set(days.map(Number))].filter(day => Number.isInteger(day) && day >= 0 && day <= 6),
    dayOfMonth: clamp(1, input.dayOfMonth ?? before?.dayOfMonth, 31),
    intervalHours: clamp(1, input.intervalHours ?? before?.intervalHours, 720),
    limitToTimeRange: input.limitToTimeRange === true,
    windowStart: timeOf('windowStart', '09:00'),
    windowEnd: timeOf('windowEnd', '18:00'),
    createdAt: before?.createdAt || at.toISOString(),
    nextRunAt: '',
    lastRunAt: before?.lastRunAt ?? '',
    lastStatus: before?.lastStatus ?? '',
    lastRunId: before?.lastRunId ?? '',
    activeRunIds: (before?.activeRunIds ?? []).map(String).slice(-maxActiveRuns),
    concurrencyMode: input.concurrencyMode === 'parallel' ? 'parallel' : 'queue-site',
    siteOrigin: input.siteOrigin || before?.siteOrigin || '',
  };
}
