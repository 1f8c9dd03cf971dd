/*
 * Removes sessions and projects from the page, stopping their work first. Deleting a session also
 * deletes it on the server and is undone locally if that fails, whereas removing a project only
 * changes this computer. Both end in forgetSession, which clears what the workspace holds for a
 * session. The marks in deletedSessions and removedProjects are set before the first await, so
 * that code running meanwhile can already see them.
 */
import { statusOf } from '../../../kit';
import { latestUserMessageId } from '../model/messageOrder';
import { staleStopSnapshot } from '../model/progress';
import { draftKeyOf } from './drafts';
import { ignoreRetriedFailure, showFailure } from './failures';
import { finalizeCodeTask } from './finishing';
import { noteSnapshot, readTaskState, showSnapshot } from './liveReply';
import { dismissedProjects, forgetProjectLocalState, knownProjects } from './localState';
import { messagesOf } from './messages';
import { loadCodeProjects } from './projects';
import { followRepairSession } from './repairs';
import { changeSessionList } from './sessionLists';
import { newestFirst, openProject, select } from './sessions';
import { stopLocalRun } from './steering';
import type { SessionRef, Workspace } from './workspace';

/** Stops the session's run and deletes it on the server. When that fails, a stop that did happen is stored as a stopped reply. */
export async function deleteCodeSession(ws: Workspace, session: SessionRef): Promise<void> {
  const { projectId, sessionId } = session;
  ws.set({ error: '' });
  ws.deletedSessions.add(sessionId);
  // Remembered now because the tracker may be gone once the stop has finished. The id is empty
  // while the user message is still being stored.
  let stoppedId = ws.runOf(sessionId).tracker?.executionId;
  try {
    stoppedId = (await stopLocalRun(ws, sessionId)) ?? stoppedId;
    await ws.api.deleteCodeSession(projectId, sessionId).catch(error => {
      // It is gone already: deleted on another computer, or by an attempt whose response was lost.
      if (statusOf(error) !== 404) throw error;
    });
  } catch (error) {
    // The session stays after all, so its mark is taken back before its stopped run is settled.
    ws.deletedSessions.delete(sessionId);
    await finishStoppedRun(ws, session, stoppedId);
    showFailure(ws, error, '会话删除失败，请稍后重试');
    throw error;
  }
  forgetSession(ws, sessionId);
  // Without an id there is no execution to acknowledge. The call is not awaited, so it does not
  // delay the change on screen.
  if (stoppedId) void ws.bridge?.code.acknowledgeTask(sessionId, stoppedId).catch(ignoreRetriedFailure);
  changeSessionList(ws, projectId, ({ items }) => ({ items: items.filter(({ id }) => id !== sessionId) }));
  // If the deleted session was open, the newest remaining one takes its place; with none left, the
  // project is selected without a session.
  if (ws.isOnScreen(sessionId)) select(ws, projectId, newestFirst(ws.get().sessionLists[projectId]?.items)[0]?.id);
}

async function finishStoppedRun(ws: Workspace, session: SessionRef, stoppedId: string | undefined) {
  // Falls back to the latest user message when the run was stopped before its id was known.
  const executionId = stoppedId || latestUserMessageId(messagesOf(ws, session.sessionId));
  // The state kept by the runner is preferred. A stopped reply is made up only if there was a run
  // to stop: with stoppedId undefined and no kept state, the result is false and nothing is
  // stored.
  const end = (await readTaskState(ws, session.sessionId)) ?? (stoppedId !== undefined && staleStopSnapshot({ ...session, executionId }));
  // A run that is still going has no end to store.
  if (!end || end.status === 'running') return;
  noteSnapshot(ws, end);
  showSnapshot(ws, end);
  await finalizeCodeTask(ws, end, session.projectId).catch(ignoreRetriedFailure);
}

function forgetSession(ws: Workspace, sessionId: string) {
  ws.set({ runs: { ...ws.get().runs, [sessionId]: undefined } });
  ws.queues.set(sessionId, []);
  ws.drafts.clear(sessionId);
  ws.messageCache.delete(sessionId);
  // A repair cannot go on without its session, so a release that was being repaired there is
  // marked failed.
  followRepairSession(ws, sessionId, 'failed');
  // Open runs are keyed by idempotency key, not by session, so they have to be searched.
  for (const [key, open] of Object.entries(ws.openRuns.all())) if (open.sessionId === sessionId) ws.openRuns.set(key, undefined);
}

/** Takes a project off this computer's list. Nothing is deleted on the server. */
export async function removeProjectFromList(ws: Workspace, projectId: string): Promise<void> {
  ws.set({ error: '' });
  ws.removedProjects.add(projectId);
  for (const run of Object.values(ws.get().runs)) {
    if (run?.tracker?.projectId !== projectId) continue;
    // Two marks are needed: cancelled stops a run that is still being prepared at its next
    // failIfCancelled check, while the id in stopped lets settleFailure treat the resulting error
    // as a stop.
    run.tracker.cancelled = true;
    ws.stopped.add(run.tracker.executionId);
  }
  // The project leaves the list whether or not there was something to stop.
  await ws.bridge?.code.stopProjectTasks(projectId).catch(() => {});
  for (const { path } of ws.get().workspaces[projectId] ?? []) await ws.bridge?.code.stopPreview(path).catch(() => {});

  // Collected before the project's session list is dropped below.
  const listed = ws.get().sessionLists[projectId]?.items.map(({ id }) => id) ?? [];
  // After a restart, messages also wait in sessions that have not been listed yet.
  const waiting = Object.entries(ws.get().runs).flatMap(([id, run]) => (run?.queue.some(entry => entry.projectId === projectId) ? id : []));
  // A session can be both listed and waiting; the Set makes sure it is cleared once.
  for (const id of new Set([...listed, ...waiting])) forgetSession(ws, id);
  // This draft belongs to the project rather than to one of its sessions, so forgetSession has not
  // cleared it.
  ws.drafts.clear(draftKeyOf({ projectId, sessionId: '' }));
  dismissedProjects.set(projectId, true);
  forgetProjectLocalState(projectId);
  // Read only after the awaits above. Values taken at the start would overwrite changes made in
  // the meantime.
  const { projects, workspaces, sessionLists, expanded, activity } = ws.get();
  const remaining = projects.filter(({ id }) => id !== projectId);
  // Spreading an undefined value keeps the key but makes a lookup behave as if the project had no
  // entry.
  const dropped = { [projectId]: undefined };
  ws.set({
    projects: remaining,
    workspaces: { ...workspaces, ...dropped },
    sessionLists: { ...sessionLists, ...dropped },
    expanded: { ...expanded, ...dropped },
    activity: activity && { ...activity, ...dropped },
  });
  // The view moves only if the removed project was the open one.
  if (ws.get().projectId !== projectId) return;
  if (remaining[0]) void openProject(ws, remaining[0].id);
  else select(ws, '');
}

/** The user has acknowledged that a project was deleted elsewhere. */
export async function forgetDeletedProject(ws: Workspace): Promise<void> {
  const { deletedNotice } = ws.get();
  if (!deletedNotice) return;
  // The removal runs first, and the notice is cleared only after it, so the notice still names the
  // project if the removal throws.
  await removeProjectFromList(ws, deletedNotice.id);
  knownProjects.set(deletedNotice.id, undefined);
  ws.set({ deletedNotice: undefined });
  await loadCodeProjects(ws);
}
