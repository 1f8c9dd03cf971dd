/*
 * Turns the progress events and snapshots of running tasks into per-session run state and into the
 * one live reply on screen. Accepted events are buffered by execution, and those for the session
 * on screen are also batched briefly before they are folded into the reply. A snapshot replaces
 * the reply after being merged with the buffer, so events that came before it aren't lost. The
 * highest revision applied to each execution decides whether a later event still has to be folded.
 * Selecting a session repeats the snapshot path with a state read from the bridge.
 */
import { type CodeTaskProgressEvent, type CodeTaskSnapshot, unconfirmedStops } from '../../../../../common/codeTask';
import { toast } from '../../../kit';
import { freshReply } from '../../../shared/thread';
import {
  collectSubagents,
  currentInteraction,
  eventsAfter,
  foldEvents,
  foldInteraction,
  foldSubagent,
  mergeCodeTaskSnapshot,
  newerHeader,
} from '../model/progress';
import { ignoreRetriedFailure } from './failures';
import { finalizeCodeTask } from './finishing';
import { noteEnd } from './heldMessages';
import { lastPublishedPaths, submittedReleases } from './localState';
import { findSession, isGone, noLiveReply, type Workspace } from './workspace';

// Pushed events, pushed snapshots and the snapshot read on selection all update one live reply, ordered by revision.

const bufferedEvents = 2000;
const batchMs = 60;

/**
 * A stopped or finished run stays inactive, so late events and running snapshots can't bring it
 * back.
 */
const isActive = (ws: Workspace, executionId: string) =>
  executionId !== '' && !ws.stopped.has(executionId) && !ws.finished.has(executionId);

export const readTaskState = async (ws: Workspace, sessionId: string) =>
  (await ws.bridge?.code.getTaskState(sessionId).catch(ignoreRetriedFailure)) ?? undefined;

export function subscribeCodeTaskEvents(ws: Workspace): () => void {
  const removers = [
    ws.bridge?.code.onProgress(event => receiveProgress(ws, event)),
    ws.bridge?.code.onTaskState(state => receiveState(ws, state)),
  ];
  return () => {
    for (const remove of removers) remove?.();
    dropBatch(ws);
  };
}

function receiveProgress(ws: Workspace, event: CodeTaskProgressEvent) {
  const { executionId, sessionId, revision } = event;
  // Comes before the filter, because a release submitted by a run that was already stopped must
  // still be recorded.
  if (event.stream === 'release_submitted') noteSubmittedRelease(ws, event);
  // The form `!(revision > 0)` also rejects a missing or NaN revision, which `revision <= 0` would
  // let through.
  if (!executionId || !sessionId || !(revision > 0) || !isActive(ws, executionId) || ws.deletedSessions.has(sessionId)) return;
  const buffer = ws.buffers.get(executionId) ?? [];
  const isRepeated = revision <= (buffer.at(-1)?.revision ?? 0) && buffer.some(known => known.revision === revision);
  if (isRepeated) return;
  buffer.push(event);
  if (buffer.length > bufferedEvents) buffer.shift();
  ws.buffers.set(executionId, buffer);

  // With revision 12 applied, an event with revision 11 stays in the buffer for the next snapshot
  // merge but isn't folded here.
  if (revision <= (ws.appliedRevisions.get(executionId) ?? 0)) return;
  const { subagents, interaction } = ws.runOf(sessionId);
  const next = { subagents: foldSubagent(subagents, event), interaction: foldInteraction(interaction, event) };
  // The folds are compared by identity, so a run changes only when one of them returned a new
  // value.
  if (next.subagents !== subagents || next.interaction !== interaction) ws.changeRun(sessionId, next);

  if (!ws.isOnScreen(sessionId)) return;
  ws.appliedRevisions.set(executionId, revision);
  // A batch holds events of one execution only, since `foldBatch` takes the ids for all of them
  // from the first.
  if (ws.batch.events[0]?.executionId !== executionId) ws.batch.events = [];
  ws.batch.events.push(event);
  // A waiting timer isn't restarted, so a steady stream still reaches the screen about every 60
  // ms.
  ws.batch.timer ??= setTimeout(() => foldBatch(ws), batchMs);
}

function noteSubmittedRelease(ws: Workspace, event: CodeTaskProgressEvent) {
  if (!ws.access().publishingEnabled) return;
  // A missing version becomes NaN, which is falsy like 0: the general warning is used and no
  // version is stored.
  const [projectId, version] = [String(event.projectId), Number(event.version)];
  if (!isActive(ws, event.executionId))
    toast.warning(version ? `停止之前，版本 v${version} 已经提交发布，平台会继续完成上线` : unconfirmedStops.release);
  if (version) submittedReleases.set(projectId, version);
  const path = ws.runPaths.get(projectId);
  if (path) lastPublishedPaths.set(projectId, path);
  ws.set({ releasesRevision: ws.get().releasesRevision + 1 });
}

function dropBatch({ batch }: Workspace) {
  clearTimeout(batch.timer);
  // The array is replaced, not emptied, so `foldBatch` can still read the events it took. Clearing
  // `timer` lets the next event start a new one.
  Object.assign(batch, { events: [], timer: undefined });
}

