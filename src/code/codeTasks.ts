import { randomUUID } from 'node:crypto';
import type { WebContents } from 'electron';
import { type Account, isOwnedBy } from '../../common/account';
import type { CodeTaskRequest, CodeTaskResult } from '../../common/codeTask';
import { messageOf, trimmed } from '../../common/looseValues';
import { publicText, readableFileError } from '../engine';
import type { BridgeRecord } from './codeInteractionBridge';
import { readCodeTaskRequest } from './codeTaskRequest';
import { type CodeTasksDeps, conversationOf, prepare, runEngine, stopped } from './codeTaskRun';

/** Each task is a tree of engine processes, which also start builds and downloads. */
const MAX_CONCURRENT_CODE_TASKS = 3;

/** The slot of a running task. */
export interface ActiveCodeTask {
  abort: AbortController;
  executionId: string;
  /** Who started it. */
  account?: Account;
  projectId: string;
  cwd: string;
  /** The main folder first. */
  workspacePaths: string[];
  codeMode: 'full' | 'standard';
  runtimeKeyConfigured: boolean;
  /** Those of the folders that must not be changed. */
  readOnlyWorkspacePaths: string[];
  templateWorkspace: boolean;
  templateSubmissionToolEnabled: boolean;
}

/** Runs AI programming tasks on the engine: one per chat session, and at most three in total. */
export function createCodeTasks(deps: CodeTasksDeps) {
  const { engine, state, bridge, audience } = deps;
  /** Keyed by chat session. A stop frees the slot before the run has ended. */
  const activeCodeTasks = new Map<string, ActiveCodeTask>();

  /** Records a progress event of a running execution and sends it to the pages. */
  function progress(executionId: string, event: unknown, origin?: WebContents) {
    audience.progress(state.append(executionId, event), origin);
  }

  /** Tells the account's pages of a submitted release, even if the task was stopped meanwhile: the release goes live all the same. */
  function announceRelease({ executionId, projectId, account }: ActiveCodeTask, version = 0) {
    const event = { stream: 'release_submitted', projectId, version };
    const recorded = state.append(executionId, event);
    if (isOwnedBy(deps.account?.(), account ?? {})) audience.progress(recorded ?? { ...event, executionId, sessionId: '', revision: 0 });
  }

  /** Forwards the interaction bridge's plan and question notices. */
  const relayInteraction = (origin?: WebContents) => (notice: BridgeRecord) => {
    const { requestId, executionId, lifecycle, resolution } = notice;
    const isResolved = lifecycle === 'resolved';
    const event = isResolved ? { stream: 'interaction_resolved', requestId, resolution } : { stream: 'interaction', interaction: notice };
    progress(String(executionId ?? ''), event, origin);
  };

  /** Nothing is awaited before the slot is taken, so two concurrent calls can't both pass the checks. */
  async function runTask(page: WebContents | undefined, request: CodeTaskRequest): Promise<CodeTaskResult> {
    const task = readCodeTaskRequest(request);
    const { sessionId } = task;
    if (!task.task) throw new Error('请输入开发需求');
    if (!sessionId) throw new Error('会话参数无效');
    if (activeCodeTasks.has(sessionId)) throw new Error('当前会话已有一个 AI 编程任务正在执行，请等待完成或先点停止');
    if (activeCodeTasks.size >= MAX_CONCURRENT_CODE_TASKS)
      throw new Error(`同时最多运行 ${MAX_CONCURRENT_CODE_TASKS} 个 AI 编程任务，请等其中一个完成或先停止它`);
    const deviceToken = deps.getDeviceToken();
    if (!deviceToken) throw new Error('当前桌面端尚未完成设备绑定');

    audience.subscribe(page);
    const executionId = task.executionId || randomUUID();
    const slot: ActiveCodeTask = {
      abort: new AbortController(),
      executionId,
      account: deps.account?.(),
      projectId: task.projectId,
      cwd: task.cwd,
      workspacePaths: task.workspacePaths,
      readOnlyWorkspacePaths: task.readOnlyWorkspacePaths,
      codeMode: task.mode,
      runtimeKeyConfigured: task.openApiApplication?.keyConfigured ?? false,
      templateWorkspace: task.templateWorkspace,
      templateSubmissionToolEnabled: task.tools.templateSubmissionToolEnabled,
    };
    activeCodeTasks.set(sessionId, slot);
    state.start({ executionId, sessionId, projectId: task.projectId, resourceDeviceId: deps.getDeviceId() });

    const { signal } = slot.abort;
    const endFailed = (error: unknown) => {
      const message = publicText(messageOf(error));
      audience.taskState(state.finish(executionId, { status: signal.aborted ? 'aborted' : 'failed', error: message }), page);
    };
    try {
      const run = { ...task, executionId, deviceToken, signal };
      const prepared = await prepare(deps, run, relayInteraction(page)).catch(failure => {
        const error = readableFileError(failure, '应用文件夹');
        if (error !== failure) deps.log('error', `[code] ${messageOf(failure)}`);
        if (state.isRunning(executionId)) endFailed(error);
        throw error;
      });
      try {
        const result = await runEngine(deps, run, prepared, event => progress(executionId, event, page));
        audience.taskState(state.finish(executionId, { status: 'completed', result }), page);
        return result;
      } catch (error) {
        endFailed(error);
        if (!signal.aborted) report(error);
        throw new Error(publicText(messageOf(error)));
      }
    } finally {
      if (activeCodeTasks.get(sessionId) === slot) activeCodeTasks.delete(sessionId);
    }
  }

  function report(error: unknown) {
    try {
      deps.reportFailure(error, 'code_task');
    } catch {
      // the user still gets the original error
    }
  }

  /** Stops a session's task immediately, without waiting for its engine to exit. */
  function stopTask(request: { sessionId?: string; executionId?: string }): { stopped: boolean; executionId?: string } {
    const [sessionId, executionId] = [trimmed(request?.sessionId), trimmed(request?.executionId)];
    // Resuming the engine session would repeat the interrupted tool calls, which would hang again.
    if (sessionId) engine.discardZaruSession(conversationOf(sessionId));
    const slot = activeCodeTasks.get(sessionId);
    if (!slot || (executionId && executionId !== slot.executionId)) return { stopped: false };
    activeCodeTasks.delete(sessionId);
    bridge.cancelSession(sessionId);
    audience.taskState(state.finish(slot.executionId, { status: 'aborted', error: stopped }));
    slot.abort.abort();
    return { stopped: true, executionId: slot.executionId };
  }

  return {
    activeCodeTasks: activeCodeTasks as ReadonlyMap<string, ActiveCodeTask>,
    runTask,
    stopTask,
    announceRelease,
    noteUnanswered: state.noteUnanswered,
    relayInteraction,

    /** Called when a project is deleted. */
    stopProjectTasks(request: { projectId?: string } | string) {
      const projectId = trimmed(typeof request === 'string' ? request : request?.projectId);
      const found = projectId ? [...activeCodeTasks].filter(([, slot]) => slot.projectId === projectId) : [];
      for (const [sessionId, slot] of found) {
        activeCodeTasks.delete(sessionId);
        slot.abort.abort();
      }
      const tasks = found.map(([sessionId, { executionId }]) => ({ sessionId, executionId }));
      return tasks.length > 0 ? { stopped: true, projectId, ...tasks[0], tasks } : { stopped: false };
    },

    stopAllTasks() {
      for (const [sessionId, slot] of [...activeCodeTasks]) {
        activeCodeTasks.delete(sessionId);
        engine.discardZaruSession(conversationOf(sessionId));
        bridge.cancelSession(sessionId);
        slot.abort.abort();
      }
      return { stopped: true };
    },

    /** Passes the page's answer to a pending plan or question. */
    resolveInteraction(page: WebContents | undefined, request: { requestId: string; answer: unknown }) {
      const held = bridge.resolveInteraction(request ?? {});
      if (held) progress(held.executionId, { stream: 'interaction_resolved', requestId: held.requestId }, page);
      return { resolved: !!held };
    },

    /** Asks the engine to cancel one sub-agent, which counts as ended immediately. */
    cancelSubagent(page: WebContents | undefined, request: { sessionId: string; subagentId: string }) {
      const [sessionId, subagentId] = [trimmed(request?.sessionId), trimmed(request?.subagentId)];
      const slot = activeCodeTasks.get(sessionId);
      if (!slot || !subagentId) return { queued: false };
      const answer = bridge.requestSubagentCancel({ sessionId, subagentId });
      const event = { stream: 'subagent', action: 'finished', subagentId, status: 'cancelled', pauseSource: 'user' };
      if (answer.queued) progress(slot.executionId, event, page);
      return answer;
    },
  };
}
