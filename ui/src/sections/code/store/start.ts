import { codeProjectDeletedEvent } from '../../../api';
import { repeat } from '../../../host/repeat';
import { publishesApplication } from '../model/assistantTasks';
import { isLocal, orderCodeMessages } from '../model/messageOrder';
import { parseCodeReply } from '../model/storedReplies';
import { isFinishing } from './finishing';
import { subscribeCodeTaskEvents } from './liveReply';
import { settleOpenRuns } from './openRuns';
import { loadCodeProjects, noticeDeletedProject } from './projects';
import { reportReleaseOutcomes } from './releaseOutcomes';
import { continueCodeReply, sendQueuedMessage } from './sending';
import { refreshCodeActivity } from './sessionLists';
import { isGone, isReplying, isWorkingOn, type Workspace } from './workspace';

const activityEveryMs = 10_000;

/** Loads the workspace and keeps it up to date until the returned function is called. */
export function startWorkspace(ws: Workspace): () => void {
  const onDeleted = (event: Event) => noticeDeletedProject(ws, { id: (event as CustomEvent<{ projectId: string }>).detail.projectId });
  window.addEventListener(codeProjectDeletedEvent, onDeleted);
  const endings = [
    () => window.removeEventListener(codeProjectDeletedEvent, onDeleted),
    subscribeCodeTaskEvents(ws),
    sendWhenIdle(ws),
    ws.bridge?.onCodeProjectEvent(event => {
      if (event.type === 'deleted') noticeDeletedProject(ws, { id: event.projectId, name: event.projectName, deletedAt: event.deletedAt });
      else void loadCodeProjects(ws);
    }),
    repeat(activityEveryMs, async () => {
      await settleOpenRuns(ws);
      await refreshCodeActivity(ws);
    }),
    repeat(activityEveryMs, () => reportReleaseOutcomes(ws)),
  ];
  void loadCodeProjects(ws, { showLoading: true });
  return () => {
    for (const end of endings) end?.();
  };
}

/** Whenever a session has nothing to do: sends its next queued message, or continues a reply that reached the turn limit. */
function sendWhenIdle(ws: Workspace): () => void {
  const autoContinued = new Set<string>();
  let scheduled = false;
  // The check is deferred until the triggering step has made all its changes.
  function schedule() {
    if (scheduled) return;
    scheduled = true;
    queueMicrotask(() => {
      scheduled = false;
      deliverQueues(ws);
      const replyId = replyToContinue(ws);
      if (!replyId || autoContinued.has(replyId)) return;
      autoContinued.add(replyId);
      void continueCodeReply(ws, replyId);
    });
  }
  const removers = [ws.subscribe(schedule), ws.live.subscribe(schedule)];
  return () => {
    for (const remove of removers) remove();
  };
}

function deliverQueues(ws: Workspace) {
  for (const [sessionId, run] of Object.entries(ws.get().runs)) {
    const entry = run?.queue.find(({ held }) => !held);
    if (!run || !entry) continue;
    const session = { projectId: entry.projectId, sessionId };
    // On screen, a queued message waits for the history that it follows.
    const isKnown = run.restored && (!ws.isOnScreen(sessionId) || ws.get().history.loaded);
    const isBusy =
      ws.get().downloading[entry.projectId] || run.guiding || run.stopping || isReplying(ws, sessionId) || isFinishing(ws, session);
    // A publication would contain half of what another session of the application is changing.
    const isEarly = publishesApplication(entry) && isWorkingOn(ws, entry.projectId, sessionId);
    if (isKnown && !isBusy && !isEarly && !isGone(ws, session)) void sendQueuedMessage(ws, sessionId, entry);
  }
}

function replyToContinue(ws: Workspace): string | undefined {
  const { projectId, sessionId, autoContinue, messages, downloading } = ws.get();
  const { justFinished, restored } = ws.runOf(sessionId);
  if (!ws.bridge || downloading[projectId] || !autoContinue.includes(projectId) || justFinished || !restored || isReplying(ws, sessionId))
    return undefined;
  // A cached copy of the session may lack the message that has already continued it.
  if (!ws.get().history.current) return undefined;
  const last = orderCodeMessages(messages).at(-1);
  return last?.role === 'assistant' && !isLocal(last) && parseCodeReply(last).executionStatus === 'loop_limit' ? last.id : undefined;
}
