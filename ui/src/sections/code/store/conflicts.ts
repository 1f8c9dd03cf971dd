import { toast } from '../../../kit';
import { type AssistantTask, pullConflictTask } from '../model/assistantTasks';
import { createCodeSessionFor, queueAssistantTask } from './sessions';
import type { Workspace } from './workspace';

// The page never resolves a conflict itself: it leaves the markers in the files and asks the assistant to merge.

export async function handOverConflict(ws: Workspace, projectId: string, title: string, task: AssistantTask): Promise<void> {
  const session = await createCodeSessionFor(ws, projectId, title);
  if (!session) throw new Error('发现双方都有修改，但处理会话创建失败，请重试');
  queueAssistantTask(ws, { projectId, sessionId: session.id }, task);
}

export async function handOverPullConflict(ws: Workspace, projectId: string, conflicts?: string[]): Promise<void> {
  await handOverConflict(ws, projectId, '处理协作版本差异', pullConflictTask(conflicts));
  toast.info('发现需要判断的修改，AI 助手会先尝试同时保留双方内容；需要取舍时会向你确认');
}
