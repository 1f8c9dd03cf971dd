/*
 * Keeps one debugging session around a skill run and lets callers start, step, continue, inspect,
 * change and stop it. Starting hands the runner a set of callbacks that record each pause, resume
 * and the end in a shared session object. Starting and stepping then wait for whichever comes
 * first, the next pause or the end of the run, while continuing waits for the end alone. The
 * session object outlives the run, so its final status can still be read until another start
 * replaces it.
 */
import { isDeepStrictEqual } from 'node:util';
import type { DebugSessionState, SkillRunResult } from '../../../common/skill/run';
import type { BrowserSkillSpec, Variables } from '../../../common/skill/spec';
import type { BrowserRunner } from '../runner';
import type { SkillRun, SkillRunOptions } from '../skillRun';
import { hiddenValue } from '../variables';

export const debugBusy = '已有技能执行或调试会话，请先结束';

type Status = 'starting' | 'running' | 'paused' | 'stopping' | 'stopped' | 'completed' | 'failed';
/**
 * There is no stopped variant: a stopped run that returns a result is answered as completed too,
 * and the difference shows in the session status and inside the result.
 */
type Ended =
  | { sessionId: string; status: 'completed' | 'completed-before-breakpoint'; result: string }
  | { sessionId: string; status: 'failed'; error: string };
/** The result of starting, stepping or continuing. */
export type DebugAnswer = DebugSessionState | Ended;

interface Session {
  status: Status;
  /**
   * The latest pause. It stays set after resuming, and its absence means that the run has never
   * paused.
   */
  state?: DebugSessionState;
  /**
   * Handed over by the runner through a callback, so it is missing until the run has been set up.
   */
  run?: SkillRun;
  /** Resolves when the run ends; never rejects. */
  ended: Promise<Ended>;
  /**
   * A request for a single pause, cleared as soon as a pause is granted.
   */
  pausesAfterStep: boolean;
  onPause?(state: DebugSessionState): void;
}

/** `breakBeforeStepId` is required. */
export type DebugStart = Pick<
  SkillRunOptions,
  | 'isAttended'
  | 'breakBeforeStepId'
  | 'breakpointHitCount'
  | 'breakpointCondition'
  | 'pauseOnFailure'
  | 'startAtStepId'
  | 'params'
  | 'only'
  | 'domSnapshotPolicy'
  | 'onProgress'
>;

/** A copy of the variables without the secrets in them. */
function shownVariables({ vars, secretNames, conceal }: SkillRun): Variables {
  const shown: Variables = conceal({ ...vars });
  // Works on the copy, so the run keeps the real values. The ownership test avoids adding entries
  // for secrets that have no variable.
  for (const name of secretNames) if (Object.hasOwn(shown, name)) shown[name] = hiddenValue;
  return shown;
}

