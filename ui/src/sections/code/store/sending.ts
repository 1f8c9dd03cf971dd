import { toast } from '../../../kit';
import { latestUserMessageId } from '../model/messageOrder';
import { notSentText } from '../model/progress';
import { type ComposerAttachment, draftKeyOf } from './drafts';
import { showFailure, toastFailure } from './failures';
import { holdQueue } from './heldMessages';
import { messagesOf } from './messages';
import { runCodeMessage } from './running';
import { ensureDeviceBound, findRunPlace } from './runPlace';
import { addSession, queueAssistantTask, select } from './sessions';
import { type CodeQueuedMessage, isReplying, type SessionRef, type Workspace } from './workspace';

const attachmentsOnlyText = '请根据附件完成开发任务';

/** Until an application's code has been downloaded, the assistant can't work in its folder. Says so if that is the case. */
export function waitsForCode(ws: Workspace, projectId: string): boolean {
  const waits = ws.get().downloading[projectId] === true;
  if (waits) toast.info('云端代码还在下载，下载完成后才能执行');
  return waits;
}

interface Outgoing extends SessionRef {
  task: string;
  /** What the conversation shows, where that differs from the task. */
  displayText?: string;
  attachments: ComposerAttachment[];
  metadata?: Record<string, unknown>;
  /** Puts the message back where it came from; called when it was not stored. `sessionId` may be that of a new session. */
  giveBack(sessionId: string): void;
}

function hasDesktop(ws: Workspace): boolean {
  if (!ws.bridge) toast.error('网页端可以查看应用和会话；执行代码与打开预览请使用桌面客户端。');
  return ws.bridge !== undefined;
}

/** The run that a message of this session would follow. */
export const latestExecutionId = (ws: Workspace, sessionId: string) =>
  ws.runOf(sessionId).tracker?.executionId || latestUserMessageId(messagesOf(ws, sessionId));

/** Sends what is in the composer, or queues it while the session replies. */
export async function sendCodeMessage(ws: Workspace, draftText?: string): Promise<void> {
  const { projectId, sessionId } = ws.get();
  const key = draftKeyOf({ projectId, sessionId });
  const { text: storedText, attachments } = ws.drafts.of(key);
  const text = draftText ?? storedText;
  const task = text.trim();
  if ((!task && attachments.length === 0) || !projectId || ws.drafts.get().uploadingTo) return;

  if (isReplying(ws, key) || waitsForCode(ws, projectId)) {
    // Without a session there is no queue yet: the text stays in the composer.
    if (!sessionId) return;
    const queuedAfterExecutionId = latestExecutionId(ws, sessionId);
    const entry = { content: task, attachments, ...(queuedAfterExecutionId && { metadata: { queuedAfterExecutionId } }) };
    queueAssistantTask(ws, { projectId, sessionId }, entry);
    return ws.drafts.clear(key);
  }
  if (!hasDesktop(ws)) return;
  ws.drafts.clear(key);
  const giveBack = (id: string) => ws.drafts.restore(id || key, { text, attachments });
  await send(ws, { projectId, sessionId, task, attachments, giveBack });
}

/** Continues a reply of the shown session that reached the turn limit. */
export async function continueCodeReply(ws: Workspace, replyId: string): Promise<void> {
  const { projectId, sessionId, continued } = ws.get();
  if (isReplying(ws, sessionId) || continued.includes(replyId) || !hasDesktop(ws) || waitsForCode(ws, projectId)) return;
  ws.set({ continued: [...continued, replyId] });
  const giveBack = () => ws.set({ continued: ws.get().continued.filter(id => id !== replyId) });
  const message = { task: '继续执行未完成的任务', displayText: '继续', attachments: [], metadata: { continuationOf: replyId } };
  await send(ws, { projectId, sessionId, ...message, giveBack });
}

export const changeQueue = (ws: Workspace, sessionId: string, change: (queue: CodeQueuedMessage[]) => CodeQueuedMessage[]) =>
  ws.changeRun(sessionId, { queue: change(ws.runOf(sessionId).queue) });

export const deleteQueuedMessage = (ws: Workspace, sessionId: string, queuedId: string) =>
  changeQueue(ws, sessionId, queue => queue.filter(({ id }) => id !== queuedId));

/** Sends an entry of a session's queue now, whether the session replies or not. */
export async function sendQueuedMessage(ws: Workspace, sessionId: string, entry: CodeQueuedMessage): Promise<void> {
  const { projectId, content, taskContent, attachments, metadata } = entry;
  const giveBack = () => changeQueue(ws, sessionId, queue => [{ ...entry, delivery: undefined, held: 'unsent' }, ...queue]);
  deleteQueuedMessage(ws, sessionId, entry.id);
  if (!hasDesktop(ws)) return giveBack();
  await send(ws, { projectId, sessionId, task: taskContent ?? content, displayText: content, attachments, metadata, giveBack });
}

async function send(ws: Workspace, outgoing: Outgoing): Promise<void> {
  const { bridge } = ws;
  const { projectId, task: taskContent, displayText: content = taskContent, attachments, metadata } = outgoing;
  const key = draftKeyOf(outgoing);
  // A continuation needs no copy: the unfinished reply offers it again.
  const unstored = metadata?.continuationOf
    ? undefined
    : { id: crypto.randomUUID(), projectId, content, taskContent, attachments, metadata };
  ws.changeRun(key, { preparing: true, unstored });
  const prepared = await prepare(ws, outgoing);
  if (!prepared || !bridge) {
    outgoing.giveBack(outgoing.sessionId);
    holdQueue(ws, key, 'failed');
    return ws.changeRun(key, { preparing: false, unstored: undefined });
  }
  const { place, sessionId } = prepared;
  if (sessionId !== key) ws.changeRun(key, { preparing: false, unstored: undefined });
  const task = outgoing.task || attachmentsOnlyText;
  await runCodeMessage(ws, bridge, {
    ...place,
    projectId,
    sessionId,
    task,
    shownText: outgoing.displayText || task,
    attachments,
    unstored,
    metadata: { ...place.metadata, ...(attachments.length > 0 && { attachments: attachments.map(({ attachment }) => attachment) }) },
    giveBack: () => outgoing.giveBack(sessionId),
  });
}

/** Binds the computer, finds the folder and creates the session. Returns undefined, after reporting it, if a step fails. */
async function prepare(ws: Workspace, { projectId, sessionId, metadata = {} }: Outgoing) {
  const project = ws.projectOf(projectId);
  if (!project || !ws.bridge) return undefined;
  try {
    const place = (await ensureDeviceBound(ws, ws.bridge)) && (await findRunPlace(ws, ws.bridge, project, sessionId, metadata));
    if (!place) return undefined;
    const ensured = sessionId || (await ensureCodeSession(ws, projectId));
    return ensured ? { place, sessionId: ensured } : undefined;
  } catch (error) {
    toastFailure(error, notSentText);
    return undefined;
  }
}

/** Creates the session for a project's first message. It is shown unless the user has navigated elsewhere meanwhile. */
async function ensureCodeSession(ws: Workspace, projectId: string): Promise<string> {
  try {
    const { id } = await addSession(ws, projectId);
    const draftKey = draftKeyOf({ projectId, sessionId: '' });
    ws.drafts.move(draftKey, id);
    if (draftKeyOf(ws.get()) === draftKey) select(ws, projectId, id, { isNew: true });
    return id;
  } catch (error) {
    showFailure(ws, error, notSentText);
    return '';
  }
}
