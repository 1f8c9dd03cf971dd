/*
 * Plays the code task runner of the desktop application, with runs that move only when the test or
 * a stop request tells them to. `runTask` creates a run through `startRun` and returns a promise
 * that stays open until `complete` or `fail` ends the run. Events and state changes are also
 * pushed to the page through `desktop`. The handlers and the test share the same `runs` and
 * `unacknowledged` collections.
 */
import { codeBridge } from '../../../common/bridge/code';
import type { DeviceStatus } from '../../../common/bridge/topLevel';
import type { CodeTaskRequest, CodeTaskResult, CodeTaskSnapshot } from '../../../common/codeTask';
import { desktop } from './desktop';

/** One run of the coding assistant, controlled by the test. */
interface ScriptedRun {
  request: CodeTaskRequest;
  snapshot: CodeTaskSnapshot;
  emit(event: { stream: string; [field: string]: unknown }): void;
  complete(content: string, rest?: Partial<CodeTaskResult>): void;
  fail(error: string, status?: 'failed' | 'aborted'): void;
}

type Answers = Parameters<typeof desktop.answer>[0];

/** Makes the fake bridge act as a bound computer with a code task runner, until the end of the test. `code` adds further handlers. */
export function scriptCodeRuns(code: Answers['code'] = {}) {
  const runs: ScriptedRun[] = [];
  // Runs stay here from their start until the page acknowledges them after their end;
  // `getTaskState` finds only these.
  const unacknowledged = new Set<ScriptedRun>();
  const running = () => runs.filter(({ snapshot }) => snapshot.status === 'running');
  const runningIn = (sessionId: string) => running().find(({ request }) => request.sessionId === sessionId);

  function runTask(request: CodeTaskRequest) {
    // Has the form in which Electron reports an error thrown by a main process handler, so the
    // page has to deal with that prefix as well.
    const refuse = (text: string) => Promise.reject(new Error(`Error invoking remote method 'code:run-task': Error: ${text}`));
    if (runningIn(request.sessionId)) return refuse('当前会话已有一个 AI 编程任务正在执行，请等待完成或先点停止');
    // With runs active in three sessions, a fourth session is refused. Ended runs don't count,
    // even if unacknowledged.
    if (running().length >= 3) return refuse('同时最多运行 3 个 AI 编程任务，请等其中一个完成或先停止它');
    return new Promise<CodeTaskResult>((resolve, reject) => {
      const run = startRun(request, resolve, reject);
      runs.push(run);
      unacknowledged.add(run);
    });
  }

  desktop.answer({
    getStatus: () => ({ bound: true }) as DeviceStatus,
    conversationCacheRead: () => null,
    conversationCacheWrite: () => ({ written: true }),
    code: {
      runTask,
      createProjectFolder: path => ({ path }),
      repositoryPull: () => ({ updated: false }),
      // Takes the newest run of the session, as a set keeps the order of insertion. The copy keeps
      // later events from changing what the page already holds.
      getTaskState: sessionId =>
        structuredClone([...unacknowledged].findLast(run => run.request.sessionId === sessionId)?.snapshot ?? null),
      acknowledgeTask(_sessionId, executionId) {
        // A run that is still going can't be acknowledged. A second acknowledgement reports false,
        // because `delete` finds nothing to remove.
        const run = runs.find(({ snapshot }) => snapshot.executionId === executionId && snapshot.status !== 'running');
        return { acknowledged: run !== undefined && unacknowledged.delete(run) };
      },
      stopTask({ sessionId }) {
        const run = runningIn(sessionId);
        // This also rejects the pending `runTask` promise; the run stays unacknowledged.
        run?.fail('已停止本次回复', 'aborted');
        return { stopped: run !== undefined, executionId: run?.snapshot.executionId };
      },
      resolveInteraction({ requestId }) {
        // Finds the run by searching its recorded events for the id at any depth, so the test must
        // first emit an event that contains this `requestId`.
        const run = running().find(({ snapshot }) => JSON.stringify(snapshot.events).includes(`"requestId":"${requestId}"`));
        run?.emit({ stream: 'interaction_resolved', requestId });
        return { resolved: run !== undefined };
      },
      ...code,
    },
  });
  return { runs, unacknowledged };
}

function startRun(request: CodeTaskRequest, resolve: (result: CodeTaskResult) => void, reject: (error: Error) => void): ScriptedRun {
  const { executionId = '', sessionId, projectId } = request;
  const times = { startedAt: Date.now(), updatedAt: Date.now() };
  const snapshot: CodeTaskSnapshot = { executionId, sessionId, projectId, status: 'running', ...times, revision: 0, events: [] };
  // Changes the shared snapshot in place, so `running` stops counting the run at once, then pushes
  // a copy to the page.
  function end(fields: Partial<CodeTaskSnapshot>) {
    Object.assign(snapshot, fields, { updatedAt: Date.now() });
    desktop.push(codeBridge.onTaskState, structuredClone(snapshot));
  }
  return {
    request,
    snapshot,
    emit(fields) {
      // The run's own ids and revision come last and override equal names in `fields`. Revisions
      // count up from 1 for the first event.
      const event = { ...fields, executionId, sessionId, revision: ++snapshot.revision };
      snapshot.events.push(event);
      desktop.push(codeBridge.onProgress, event);
    },
    complete(content, rest) {
      const result = { content, status: 'completed' as const, ...rest };
      // The final state is pushed before the promise settles, so the snapshot has already ended
      // when the caller of `runTask` continues.
      end({ status: 'completed', result });
      resolve(result);
    },
    fail(error, status = 'failed') {
      end({ status, error });
      reject(new Error(error));
    },
  };
}
