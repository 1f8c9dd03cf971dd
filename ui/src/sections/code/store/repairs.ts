/*
 * Keeps the repair state of releases in releaseRepairs and copies it to the workspace's repairs
 * after each change made through setRepair, so the stored record and the screen agree.
 */
import { type ReleaseRepairState, releaseRepairs } from './localState';
import type { Workspace } from './workspace';

/**
 * Passing undefined ends the repair of that release.
 */
export function setRepair(ws: Workspace, releaseId: string, repair: ReleaseRepairState | undefined) {
  releaseRepairs.set(releaseId, repair);
  ws.set({ repairs: releaseRepairs.all() });
}

/** A release's repair status follows the latest reply of its session. */
export function followRepairSession(ws: Workspace, sessionId: string, status: ReleaseRepairState['status']) {
  // Entries are keyed by release, so the session has to be searched for; sessions that repair
  // nothing match no entry.
  for (const [releaseId, repair] of Object.entries(ws.get().repairs))
    if (repair?.sessionId === sessionId) setRepair(ws, releaseId, { sessionId, status });
}
