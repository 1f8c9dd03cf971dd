import { type CodeSession, newRequestKey } from '../../../api';
import { type AssistantTask, templateTaskOf } from '../model/assistantTasks';
import { draftKeyOf } from './drafts';
import { showFailure } from './failures';
import { restoreSessionRunState } from './liveReply';
import { lastProject } from './localState';
import { changeMessages, loadCodeSessionMessages, messagesOf, readCurrentMessages } from './messages';
import { changeSession, changeSessionList, markSessionRead, putSessionFirst, setExpanded } from './sessionLists';
import { type CodeQueuedMessage, findSession, noHistory, noLiveReply, type SessionRef, type Workspace } from './workspace';

const sessionsPerPage = 8;
const newSessionTitle = '新会话';

/**
 * Shows a session, a project without a session, or the overview when both ids are empty. Recent sessions are shown from memory immediately.
 */
export function select(ws: Workspace, projectId: string, sessionId = '', { isNew = false } = {}): void {
  if (ws.get().projectId === projectId && ws.get().sessionId === sessionId) return;
  ws.counts.selections++;
  if (projectId) lastProject.set(projectId);
  const loaded = !sessionId || ws.messageCache.has(sessionId);
  ws.set({ projectId, sessionId, error: '', messages: messagesOf(ws, sessionId), history: { ...noHistory, loaded, current: isNew } });
  if (isNew) ws.live.set(noLiveReply);
  else void restoreSessionRunState(ws);
  if (isNew || !sessionId) return;
  void loadCodeSessionMessages(ws);
  if (findSession(ws.get(), ws.get())?.hasUnread) void markSessionRead(ws, { projectId, sessionId });
}

/** Loads the next page of a project's sessions, or with `reset` the first. */
export async function loadProjectSessions(ws: Workspace, projectId: string, { reset = false } = {}): Promise<void> {
  const list = ws.get().sessionLists[projectId];
  if (list?.loading || (!reset && list?.loaded && !list.hasMore)) return;
  changeSessionList(ws, projectId, () => ({ loading: true, ...(reset && { items: [], nextCursor: '', hasMore: true }) }));
  try {
    const cursor = (!reset && list?.nextCursor) || undefined;
    const { sessions, nextCursor, hasMore } = await ws.api.listCodeSessions(projectId, { limit: sessionsPerPage, cursor });
    changeSessionList(ws, projectId, ({ items }) => {
      const added = sessions.filter(session => !items.some(({ id }) => id === session.id));
      return { items: [...items, ...added], nextCursor, hasMore, loaded: true, loading: false };
    });
  } catch (error) {
    changeSessionList(ws, projectId, () => ({ loading: false }));
    showFailure(ws, error, '会话加载失败');
  }
}

export const newestFirst = (sessions: CodeSession[] = []) =>
  sessions.toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt));

export async function expandProject(ws: Workspace, projectId: string): Promise<void> {
  setExpanded(ws, projectId, true);
  if (!ws.get().sessionLists[projectId]?.loaded) await loadProjectSessions(ws, projectId, { reset: true });
}

/**
 * The latest of these sessions. Those that work on a template's copy are passed over: what the assistant is asked to do there never reaches the
 * application.
 */
async function findLatestSession(ws: Workspace, projectId: string, sessions: CodeSession[] = [], read = readCurrentMessages) {
  for (const session of newestFirst(sessions)) {
    const messages = await read(ws, { projectId, sessionId: session.id });
    if (!templateTaskOf([...messages, ...ws.runOf(session.id).queue])) return session;
  }
  return undefined;
}

/** Opens a project at its latest session, unless one of its sessions is on screen. */
export async function openProject(ws: Workspace, projectId: string): Promise<void> {
  if (ws.get().projectId !== projectId) select(ws, projectId);
  const selection = ws.counts.selections;
  const { preparing } = ws.runOf(draftKeyOf({ projectId, sessionId: '' }));
  await expandProject(ws, projectId);
  const listed = ws.get().sessionLists[projectId]?.items;
  const read: typeof readCurrentMessages = async (_, session) => ws.messageCache.get(session.sessionId) ?? readCurrentMessages(ws, session);
  // Without the server, the cache on disk can still show a session.
  const latest = await findLatestSession(ws, projectId, listed, read).catch(() => newestFirst(listed)[0]);
  if (latest && !preparing) await showAwaited(ws, projectId, latest.id, selection);
}

