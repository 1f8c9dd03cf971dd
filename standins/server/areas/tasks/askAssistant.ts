import type { ServerKit } from '../../kit';
import { askModel } from '../../model';
import type { StoredTask } from './runner';

/** The assistant's answer to a task's prompt. `onSession` is told the chat session in which that happens. */
export function askAssistant(_kit: ServerKit, { prompt, sessionId }: StoredTask, onSession: (id: string) => void): Promise<string> {
  if (sessionId) onSession(sessionId);
  return askModel({
    task: '你是团队的 AI 助手梧宝，请用简体中文完成用户的定时任务。',
    text: prompt,
    read: answer => answer,
    rules: () => `已收到定时任务：${prompt}\n\n开发服务器没有配置模型，这是一条固定回复。`,
  });
}
