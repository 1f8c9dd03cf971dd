import { statusOf } from '../../../kit';
import { notStartedText, ownSnapshot } from '../model/progress';
import { ignoreRetriedFailure } from './failures';
import { finalizeCodeTask } from './finishing';
import { noteSnapshot } from './liveReply';
import type { OpenRun } from './localState';
import { loadCodeSessionMessages } from './messages';
import { followRepairSession } from './repairs';
import { isReplying, runExclusively, type Workspace } from './workspace';

/**
 * Ends the runs that a reload, a killed application or an unreachable server left open, so that no session stays replying:
 * a result that the runner holds is stored, and a message that never reached the runner is marked as failed.
 */
export const settleOpenRuns = (ws: Workspace) =>
  runExclusively(ws, 'open-runs', async () => {
    for (const key of Object.keys(ws.openRuns.all())) {
      await settle(ws, key).catch(error => {
        // The session was deleted, or the user lost access to the project. Other failures are retried.
        if ([403, 404].includes(statusOf(error) ?? 0)) ws.openRuns.set(key, undefined);
      });
    }
    // Queued messages are held after a reload, and so is a repair that had not started.
    const open = Object.values(ws.openRuns.all());
    for (const repair of Object.values(ws.get().repairs)) {
      if (repair?.status !== 'running' || open.some(({ sessionId }) => sessionId === repair.sessionId)) continue;
      if (!isReplying(ws, repair.sessionId) && ws.runOf(repair.sessionId).queue.every(({ held }) => held))
        followRepairSession(ws, repair.sessionId, 'failed');
    }
  });

async function settle(ws: Workspace, key: string): Promise<void> {
  const open = ws.openRuns.get(key);
  if (!open || !ws.bridge) return;
  const { projectId, sessionId } = open;
  const isSettledBySend = () => ws.runOf(sessionId).preparing || ws.runOf(sessionId).tracker || !ws.openRuns.get(key);
  if (isSettledBySend()) return;
  const kept = await ws.bridge.code.getTaskState(sessionId);
  const executionId = open.executionId || (await findStoredMessage(ws, open));
  if (isSettledBySend()) return;

  if (!executionId) return void ws.openRuns.set(key, undefined);
  ws.openRuns.set(key, { ...open, executionId });
  // The runner reports only a session's latest run. This run's result may be hidden behind it, and appears once that one is acknowledged.
  if (kept) {
    noteSnapshot(ws, kept);
    return finalizeCodeTask(ws, kept, projectId);
  }
  const error = open.failure ?? notStartedText;
  await finalizeCodeTask(ws, ownSnapshot({ projectId, sessionId, executionId }, { status: 'failed', error }), projectId);
  if (ws.isOnScreen(sessionId)) await loadCodeSessionMessages(ws).catch(ignoreRetriedFailure);
}

/** The id of a message whose response was lost, if the server has stored it. */
async function findStoredMessage(ws: Workspace, { projectId, sessionId, content }: OpenRun): Promise<string> {
  const [last] = (await ws.api.listCodeSessionMessages(projectId, sessionId, { limit: 1 })).messages;
  return last?.role === 'user' && last.content === content ? last.id : '';
}
