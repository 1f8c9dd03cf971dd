/*
 * Carries one message from storing to its final reply. The run claims its session with a tracker,
 * stores the user message, builds the request, lets the desktop bridge execute it and finalizes
 * the end. The stored message's id becomes the execution id that ties together the tracker, the
 * open run and the runner's snapshots. Because a newer run can take over the session, screen
 * updates are guarded by a check that the tracker is still the current one. Errors go to
 * settleFailure, which first asks what the runner kept.
 */
import type { Qiwu } from '../../../../../common/bridge';
import type { CodeTaskRequest, CodeTaskSnapshot } from '../../../../../common/codeTask';
import { isRefusal } from '../../../kit';
import { freshReply } from '../../../shared/thread';
import { withMessage } from '../model/messageOrder';
import { failedText, notSentText, notStartedText, ownSnapshot, staleStopSnapshot, stoppedText } from '../model/progress';
import { mergeProfile, profileSettings, toAllowedDomains, toApiManifest, toExternalApiApplication } from '../model/runContext';
import { parseCodeRunResult } from '../model/storedReplies';
import { enabledPaths } from '../model/workspaces';
import { toTaskAttachment } from './attachments';
import type { ComposerAttachment } from './drafts';
import { codeErrorText, ignoreRetriedFailure } from './failures';
import { closeOpenRun, finalizeCodeTask } from './finishing';
import { holdQueue } from './heldMessages';
import { noteSnapshot, readTaskState, showSnapshot } from './liveReply';
import { changeMessages } from './messages';
import { findApiApplication } from './projects';
import { followRepairSession } from './repairs';
import type { RunPlace } from './runPlace';
import { changeSession } from './sessionLists';
import { type CodeQueuedMessage, type CodeRunTracker, isGone, noLiveReply, type SessionRef, type Workspace } from './workspace';

/** A message that is ready to run. */
interface CodeRun extends SessionRef, RunPlace {
  /**
   * What the assistant receives; shownText is what is stored and displayed as the user's message.
   */
  task: string;
  shownText: string;
  attachments: ComposerAttachment[];
  unstored?: CodeQueuedMessage;
  /** Called when the message could not be stored. */
  giveBack(): void;
}

/** Stores the user message, runs it on this computer and stores its end. Every failure is shown here. */
export async function runCodeMessage(ws: Workspace, bridge: Qiwu, run: CodeRun): Promise<void> {
  const { projectId, sessionId } = run;
  // This object's identity marks ownership of the session, so it is changed in place and never
  // copied. The empty executionId means that the message is not stored yet.
  const tracker: CodeRunTracker = { projectId, sessionId, executionId: '', cancelled: false };
  let end: CodeTaskSnapshot | undefined;
  let hasStarted = false;
  // Claims the session before the first await and clears what the previous run left on screen.
  ws.changeRun(sessionId, { tracker, preparing: false, unstored: run.unstored, stopping: false, interaction: undefined, subagents: [] });
  followRepairSession(ws, sessionId, 'running');
  try {
    await storeUserMessage(ws, tracker, run);
    const request = await buildRequest(ws, tracker, run);
    // Set just before the bridge call, so an error while preparing is not described as a failure
    // of the run itself.
    hasStarted = true;
    const { content, executionStatus, maxTurns } = parseCodeRunResult(await bridge.code.runTask(request));
    // The runner's own snapshot is preferred to the returned text, but only if it belongs to this
    // execution; otherwise the end is built from the parsed result.
    const kept = await readTaskState(ws, sessionId);
    const result = { content, status: executionStatus === 'loop_limit' ? ('loop_limit' as const) : ('completed' as const), maxTurns };
    end = kept?.executionId === tracker.executionId ? kept : ownSnapshot(tracker, { status: 'completed', result });
    await finish(ws, tracker, end);
  } catch (error) {
    // An error after a completed end can only come from storing or showing it. The work is done,
    // so it must not be settled as a failure.
    if (end?.status !== 'completed') await settleFailure(ws, tracker, error, hasStarted);
    else if (ws.isOnScreen(sessionId)) ws.set({ error: '任务已完成，但最终结果同步失败；本地结果已保留，返回本会话后会自动重试。' });
  } finally {
    ws.stopped.delete(tracker.executionId);
    // Selecting the session while its end was being stored has shown the run as running again.
    const { executionId, reply } = ws.live.get();
    if (ownsScreen(ws, tracker) && executionId === tracker.executionId && reply.status === 'running') ws.live.set(noLiveReply);
    // Skipped when a newer run has taken over, because clearing the tracker would then detach that
    // run.
    if (ownsSession(ws, tracker)) ws.changeRun(sessionId, { tracker: undefined, stopping: false });
  }
}

/** Guidance starts the next run before this one has ended; from then on this run must not update the screen. */
const ownsSession = (ws: Workspace, tracker: CodeRunTracker) => ws.runOf(tracker.sessionId).tracker === tracker;
const ownsScreen = (ws: Workspace, tracker: CodeRunTracker) => ownsSession(ws, tracker) && ws.isOnScreen(tracker.sessionId);