/** Runs a skill up to a chosen step, then step by step. One session at a time, by default in the main window's browser. */
export function createDebugSessions({ main, stop }: { main: BrowserRunner; stop(): boolean }) {
  let session: Session | undefined;

  // Must be called before the run is started or resumed, or a quick pause would be missed. It
  // holds one waiter: a second call replaces the first, whose promise then never resolves.
  const nextPause = (of: Session) =>
    new Promise<DebugSessionState>(done => {
      of.onPause = state => {
        of.onPause = undefined;
        done(state);
      };
    });

  function inspectDebugSession() {
    if (!session) return { active: false, status: 'none' as const };
    const { state, status, run } = session;
    // The recorded pause is spread first, so the current values win over fields of the same name
    // in it.
    return { ...state, active: main.isBusy(), status, progress: run?.lastProgress(), variables: run ? shownVariables(run) : {} };
  }

  return {
    /** Resolves when the most recently started session ends. */
    untilEnd: () => session?.ended,

    async startDebugSession(spec: BrowserSkillSpec, options: DebugStart, browser = main.browser): Promise<DebugAnswer> {
      // The flow opens its own page, but needs a tab for it; the user may not have used the browser yet.
      if (!browser.getActiveWebContents()) await browser.navigateActiveOrNew('');
      // Comes after the navigation above because that may take time. Nothing is awaited between
      // this check and main.run, so no other call can slip in between.
      if (main.isBusy() || session?.status === 'paused') throw new Error(debugBusy);
      const breakBeforeStepId = String(options.breakBeforeStepId ?? '').trim();
      if (!breakBeforeStepId) throw new Error('缺少断点步骤 ID');

      // Exists before the run because the callbacks write to it; the resolved promise is a
      // placeholder until the run's own is set below. The callbacks use this constant and not
      // session, so late events of an old run can't alter a newer session.
      const opened: Session = { status: 'starting', ended: Promise.resolve({} as Ended), pausesAfterStep: false };
      session = opened;
      const firstPause = nextPause(opened);
      const hasPaused = () => opened.state !== undefined;
      const work = main.run(
        spec,
        {
          breakBeforeStepId,
          breakpointHitCount: options.breakpointHitCount,
          breakpointCondition: options.breakpointCondition,
          pauseOnFailure: options.pauseOnFailure,
          startAtStepId: options.startAtStepId,
          params: options.params,
          only: options.only,
          domSnapshotPolicy: options.domSnapshotPolicy,
          onProgress: options.onProgress,
          browserViewFacade: browser,
          isAttended: options.isAttended,
          captureSnapshots: true,
          snapshotPolicy: 'all',
          debug: {
            pausesAfter(result, pauseOnFailure) {
              // After a step request the next finished step pauses whatever its result. Otherwise
              // only an explicit ok of false does, and only with pauseOnFailure.
              const pauses = opened.pausesAfterStep || (pauseOnFailure && result.ok === false);
              // Without this reset, continuing after a single step would pause again at the next
              // one.
              if (pauses) opened.pausesAfterStep = false;
              return pauses;
            },
            onPause(state) {
              opened.state = state;
              opened.status = 'paused';
              // Called last, so that whoever awaited the pause already finds the status paused.
              // During continueDebugSession there may be no waiter; the pause then shows up only
              // through inspectDebugSession.
              opened.onPause?.(state);
            },
            // Called on any resume, whether by the session or by a window's button.
            onResume() {
              opened.status = 'running';
            },
          },
        },
        run => {
          opened.run = run;
        },
      );
      // Both outcomes become values, so a failing run resolves the race below with an error text
      // instead of throwing. The session status is set before the waiters hear of the end.
      opened.ended = work.then(
        (result): Ended => {
          const { aborted, status }: SkillRunResult = JSON.parse(result);
          opened.status = aborted || status === 'stopped' ? 'stopped' : 'completed';
          // Without any pause, for example because the breakpoint step was never reached, the
          // answer says completed-before-breakpoint.
          return { sessionId: opened.run?.id ?? '', status: hasPaused() ? 'completed' : 'completed-before-breakpoint', result };
        },
        (failure): Ended => {
          opened.status = 'failed';
          return { sessionId: opened.run?.id ?? '', status: 'failed', error: (failure as Error).message };
        },
      );
      return Promise.race([firstPause, opened.ended]);
    },

    inspectDebugSession,

    setDebugVariables(values: unknown) {
      const run = session?.run;
      if (session?.status !== 'paused' || !run) throw new Error('只有调试暂停时才能修改变量');
      if (!values || typeof values !== 'object' || Array.isArray(values)) throw new Error('变量必须是对象');
      // Taken once before the loop, so the values are compared with what the caller was shown, not
      // with changes made along the way.
      const shown = shownVariables(run);
      for (const [name, value] of Object.entries(values)) {
        // Only existing variables can be changed, so a mistyped name is reported instead of
        // creating a new one.
        if (!Object.hasOwn(run.vars, name)) throw new Error(`变量不存在：${name}`);
        // Skip unchanged values, so that a masked secret sent back as shown doesn't overwrite the real one.
        if (isDeepStrictEqual(value, shown[name])) continue;
        run.vars[name] = value;
        // Passes on the changed variables before inspectDebugSession below conceals them for the
        // answer.
        run.conceal.learn(run.vars);
      }
      return inspectDebugSession();
    },

    async stepDebugSession(): Promise<DebugAnswer> {
      if (session?.status !== 'paused') throw new Error('没有已暂停的调试会话');
      // The waiter and the flag are both set before resuming, because the step may finish soon
      // after. If it was the last step, the end of the run wins the race.
      const pause = nextPause(session);
      session.pausesAfterStep = true;
      session.status = 'running';
      session.run?.control.resume();
      return Promise.race([pause, session.ended]);
    },

    /** Resolves when the run ends. */
    async continueDebugSession() {
      if (!session?.run) throw new Error('没有可继续的调试会话');
      // Unlike stepping, this doesn't throw when nothing is paused: a running or finished session
      // just reports its state.
      if (session.status !== 'paused') return inspectDebugSession();
      session.status = 'running';
      session.run.control.resume();
      return session.ended;
    },

    stopDebugSession() {
      const stopped = stop();
      // Marked only while the run is still busy, so a final status isn't overwritten. The end of
      // the run later replaces stopping.
      if (stopped && session?.run && main.isBusy()) session.status = 'stopping';
      return { stopped, ...inspectDebugSession() };
    },
  };
}
export type DebugSessions = ReturnType<typeof createDebugSessions>;
