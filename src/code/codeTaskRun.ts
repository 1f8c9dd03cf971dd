/*
 * Runs one code task on the engine in two steps. `prepare` starts the bridge, stages the
 * attachments and returns the prompt with some paths; `runEngine` takes that result, admits the
 * task to the bridge, starts the engine and turns its answer into a result or an error. Both get
 * the same `run`, whose abort signal reaches the media step as well as the engine. Progress texts
 * and the final content pass through `publicText` on their way out.
 */
import { join } from 'node:path';
import type { Account } from '../../common/account';
import type { CodeTaskResult } from '../../common/codeTask';
import { type Engine, type Log, publicText } from '../engine';
import { isWithin } from '../insideFolder';
import type { BridgeRecord, CodeInteractionBridge } from './codeInteractionBridge';
import { buildCodeTaskPrompt } from './codeTaskPrompt';
import type { CodeTask } from './codeTaskRequest';
import type { CodeTaskStateStore } from './codeTaskStateStore';
import { safeId, stageTaskAttachments } from './taskAttachments';
import type { TaskAudience } from './taskAudience';
import { understandCodeMedia } from './understandCodeMedia';

export const stopped = '已停止本次回复';
export const conversationOf = (sessionId: string) => `code:${sessionId}`;

type Run = CodeTask & { deviceToken: string; signal: AbortSignal };

export interface CodeTasksDeps {
  engine: Pick<Engine, 'runZaruTask' | 'discardZaruSession'>;
  state: CodeTaskStateStore;
  bridge: CodeInteractionBridge;
  audience: TaskAudience;
  userDataDir: string;
  /** Who uses this computer; its tasks are theirs. */
  account?(): Account | undefined;
  /** Address at which computer-use actions are confirmed. */
  confirmUrl(): string;
  getDeviceToken(): string;
  getDeviceId(): string;
  codeMediaLlmProxyBaseUrl(executionId: string): string;
  loginShellEnvironment(): Record<string, string | undefined>;
  reportFailure(failure: unknown, kind: string): void;
  log: Log;
}

/** Prepares an engine run: starts the bridge, stages and describes the attachments, and builds the prompt. */
export async function prepare(deps: CodeTasksDeps, run: Run, onInteraction: (notice: BridgeRecord) => void) {
  const { bridge, log } = deps;
  const { cwd, executionId, deviceToken, signal } = run;
  const interactionUrl = await bridge.start(onInteraction);
  // Staging writes files, so a read-only main folder must not be the target; its attachments go to
  // a folder per project under the user data.
  const attachmentRoot = run.readOnlyWorkspacePaths.includes(cwd)
    ? join(deps.userDataDir, 'code-readonly-attachments', safeId(run.projectId, 'project'))
    : cwd;
  // Staged files outside the main folder are passed on as an extra read-only path, next to the
  // absolute paths in the prompt's attachments.
  const isOutside = !isWithin(cwd, attachmentRoot);
  const attachments = stageTaskAttachments(attachmentRoot, run.sessionId, run.attachments, {
    absolutePaths: attachmentRoot !== cwd,
    log,
  });
  log('info', `[code-media] 附件 ${attachments.length} 个，前置识别${run.mediaUnderstandingEnabled ? '开启' : '关闭'}`);
  const media = run.mediaUnderstandingEnabled
    ? await understandCodeMedia(run.task, attachments, { proxyBase: deps.codeMediaLlmProxyBaseUrl(executionId), deviceToken, signal })
    : { status: 'skipped' as const, text: '' };
  return {
    interactionUrl,
    extraReadOnlyPaths: isOutside ? [attachmentRoot] : [],
    prompt: buildCodeTaskPrompt({ ...run, attachments, media }),
  };
}

export async function runEngine(
  deps: CodeTasksDeps,
  run: Run,
  prepared: Awaited<ReturnType<typeof prepare>>,
  onProgress: (event: unknown) => void,
): Promise<CodeTaskResult> {
  const { engine, bridge, log } = deps;
  // Everything but the prompt is spread into the engine options, so a key added to the result of
  // `prepare` becomes an option too. The options listed after the spreads win over a key of the
  // same name.
  const { prompt, ...paths } = prepared;
  const { cwd, workspacePaths, readOnlyWorkspacePaths, sessionId, executionId, projectId, modelId, maxTurns, deviceToken, signal } = run;
  // Must come before the engine call, whose options carry the secret and `userWait` of this
  // access.
  const access = bridge.admitTask({ sessionId, executionId });
  const running = engine.runZaruTask(prompt, {
    ...paths,
    ...run.tools,
    cwd,
    workspacePaths,
    readOnlyWorkspacePaths,
    sessionId,
    executionId,
    projectId,
    modelId,
    maxTurns,
    deviceToken,
    signal,
    userDataDir: deps.userDataDir,
    confirmUrl: deps.confirmUrl(),
    conversationId: conversationOf(sessionId),
    usage: 'code',
    codeMode: run.mode,
    structuredResult: true,
    publishSecret: access.secret,
    userWait: access.userWait,
    environment: deps.loginShellEnvironment(),
    onProgress: event => onProgress(toPublicEvent(event)),
    log,
  });
  // The access ends whether the run resolves or rejects, and before the answer is judged.
  // `access.end` is handed over without its object, so it must not rely on `this`.
  const answer = await running.finally(access.end);
  // The engine may finish normally even though it was told to stop.
  if (signal.aborted) throw new Error(stopped);
  // Comes after the abort check, so a stopped run reports the stop even if the engine answered
  // with a failure.
  if (answer.status === 'failed') throw new Error(answer.text || 'AI 编程任务执行失败');
  const content = publicText(answer.text);
  if (answer.status !== 'loop_limit') return { content, status: 'completed' };
  // The engine's own limit takes precedence; without one, the requested number is reported, such
  // as 40.
  return { content, status: 'loop_limit', maxTurns: answer.maxTurns ?? maxTurns };
}

/** Removes the engine's own names from an event. */
function toPublicEvent(event: unknown): Record<string, unknown> {
  // A bare value such as a string becomes a progress event of its own. Objects keep their other
  // fields, and `text` and `message` are replaced only where present, so no undefined keys are
  // added.
  if (!event || typeof event !== 'object') return { stream: 'progress', text: publicText(event) };
  const { text, message } = event as { text?: unknown; message?: unknown };
  return {
    ...event,
    ...(text !== undefined && { text: publicText(text) }),
    ...(message !== undefined && { message: publicText(message) }),
  };
}