/**
 * Called after the slow steps, so that a stop made while waiting takes effect before the runner is
 * started. Adding the id to stopped lets settleFailure store a stopped reply instead of a failed
 * one.
 */
function failIfCancelled(ws: Workspace, { cancelled, executionId }: CodeRunTracker) {
  if (!cancelled) return;
  ws.stopped.add(executionId);
  throw new Error(stoppedText);
}

async function storeUserMessage(ws: Workspace, tracker: CodeRunTracker, { shownText: content, metadata, giveBack }: CodeRun) {
  const { projectId, sessionId } = tracker;
  // A message that is sent again after a lost response keeps its key, so the server stores it once.
  const unsure = Object.entries(ws.openRuns.all()).find(
    ([, open]) => !open.executionId && open.sessionId === sessionId && open.content === content,
  );
  // An entry without an execution id is a send whose answer never arrived. Sending the same text
  // in the same session again finds that entry and reuses its key; any other text gets a new one.
  const idempotencyKey = unsure?.[0] ?? crypto.randomUUID();
  const open = { projectId, sessionId, content, executionId: '' };
  // Recorded before the request, so that the key survives a lost response.
  ws.openRuns.set(idempotencyKey, open);

  // The message appears at once under a temporary id, which the stored message replaces below.
  const localId = `local-user-${idempotencyKey}`;
  const createdAt = new Date().toISOString();
  changeMessages(ws, sessionId, withMessage({ id: localId, sessionId, role: 'user', content, status: 'completed', metadata, createdAt }));
  if (ws.isOnScreen(sessionId)) {
    ws.set({ error: '', pinToken: ws.get().pinToken + 1 });
    ws.live.set({ sessionId, executionId: '', reply: freshReply() });
  }
  try {
    const fields = { role: 'user' as const, content, idempotencyKey, ...(Object.keys(metadata).length > 0 && { metadata }) };
    const { message, sessionTitle } = await ws.api.appendCodeSessionMessage(projectId, sessionId, fields);
    // From here on the run has an identity, and failures are stored against it rather than given
    // back to the user.
    tracker.executionId = message.id;
    ws.openRuns.set(idempotencyKey, { ...open, executionId: message.id });
    ws.changeRun(sessionId, { unstored: undefined });
    // The user may have switched sessions during the request, so the screen is checked again.
    if (ownsScreen(ws, tracker)) ws.live.set({ executionId: message.id });
    changeMessages(
      ws,
      sessionId,
      withMessage(message, ({ id }) => id === localId),
    );
    changeSession(ws, tracker, { replyStatus: 'replying', updatedAt: message.createdAt, ...(sessionTitle && { title: sessionTitle }) });
  } catch (error) {
    // A refusal settles that the message was not stored, so its key is dropped. After other errors
    // that is uncertain, and the key stays for the next attempt.
    if (isRefusal(error)) ws.openRuns.set(idempotencyKey, undefined);
    changeMessages(ws, sessionId, messages => messages.filter(({ id }) => id !== localId));
    giveBack();
    ws.changeRun(sessionId, { unstored: undefined });
    throw error;
  }
  // The message is on the server by now, so a stop made during the request ends the run with a
  // stored reply rather than taking the message back.
  failIfCancelled(ws, tracker);
}

async function buildRequest(
  ws: Workspace,
  tracker: CodeRunTracker,
  { cwd, isTemplate, task, attachments }: CodeRun,
): Promise<CodeTaskRequest> {
  const { projectId, sessionId, executionId } = tracker;
  // One failed request fails the whole preparation, and the runner is not started.
  const [{ groups }, { domains }, { assistant }, application] = await Promise.all([
    ws.api.listCodeApiGroups(),
    ws.api.listCodeAllowedDomains(),
    ws.api.getCodeAssistantConfig(),
    findApiApplication(ws, projectId),
  ]);
  // Checked both before and after the attachments are converted, since either wait may be long
  // enough for a stop.
  failIfCancelled(ws, tracker);
  ws.profile = mergeProfile(ws.profile, assistant);
  const files = await Promise.all(attachments.map(toTaskAttachment));
  failIfCancelled(ws, tracker);

  const { effectiveMode, templatePublishingEnabled } = ws.access();
  const workspaces = ws.get().workspaces[projectId] ?? [];
  // A template run sees only its copy, and that copy is writable. A normal run gets all enabled
  // workspaces, with the non-writable ones listed a second time as read-only: with /a writable and
  // /b not, the lists are [/a, /b] and [/b].
  return {
    cwd,
    workspacePaths: isTemplate ? [cwd] : enabledPaths(workspaces),
    readOnlyWorkspacePaths: isTemplate ? [] : enabledPaths(workspaces.filter(({ writable }) => !writable)),
    projectId,
    task,
    executionId,
    sessionId,
    mode: effectiveMode === 'full' ? 'full' : 'standard',
    apiManifest: toApiManifest(groups, application),
    ...(application && { externalApiApplication: toExternalApiApplication(application) }),
    allowedDomains: toAllowedDomains(domains),
    ...profileSettings(ws.profile),
    templateSubmissionToolEnabled: isTemplate && templatePublishingEnabled,
    templateHistoryToolEnabled: templatePublishingEnabled,
    templateWorkspace: isTemplate,
    attachments: files,
  };
}

