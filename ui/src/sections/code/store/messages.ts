import type { CodeSessionMessage } from '../../../api';
import { isLocal, withStoredMessages } from '../model/messageOrder';
import { ignoreRetriedFailure, showFailure } from './failures';
import type { SessionRef, Workspace, WorkspaceState } from './workspace';

const cachedSessions = 100;
const pageSize = 40;

export const messagesOf = (ws: Workspace, sessionId: string) => ws.messageCache.get(sessionId) ?? [];

/** Changes a session's messages in memory, and on screen when it is shown. */
export function changeMessages(ws: Workspace, sessionId: string, change: (messages: CodeSessionMessage[]) => CodeSessionMessage[]) {
  const messages = change(messagesOf(ws, sessionId));
  ws.messageCache.delete(sessionId);
  ws.messageCache.set(sessionId, messages);
  if (ws.messageCache.size > cachedSessions) ws.messageCache.delete([...ws.messageCache.keys()].find(id => !ws.isOnScreen(id))!);
  if (ws.isOnScreen(sessionId)) ws.set({ messages });
}

const changeHistory = (ws: Workspace, change: Partial<WorkspaceState['history']>) =>
  ws.set({ history: { ...ws.get().history, ...change } });

/** Fills the selected session from the cache on disk, unless memory has it, and then from the server. */
export async function loadCodeSessionMessages(ws: Workspace): Promise<void> {
  const { projectId, sessionId } = ws.get();
  const selection = ws.counts.selections;
  const isCurrent = () => ws.counts.selections === selection;
  const cacheKey = { scope: ws.scope(), scene: 'code', sessionId };

  if (!ws.messageCache.has(sessionId)) {
    const cached = await ws.bridge?.conversationCacheRead(cacheKey).catch(ignoreRetriedFailure);
    if (!isCurrent()) return;
    if (cached?.messages.length) {
      changeMessages(ws, sessionId, withStoredMessages(cached.messages as CodeSessionMessage[]));
      changeHistory(ws, { loaded: true });
    }
  }
  try {
    const { messages } = await ws.api.listCodeSessionMessages(projectId, sessionId, { limit: pageSize });
    if (!isCurrent()) return;
    changeMessages(ws, sessionId, shown => withStoredMessages(messages)(withoutGap(shown, messages)));
    changeHistory(ws, { loaded: true, current: true, hasOlder: messages.length >= pageSize });
    const stored = messagesOf(ws, sessionId).filter(message => !isLocal(message));
    void ws.bridge?.conversationCacheWrite({ ...cacheKey, messages: stored }).catch(ignoreRetriedFailure);
  } catch (error) {
    if (!isCurrent()) return;
    if (!ws.messageCache.has(sessionId)) showFailure(ws, error, '消息加载失败');
    changeHistory(ws, { loaded: true });
  }
}

/** Cached messages older than a full page are dropped: paging starts at the first shown message, so a gap could never be filled. */
function withoutGap(shown: CodeSessionMessage[], page: CodeSessionMessage[]) {
  const reaches = page.length < pageSize || shown.some(({ id }) => id === page[0].id);
  return reaches ? shown : shown.filter(message => isLocal(message) || message.createdAt >= page[0].createdAt);
}

/** A session's latest messages. The caches can be empty or out of date, so the server is asked unless it has answered for this selection. */
export async function readCurrentMessages(ws: Workspace, { projectId, sessionId }: SessionRef): Promise<CodeSessionMessage[]> {
  if (!sessionId || (ws.isOnScreen(sessionId) && ws.get().history.current)) return messagesOf(ws, sessionId);
  const { messages } = await ws.api.listCodeSessionMessages(projectId, sessionId, { limit: pageSize });
  return withStoredMessages(messages)(withoutGap(messagesOf(ws, sessionId), messages));
}

export async function loadOlderMessages(ws: Workspace): Promise<void> {
  const { projectId, sessionId, history, messages } = ws.get();
  const first = messages.find(message => !isLocal(message));
  if (!first || !history.hasOlder || history.loadingOlder) return;
  const selection = ws.counts.selections;
  changeHistory(ws, { loadingOlder: true });
  try {
    const before = { limit: pageSize, beforeCreatedAt: first.createdAt, beforeId: first.id };
    const { messages: older } = await ws.api.listCodeSessionMessages(projectId, sessionId, before);
    if (ws.counts.selections !== selection) return;
    changeMessages(ws, sessionId, withStoredMessages(older));
    changeHistory(ws, { loadingOlder: false, hasOlder: older.length >= pageSize });
  } catch (error) {
    if (ws.counts.selections !== selection) return;
    changeHistory(ws, { loadingOlder: false });
    showFailure(ws, error, '消息加载失败');
  }
}

/** Fetches the steps that the server left out of a reply. */
export async function loadProcessDetails(ws: Workspace, { id, sessionId }: CodeSessionMessage): Promise<void> {
  const { message } = await ws.api.getCodeSessionMessage(ws.get().projectId, sessionId, id);
  changeMessages(ws, sessionId, withStoredMessages([{ ...message, metadata: { ...message.metadata, processDetailsDeferred: false } }]));
}
