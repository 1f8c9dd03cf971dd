import type { ExecutionContext } from '../browser';
import { unlessStopped } from '../unlessStopped';
import type { ServerRequest } from './accountTime';
import type { BridgeContext, BrowserOutcome } from './context';
import { readPayload, withoutChoices } from './structuredTasks';
import { createTaskWindow, textOf } from './taskResult';

/** Skill runs that don't use the exclusive slot; each has its own window. */
export function createSkillRuns(context: BridgeContext, pushStatus: () => void) {
  const { browserSkillRunner } = context;
  const window = createTaskWindow(context);
  const skillRuns = new Map<string, AbortController>();
  /** Those whose window is there, so that the runner knows them. */
  const begun = new Set<string>();

  async function run(task: string, request: ServerRequest) {
    const { taskId } = request;
    if (skillRuns.has(taskId)) return request.error('该自动化任务已经在执行');
    const controller = new AbortController();
    const { signal } = controller;
    skillRuns.set(taskId, controller);
    pushStatus();
    let outcome: BrowserOutcome;
    try {
      const view = await unlessStopped(signal, context.ensureBrowserVisible?.({ taskId, channel: 'browser-skill', task }));
      signal.throwIfAborted();
      const { __only: only, ...spec } = readPayload(task);
      begun.add(taskId);
      const result = await browserSkillRunner.run(withoutChoices(spec), {
        taskId,
        browserViewFacade: (view as Partial<ExecutionContext> | undefined)?.browserViewFacade,
        only: only || null,
        signal,
        onProgress(event) {
          request.progress(event);
          window.progress({ ...event, taskId });
        },
      });
      outcome = context.browserExecutionOutcome(result, signal.aborted);
      request.result(textOf(result));
    } catch (error) {
      outcome = context.browserExecutionErrorOutcome(error, signal.aborted);
      request.error(error);
    }
    skillRuns.delete(taskId);
    begun.delete(taskId);
    pushStatus();
    window.finish(taskId, outcome);
  }

  return {
    run,
    hasBegun: (taskId: string) => begun.has(taskId),
    ids: () => [...skillRuns.keys()],
    /** False when no skill run has this id. */
    abort(taskId: string): boolean {
      const controller = skillRuns.get(taskId);
      if (!controller) return false;
      window.progress({ stage: 'stopping', taskId });
      controller.abort(new Error('任务已停止'));
      return true;
    },
  };
}
