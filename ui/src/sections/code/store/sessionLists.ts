/*
 * Keeps two records of the same sessions in step: each project's session list, and the activity
 * marks that name its replying, failed and unread sessions by id. Local changes are written to
 * both at once, while a periodic refresh replaces the marks with the server's answer and derives
 * the listed statuses from them again. The two paths share the `readMarks` counter, by which a
 * refresh notices that a session was marked read while it waited for its answer.
 */
import type { CodeProjectActivity, CodeSession } from '../../../api';
import { ignoreRetriedFailure } from './failures';
import { loadCodeSessionMessages } from './messages';
import { emptySessionList, findSession, hasLocalRun, runExclusively, type SessionList, type SessionRef, type Workspace } from './workspace';

export function changeSessionList(ws: Workspace, projectId: string, change: (list: SessionList) => Partial<SessionList>) {
  const { sessionLists } = ws.get();
  // A project without a list starts from an empty one with `loaded: false`, so a session put in
  // early doesn't pass for the whole list.
  const list = sessionLists[projectId] ?? { ...emptySessionList, loaded: false };
  ws.set({ sessionLists: { ...sessionLists, [projectId]: { ...list, ...change(list) } } });
}

export const setExpanded = (ws: Workspace, projectId: string, open: boolean) =>
  ws.set({ expanded: { ...ws.get().expanded, [projectId]: open } });

export function putSessionFirst(ws: Workspace, projectId: string, session: CodeSession) {
  // Filtering out the same id first means that a session already listed moves to the front instead
  // of appearing twice.
  changeSessionList(ws, projectId, ({ items }) => ({ items: [session, ...items.filter(({ id }) => id !== session.id)] }));
  setExpanded(ws, projectId, true);
}

/** Updates a session in its list, and its status marks in the project's activity. */
export function changeSession(ws: Workspace, { projectId, sessionId }: SessionRef, change: Partial<CodeSession>) {
  const { activity, sessionLists } = ws.get();
  // Without this check, `changeSessionList` would create an empty list for a project that has
  // none.
  if (sessionLists[projectId])
    changeSessionList(ws, projectId, ({ items }) => ({
      items: items.map(item => (item.id === sessionId ? { ...item, ...change } : item)),
    }));
  const marks = activity?.[projectId];
  if (!marks) return;
  // Removes the id before adding it again, so repeating a change leaves no duplicate. A change to
  // 'failed' takes the id out of the replying marks and puts it into the failed ones; a change of
  // title alone touches neither.
  const marked = (ids: string[], on: boolean) => [...ids.filter(id => id !== sessionId), ...(on ? [sessionId] : [])];
  const changed: CodeProjectActivity = {
    ...marks,
    ...(change.replyStatus && {
      replyingSessionIds: marked(marks.replyingSessionIds, change.replyStatus === 'replying'),
      failedSessionIds: marked(marks.failedSessionIds, change.replyStatus === 'failed'),
    }),
    ...(change.hasUnread !== undefined && { unreadSessionIds: marked(marks.unreadSessionIds, change.hasUnread) }),
  };
  ws.set({ activity: { ...activity, [projectId]: changed } });
}

/** The session is shown as read immediately, whatever the server responds. */
export async function markSessionRead(ws: Workspace, session: SessionRef): Promise<void> {
  changeSession(ws, session, { hasUnread: false });
  // Counted before the request, so that a refresh already under way drops its answer: it began at
  // 3, say, now finds 4, and would otherwise bring the unread mark back.
  ws.counts.readMarks++;
  await ws.api.markCodeSessionRead(session.projectId, session.sessionId).catch(ignoreRetriedFailure);
  await refreshCodeActivity(ws);
}

/** Reads which sessions are replying, unread or failed. */
export async function refreshCodeActivity(ws: Workspace): Promise<void> {
  if (ws.access().effectiveMode === 'disabled') return;
  await runExclusively(ws, 'activity', async () => {
    const { readMarks } = ws.counts;
    const answer = await ws.api.listCodeProjectActivity().catch(ignoreRetriedFailure);
    if (!answer || readMarks !== ws.counts.readMarks) return;
    // Taken before the new marks are stored, for the comparison below.
    const before = findSession(ws.get(), ws.get());
    const activity = Object.fromEntries(answer.projects.map(marks => [marks.projectId, marks]));
    const lists = Object.entries(ws.get().sessionLists).map(([id, list]) => [id, list && withActivity(ws, list, activity[id])]);
    ws.set({ activity, sessionLists: Object.fromEntries(lists) });

    // The shown session was continued on another of the user's computers.
    const shown = findSession(ws.get(), ws.get());
    // A changed status, or a mark that turned unread, hints at messages not loaded here. A session
    // with a local run is left out of the reload.
    const hasUnlistedVersion = shown && (shown.replyStatus !== before?.replyStatus || (shown.hasUnread && !before?.hasUnread));
    if (hasUnlistedVersion && !hasLocalRun(ws.runOf(shown.id))) void loadCodeSessionMessages(ws);
  });
}

function withActivity(ws: Workspace, list: SessionList, marks?: CodeProjectActivity): SessionList {
  function statusOf({ id, replyStatus }: CodeSession) {
    // A local run counts as replying even if the server doesn't list it, and replying takes
    // precedence over failed.
    if (marks?.replyingSessionIds.includes(id) || hasLocalRun(ws.runOf(id))) return 'replying';
    if (marks?.failedSessionIds.includes(id)) return 'failed';
    // A listed 'replying' that neither the marks nor a local run confirms has ended, so it becomes
    // 'completed'. Other statuses stay as they were.
    return replyStatus === 'replying' ? 'completed' : replyStatus;
  }
  const items = list.items.map(session => {
    const [replyStatus, hasUnread] = [statusOf(session), marks?.unreadSessionIds.includes(session.id) ?? false] as const;
    // Unchanged sessions keep their object, which lets the check below return the same list when
    // nothing in it changed.
    return replyStatus === session.replyStatus && hasUnread === session.hasUnread ? session : { ...session, replyStatus, hasUnread };
  });
  return items.every((session, at) => session === list.items[at]) ? list : { ...list, items };
}
