/*
 * Moves a project's code between the cloud and a local folder, using the desktop client's bridge.
 * Sending merges the cloud's code first, a pull is asked for by the user, and a download runs in
 * the background after joining. Where both sides have changed, the merge is left to the assistant
 * as a task; a background download needs a session for that.
 */
import { toast } from '../../../kit';
import { downloadConflictTask, syncConflictTask } from '../model/assistantTasks';
import { handOverConflict, handOverPullConflict } from './conflicts';
import { toastFailure } from './failures';
import { fillChosenFolder, pullIntoFolder } from './otherWork';
import { queueAssistantTask } from './sessions';
import type { Workspace } from './workspace';

/** `handed-over`: a conflict went to the assistant, whose session is now on screen. */
export type SyncResult = 'done' | 'handed-over';

/** Merges the cloud's code into a folder and sends the result back. */
export async function syncToCloud(ws: Workspace, projectId: string, cwd: string, note: string): Promise<SyncResult> {
  if (!ws.bridge) throw new Error('请在桌面客户端中同步代码');
  // Pulling comes before pushing, so a conflict is found before anything is sent. In that case the
  // push is left out and `note` travels with the assistant's task.
  const {
    conflict,
    conflicts,
    notice: kept,
  } = await ws.bridge.code.repositoryPull({
    cwd,
    projectId,
    preserveLocalCommitMessage: note,
  });
  if (conflict) {
    await handOverConflict(ws, projectId, '处理同步到云端前的版本差异', syncConflictTask(conflicts, note));
    toast.info('发现双方都有修改，AI 会先尝试完整保留；确实需要取舍时再请你选择');
    return 'handed-over';
  }
  if (kept) toast.info(kept); // it is true even if the code can't be sent
  const { notice } = await ws.bridge.code.repositoryPush({ cwd, projectId, commitMessage: note });
  toast.success(['本地代码已同步到云端', notice].filter(Boolean).join('。'));
  return 'done';
}

/**
 * `done` only means that no conflict was handed over. It is also the answer when there is no
 * folder or bridge, or when `pullIntoFolder` returns nothing.
 */
export async function pullFromCloud(ws: Workspace, projectId: string): Promise<SyncResult> {
  const cwd = ws.projectOf(projectId)?.localPath;
  if (!cwd || !ws.bridge) {
    toast.info('请先在应用管理中添加并启用一个工作区');
    return 'done';
  }
  const pulled = await pullIntoFolder(ws, projectId, cwd);
  if (!pulled?.conflict) {
    if (pulled) toast.success(pulled.message || '已拉取云端最新代码');
    return 'done';
  }
  await handOverPullConflict(ws, projectId, pulled.conflicts);
  return 'handed-over';
}

/** Fetches the code of a project that was just joined, while the user keeps working. */
export async function downloadCloudCode(ws: Workspace, projectId: string, cwd: string, sessionId?: string): Promise<void> {
  // This is a function because the project may be removed during the download; it is asked again
  // after the wait, and then neither result nor failure is reported.
  const isRemoved = () => ws.removedProjects.has(projectId);
  const mark = (on: boolean) => ws.set({ downloading: { ...ws.get().downloading, [projectId]: on } });
  // The project's mark in `downloading` doubles as a lock, so a second call for the same project
  // does nothing.
  if (!ws.bridge || ws.get().downloading[projectId] || isRemoved()) return;
  mark(true);
  toast.info('应用已创建，正在后台下载云端代码，你可以继续使用其他功能');
  try {
    const pulled = await fillChosenFolder(ws, projectId, cwd);
    if (isRemoved() || !pulled) return;
    const { conflict, conflicts, message } = pulled;
    // Without a session there is nowhere to queue the task, so a conflict then ends as a warning.
    if (!conflict || !sessionId) return toast[conflict ? 'warning' : 'success'](message || '协作应用代码已下载到本地');
    queueAssistantTask(ws, { projectId, sessionId }, downloadConflictTask(conflicts), { first: true });
    toast.info('代码已下载，但发现双方都有修改，AI 会先尝试完整保留');
  } catch (error) {
    if (!isRemoved()) toastFailure(error, '应用和会话已创建，但云端代码暂时下载失败，可稍后在“协作”中重试');
  } finally {
    mark(false);
  }
}
