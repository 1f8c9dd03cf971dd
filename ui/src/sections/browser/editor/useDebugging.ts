/*
 * Drives a debug run of the edited flow through the desktop client and reflects its state in the
 * editor. A run starts with runToBreakpoint, which moves the phase from idle through starting to
 * paused; stepping and resuming switch it to running. While the phase is running or paused,
 * polling refreshes the held session and notices when it ends. Every ending returns the phase to
 * idle and leaves a notice or an error in the editor state.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { DebugSessionState } from '../../../../../common/skill/run';
import type { BrowserSkillSpec, Variables } from '../../../../../common/skill/spec';
import { recordOf, textOf } from '../../../../../common/skill/values';
import { qiwu } from '../../../host/desktop';
import { repeat } from '../../../host/repeat';
import { errorMessageOf } from '../../../kit';
import { confirmAccess } from '../run/confirmAccess';
import { type Edit, type EditorState, set } from './edits';
import { failureOf } from './runFailure';
import { stepTitle, toTrialSpec } from './workflowSpec';

const followEveryMs = 600;

/** The debug session's state, in the same shape for every runner response. */
type Session = Omit<Partial<DebugSessionState>, 'status' | 'result'> & {
  status?: string;
  variables?: Variables;
  result?: unknown;
  error?: string;
};

/**
 * Unwraps a runner reply: ok === false becomes an exception carrying the runner's message, or
 * failure if there is none. Other replies yield their result record.
 */
async function sessionOf(request: Promise<unknown> | undefined, failure: string): Promise<Session> {
  const reply = recordOf(await request);
  if (reply.ok === false) throw new Error(textOf(reply.error) || failure);
  return recordOf(reply.result) as Session;
}

function breakpointOptions({ meta = {} }: BrowserSkillSpec) {
  const condition = textOf(meta.debugBreakpointCondition).trim();
  let breakpointCondition: unknown;
  try {
    // Blank text means no condition, and the key is then omitted from the options altogether.
    breakpointCondition = condition ? JSON.parse(condition) : undefined;
  } catch {
    throw new Error('断点条件不是有效的 JSON，请重新设置');
  }
  // The hit count is at least 1: "3" gives 3, while "0", "-2" and "abc" all give 1.
  return {
    breakpointHitCount: Math.max(1, Number(meta.debugBreakpointHitCount) || 1),
    ...(condition && { breakpointCondition }),
    pauseOnFailure: meta.pauseOnFailure === true,
  };
}

/** Runs the edited flow to its breakpoint, and resumes it from there. */
export function useDebugging(skillId: string, { spec, breakpointId }: EditorState, edit: (change: Edit) => void) {
  const browser = qiwu?.browser;
  const [phase, setPhase] = useState<'idle' | 'starting' | 'running' | 'paused'>('idle');
  const [held, setHeld] = useState<Session>({});

  // Clears both messages before applying the given ones, so nothing from an earlier run lingers.
  function end(messages: { notice?: string; error?: string }) {
    setPhase('idle');
    edit(set({ notice: '', error: '', ...messages }));
  }
  const fail = (error: unknown) => end({ error: errorMessageOf(error, '断点调试未能启动') });

  // The session is polled: the execution window can also control it, and a resume only returns when the run ends.
  const look = useEffectEvent(async (ended: () => boolean) => {
    const session = await sessionOf(browser?.debugInspect(), '');
    // The inspection may answer after polling has ended; its outdated state must not overwrite the
    // current one.
    if (ended()) return;
    setHeld(session);
    if (session.status === 'paused' || session.status === 'running') return setPhase(session.status);
    // "stopping" is transitional: the phase stays as it is and polling goes on until a final
    // status arrives.
    if (session.status !== 'stopping') end({ notice: session.status === 'stopped' ? '调试已停止，当前页面已保留' : '调试已结束' });
  });
  const isOpen = phase === 'running' || phase === 'paused';
  // Depends on isOpen rather than phase, so moving between running and paused does not restart the
  // polling.
  useEffect(() => (isOpen ? repeat(followEveryMs, ended => look(ended)) : undefined), [isOpen]);

  async function goOn(request: Promise<unknown> | undefined) {
    setPhase('running');
    edit(set({ notice: '', error: '' }));
    const session = await sessionOf(request, '调试没能继续');
    // Only a finished run is handled here. For any other status, such as a new pause, polling sets
    // the phase.
    if (session.status !== 'completed' && session.status !== 'failed') return;
    const error = session.error || failureOf(session.result);
    end(error ? { error: `调试已结束：${error}` } : { notice: '调试已结束，流程已运行到最后一步' });
  }

  return {
    debugging: phase !== 'idle',
    paused: phase === 'paused',
    held,
    /** `params` gives the values of the run, or nothing when the user cancels. */
    async runToBreakpoint(params: () => Promise<Variables | undefined>) {
      const step = spec.steps.find(({ id }) => id === breakpointId);
      if (!step || !browser?.debugStart) return edit(set({ error: '请先选择断点步骤，并确认桌面客户端已升级' }));
      try {
        // Read before the secrets are requested, so an invalid condition is reported without
        // making the user type them first.
        const options = breakpointOptions(spec);
        const values = await params();
        const trial = values && toTrialSpec(spec, values, skillId);
        // Cancelling the parameters or declining access returns before the phase changes, so the
        // editor simply stays idle.
        if (!trial || !(await confirmAccess(trial))) return;
        setPhase('starting');
        setHeld({});
        edit(set({ error: '', notice: `正在运行到「${stepTitle(step)}」之前…` }));
        const request = browser.debugStart({ spec: trial, breakBeforeStepId: step.id, ...options });
        const session = await sessionOf(request, '断点调试未能启动');
        if (session.status === 'failed') throw new Error(session.error);
        // Any other status here means that the run never stopped at the breakpoint, for instance
        // because its branch was not taken.
        if (session.status !== 'paused')
          return end({ notice: '流程在到达断点前已结束，请检查断点是否属于当前执行分支', error: failureOf(session.result) });
        // This also starts the polling, which does not run during "starting".
        setPhase('paused');
        edit(set({ notice: session.phase === 'failure' ? '' : '已在目标步骤执行前暂停；浏览器现场和断点截图已保留' }));
      } catch (error) {
        fail(error);
      }
    },
    step: () => goOn(browser?.debugStep()).catch(fail),
    resume: () => goOn(browser?.debugContinue()).catch(fail),
    // Does not change the phase on success; polling sees the stopped session and ends it. A failed
    // request ends debugging here at once.
    stop: () => sessionOf(browser?.debugStop(), '调试没能停止').catch(fail),
  };
}
export type Debugging = ReturnType<typeof useDebugging>;