/**
 * Shows a session that was looked for or made while the project had none on screen. What has been typed there is meant for it. Does nothing if
 * the user is sending that or has navigated since `selection`.
 */
async function showAwaited(ws: Workspace, projectId: string, sessionId: string, selection: number, { isNew = false } = {}) {
  const draftKey = draftKeyOf({ projectId, sessionId: '' });
  await new Promise<void>(ws.drafts.whenComposed);
  if (ws.runOf(draftKey).preparing || ws.counts.selections !== selection || ws.get().sessionId) return;
  ws.drafts.move(draftKey, sessionId);
  select(ws, projectId, sessionId, { isNew });
}

/** Makes a session and lists it, without selecting it. */
export async function addSession(ws: Workspace, projectId: string, title = newSessionTitle): Promise<CodeSession> {
  const attempt = `${projectId} ${title}`;
  const requestKey = ws.newSessionKeys.get(attempt) ?? newRequestKey();
  ws.newSessionKeys.set(attempt, requestKey);
  const { session } = await ws.api.createCodeSession(projectId, { title }, requestKey);
  ws.newSessionKeys.delete(attempt);
  changeMessages(ws, session.id, () => []);
  ws.changeRun(session.id, { restored: true });
  listFirst(ws, projectId, session);
  return session;
}

/** If the project's session list was never loaded, its other sessions are loaded afterwards. */
function listFirst(ws: Workspace, projectId: string, session: CodeSession) {
  putSessionFirst(ws, projectId, session);
  if (!ws.get().sessionLists[projectId]?.loaded) void loadProjectSessions(ws, projectId);
}

/** Makes a session and shows it. A failure becomes the page error. */
export async function createCodeSessionFor(ws: Workspace, projectId: string, title?: string): Promise<CodeSession | undefined> {
  try {
    const session = await addSession(ws, projectId, title);
    select(ws, projectId, session.id, { isNew: true });
    return session;
  } catch (error) {
    showFailure(ws, error, '会话创建失败');
    return undefined;
  }
}

/** Begins a session for the user, who can type its first message before the server has made it. */
export async function beginSession(ws: Workspace, projectId: string): Promise<void> {
  select(ws, projectId);
  const selection = ws.counts.selections;
  try {
    const { id } = await addSession(ws, projectId);
    await showAwaited(ws, projectId, id, selection, { isNew: true });
  } catch (error) {
    showFailure(ws, error, '会话创建失败');
  }
}

/** Shows the project's latest session, or a new one with this title. */
export async function openLatestProjectSession(ws: Workspace, projectId: string, title: string): Promise<CodeSession | undefined> {
  const { sessions } = await ws.api.listCodeSessions(projectId, { limit: sessionsPerPage });
  const latest = await findLatestSession(ws, projectId, sessions);
  if (!latest) return createCodeSessionFor(ws, projectId, title);
  listFirst(ws, projectId, latest);
  select(ws, projectId, latest.id);
  return latest;
}

export async function renameCodeSession(ws: Workspace, session: SessionRef, typed: string): Promise<void> {
  const title = typed.trim();
  if (!title) throw new Error('请输入会话标题');
  await ws.api.updateCodeSessionTitle(session.projectId, session.sessionId, title);
  changeSession(ws, session, { title });
}

/** Hands work to the assistant as an ordinary message, which the session sends after any running reply. `first`: before those that wait. */
export function queueAssistantTask(
  ws: Workspace,
  { projectId, sessionId }: SessionRef,
  task: AssistantTask & Partial<CodeQueuedMessage>,
  { first = false } = {},
): void {
  const entry = { id: crypto.randomUUID(), projectId, attachments: [], ...task };
  const { queue } = ws.runOf(sessionId);
  ws.changeRun(sessionId, { queue: first ? [entry, ...queue] : [...queue, entry] });
}