function foldBatch(ws: Workspace) {
  const { events } = ws.batch;
  dropBatch(ws);
  const { sessionId, executionId } = events[0];
  // Checked again because the selection may have changed, or the run ended, while the batch
  // waited.
  if (!ws.isOnScreen(sessionId) || !isActive(ws, executionId)) return;
  const live = ws.live.get();
  // Events extend the reply only if it belongs to the same execution and is still running;
  // otherwise they start a fresh one.
  const goesOn = live.executionId === executionId && live.reply.status === 'running';
  ws.live.set({ sessionId, executionId, reply: foldEvents(events, goesOn ? live.reply : freshReply()) });
}

/** Applies a snapshot's header, question and sub-agents. A finished run has no question or sub-agents. */
export function noteSnapshot(ws: Workspace, snapshot: CodeTaskSnapshot) {
  const newer = eventsAfter(snapshot, ws.buffers.get(snapshot.executionId) ?? []);
  const events = snapshot.status === 'running' ? [...snapshot.events, ...newer] : [];
  ws.changeRun(snapshot.sessionId, {
    header: newerHeader(ws.runOf(snapshot.sessionId).header, snapshot),
    interaction: currentInteraction(events),
    subagents: collectSubagents(events),
  });
}

/** Makes a snapshot the live reply, if its session is on screen. */
export function showSnapshot(ws: Workspace, snapshot: CodeTaskSnapshot) {
  const { sessionId, executionId } = snapshot;
  if (!ws.isOnScreen(sessionId)) return;
  // Waiting events are in the buffer too, so folding them after the merge below would apply them
  // twice.
  dropBatch(ws);
  const { state, revision } = mergeCodeTaskSnapshot(snapshot, ws.buffers.get(executionId));
  ws.appliedRevisions.set(executionId, revision);
  ws.live.set({ sessionId, executionId, reply: state });
}

/**
 * True when the session is tracking a different execution. Without a tracker, no snapshot counts
 * as overtaken.
 */
const isOvertaken = (ws: Workspace, { sessionId, executionId }: CodeTaskSnapshot) => {
  const { tracker } = ws.runOf(sessionId);
  return tracker !== undefined && tracker.executionId !== executionId;
};

function receiveState(ws: Workspace, snapshot: CodeTaskSnapshot | null) {
  if (!snapshot || ws.deletedSessions.has(snapshot.sessionId)) return;
  const { sessionId, executionId } = snapshot;
  const hasEnded = snapshot.status !== 'running';
  // An overtaken run may still update the header and have its end stored, but it must not touch
  // the newer run's question, sub-agents or live reply.
  if (isOvertaken(ws, snapshot)) {
    ws.changeRun(sessionId, { header: newerHeader(ws.runOf(sessionId).header, snapshot) });
    return void finalizeCodeTask(ws, snapshot).catch(ignoreRetriedFailure);
  }
  // Only running snapshots are dropped here; the final one of a stopped run still has to pass.
  if (!hasEnded && !isActive(ws, executionId)) return;
  if (hasEnded) {
    noteEnd(ws, snapshot);
    ws.changeRun(sessionId, { stopping: false });
  }
  noteSnapshot(ws, snapshot);
  showSnapshot(ws, snapshot);
  // For a session that is not on screen, the send that started the run finishes it, unless the page was reloaded since.
  const hasNoOwner = !ws.runOf(sessionId).tracker && snapshot.projectId && ws.projectOf(snapshot.projectId);
  if (ws.isOnScreen(sessionId) || hasNoOwner) void finalizeCodeTask(ws, snapshot).catch(ignoreRetriedFailure);
}

/** Rebuilds the live reply of the session that was just selected, and stores an end that could not be stored before. */
export async function restoreSessionRunState(ws: Workspace): Promise<void> {
  const { projectId, sessionId } = ws.get();
  // Comparing this counter after the read also catches leaving the session and coming back, which
  // comparing ids would miss.
  const selection = ws.counts.selections;
  const { tracker } = ws.runOf(sessionId);
  const seemsReplying = tracker !== undefined || findSession(ws.get(), ws.get())?.replyStatus === 'replying';
  dropBatch(ws);
  // Set before the read, so that the previous session's reply doesn't stay on screen during the
  // wait.
  ws.live.set(seemsReplying ? { sessionId, executionId: tracker?.executionId ?? '', reply: freshReply() } : noLiveReply);
  if (!sessionId) return;

  const snapshot = await readTaskState(ws, sessionId);
  if (ws.counts.selections !== selection || isGone(ws, { projectId, sessionId })) return;
  // A send that has started or ended meanwhile has shown its own state.
  if (ws.runOf(sessionId).tracker === tracker) {
    // The runner may still report a run as running after it was stopped or finished here.
    const isOver = snapshot?.status === 'running' && !isActive(ws, snapshot.executionId);
    if (snapshot && !isOver && !isOvertaken(ws, snapshot)) {
      noteSnapshot(ws, snapshot);
      showSnapshot(ws, snapshot);
      void finalizeCodeTask(ws, snapshot, snapshot.projectId || projectId).catch(ignoreRetriedFailure);
    } else if (!tracker) {
      // No usable snapshot and no tracker means nothing is running, so the placeholder and
      // leftover run state are cleared. With a tracker, they stay for its send to update.
      ws.changeRun(sessionId, { interaction: undefined, subagents: [], header: undefined });
      ws.live.set(noLiveReply);
    }
  }
  ws.changeRun(sessionId, { restored: true });
}