function finish(ws: Workspace, tracker: CodeRunTracker, end: CodeTaskSnapshot) {
  // A run that was replaced still stores its end but leaves the screen to its successor.
  if (ownsSession(ws, tracker)) {
    ws.changeRun(tracker.sessionId, { interaction: undefined, subagents: [] });
    showSnapshot(ws, end);
  }
  return finalizeCodeTask(ws, end, tracker.projectId);
}

/** Finds out how a run really ended after its send failed, and stores that. */
async function settleFailure(ws: Workspace, tracker: CodeRunTracker, error: unknown, hasStarted: boolean): Promise<void> {
  const { sessionId, executionId } = tracker;
  // An error while storing has no execution id and reads as not sent; one while building the
  // request has an id and reads as not started; one from the runner reads as failed.
  const text = codeErrorText(error, hasStarted ? failedText : executionId ? notStartedText : notSentText);
  // There is nowhere left to show or store an end. If the message was stored, its open run is
  // closed and the runner's result acknowledged.
  if (isGone(ws, tracker)) {
    if (!executionId) return;
    closeOpenRun(ws, executionId);
    return void (await ws.bridge?.code.acknowledgeTask(sessionId, executionId).catch(ignoreRetriedFailure));
  }
  // A cancelled run counts as stopped only once its message has an id; before that there is no
  // message a stopped reply could belong to.
  const wasStopped = ws.stopped.has(executionId) || (tracker.cancelled && executionId !== '');
  const kept = await readTaskState(ws, sessionId);
  // These checks go from the surest knowledge to the weakest: another run that is still active,
  // then the runner's own end for this run, then a known stop. Only after them is a failure
  // recorded.
  if (kept?.status === 'running' && kept.executionId !== executionId && !wasStopped) return showEarlierRun(ws, tracker, kept);
  if (kept?.executionId === executionId && kept.status !== 'running') return finish(ws, tracker, kept).catch(ignoreRetriedFailure);
  if (wasStopped) return finish(ws, tracker, staleStopSnapshot(tracker)).catch(ignoreRetriedFailure);

  if (executionId) {
    // The text is saved with the open run before finish is called, so the reason is kept even if
    // storing the reply fails.
    for (const [key, open] of Object.entries(ws.openRuns.all()))
      if (open.executionId === executionId) ws.openRuns.set(key, { ...open, failure: text });
    await finish(ws, tracker, ownSnapshot(tracker, { status: 'failed', error: text })).catch(ignoreRetriedFailure);
  } else await failBeforeStoring(ws, tracker, text, isRefusal(error));
  if (ws.isOnScreen(sessionId)) ws.set({ error: text });
}

/** The runner refused a second run of the session, because of a first run that this page didn't know about. */
function showEarlierRun(ws: Workspace, tracker: CodeRunTracker, running: CodeTaskSnapshot) {
  // This execution will not run, so its open run is closed even when the session already belongs
  // to another run.
  if (tracker.executionId) closeOpenRun(ws, tracker.executionId);
  if (!ownsSession(ws, tracker)) return;
  // Waiting messages are held back, since sending them now would meet the same refusal.
  holdQueue(ws, tracker.sessionId, 'failed');
  noteSnapshot(ws, running);
  showSnapshot(ws, running);
  changeSession(ws, tracker, { replyStatus: 'replying' });
  if (ws.isOnScreen(tracker.sessionId)) ws.set({ error: '' });
}

async function failBeforeStoring(ws: Workspace, tracker: CodeRunTracker, text: string, wasRefused: boolean) {
  const { projectId, sessionId } = tracker;
  if (ownsScreen(ws, tracker)) ws.live.set({ reply: { ...freshReply(), status: 'error', errorMessage: text } });
  if (ownsSession(ws, tracker)) holdQueue(ws, sessionId, 'failed');
  // The repair that this message was meant to advance did not start, so the release must not go on
  // showing it as running.
  followRepairSession(ws, sessionId, 'failed');
  // After a lost response the message may have been stored anyway; the check of open runs settles that.
  if (!wasRefused) return;
  // The refused message has no id to attach a reply to, so the failure is added to the
  // conversation as a system message.
  const failure = { role: 'system', content: text, status: 'failed', metadata: { executionStatus: 'failed' } } as const;
  const answer = await ws.api.appendCodeSessionMessage(projectId, sessionId, failure).catch(() => undefined); // shown as the page error
  // If this cannot be stored either, the list stays as it is; settleFailure still sets the page
  // error.
  if (!answer) return;
  changeMessages(ws, sessionId, withMessage(answer.message));
  changeSession(ws, tracker, { replyStatus: 'failed' });
}
