/*
 * Decides which folder a message runs in and makes sure the computer is bound to the signed-in
 * user. A template submission runs in its copy, a formal publish in the folder its task names, and
 * other messages in the project's bound folder. The task comes from the message's metadata or,
 * failing that, from the session's earlier messages.
 */
import type { Qiwu } from '../../../../../common/bridge';
import { type CodeProject, clearAuthToken, dispatchAuthExpired } from '../../../api';
import { toast } from '../../../kit';
import { type CodeTask, templateTaskOf } from '../model/assistantTasks';
import { enabledPaths } from '../model/workspaces';
import { withUserMessage } from './failures';
import { readCurrentMessages } from './messages';
import { ensureProjectFolder } from './otherWork';
import type { SessionRef, Workspace } from './workspace';

type Metadata = Record<string, unknown>;

/** Where a run works. */
export interface RunPlace {
  cwd: string;
  isTemplate: boolean;
  /** To be stored with the user message. */
  metadata: Metadata;
}

async function publishingTaskOf(ws: Workspace, session: SessionRef, metadata: Metadata): Promise<CodeTask | undefined> {
  // A task on the message itself wins. Otherwise the history is searched, so that a follow-up in a
  // template session still works in the copy and not in the original project.
  if (metadata.codeTask) return metadata.codeTask as CodeTask;
  return templateTaskOf(await withUserMessage('消息加载失败', () => readCurrentMessages(ws, session)));
}

/** Undefined when the user was asked for a folder and cancelled. */
export async function findRunPlace(ws: Workspace, bridge: Qiwu, project: CodeProject, sessionId: string, metadata: Metadata) {
  const task = await publishingTaskOf(ws, { projectId: project.id, sessionId }, metadata);
  // The metadata is cast without a check, so the type is tested here. Anything but a string counts
  // as no path.
  const publishPath = typeof task?.publishPath === 'string' ? task.publishPath.trim() : '';

  if (task?.type === 'template_submission') {
    const sourcePath = task.sourcePath?.trim() || project.localPath;
    // A path from an earlier message is passed on as the existing copy; a first submission without
    // one passes an empty string.
    const copy = { sourcePath, projectId: project.id, templateName: task.templateName || project.name, existingWorkspacePath: publishPath };
    const { workspacePath } = await withUserMessage('模板副本恢复失败，请重新发起模板投稿', () =>
      bridge.code.prepareTemplateWorkspace(copy),
    );
    // The copy's folder may differ from the one requested, so it is written back into the task.
    // The next message in the session then finds it in the history.
    return {
      cwd: workspacePath,
      isTemplate: true,
      metadata: { ...metadata, codeTask: { ...task, publishPath: workspacePath, sourcePath } },
    };
  }
  const isPublishing = task?.type === 'formal_publish';
  // The folder is checked again because it may have been disabled while the message waited in the
  // queue.
  if (isPublishing && !enabledPaths(ws.get().workspaces[project.id]).includes(publishPath))
    throw new Error('发布目录已停用，请重新打开正式发布弹窗选择目录');
  const cwd = isPublishing ? publishPath : await withUserMessage('无法绑定本地应用目录', () => ensureProjectFolder(ws, project));
  if (cwd) {
    // Only the project's real folders are recorded; the template branch returns earlier, so a copy
    // never becomes the project's run path.
    ws.runPaths.set(project.id, cwd);
    return { cwd, isTemplate: false, metadata };
  }
  toast.info('发送前需要先选择本地应用目录');
  return undefined;
}

/** Binds this computer to the user if it isn't bound yet. False when the sign-in has expired and the user was signed out. */
export const ensureDeviceBound = (ws: Workspace, bridge: Qiwu) =>
  withUserMessage('桌面端设备自动绑定失败', async () => {
    if ((await bridge.getStatus()).bound) return true;
    const authToken = ws.authToken();
    if (!authToken) throw new Error('登录凭证已失效，请退出后重新登录');
    const { ok, bound, status, error } = await bridge.syncAuth(authToken);
    if (ok && bound) return true;
    // Only 401 and 403 mean that the sign-in is no longer accepted. Other failures, including a
    // successful answer that leaves the device unbound, are thrown and do not sign the user out.
    if (status !== 401 && status !== 403) throw new Error(error || '桌面端设备自动绑定失败，请检查网络后重试');
    clearAuthToken();
    dispatchAuthExpired();
    return false;
  });
