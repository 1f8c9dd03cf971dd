// How a task's progress and end reach its window and the server.
import type { BridgeContext, BrowserOutcome } from './context';

export const createTaskWindow = (context: BridgeContext) => ({
  progress: (event: Record<string, unknown>) => context.onBrowserExecutionProgress?.(event),
  finish: (taskId: string, outcome: BrowserOutcome) => context.finishBrowserExecution?.({ ...outcome, taskId }),
});

export const textOf = (result: unknown) => (typeof result === 'string' ? result : JSON.stringify(result ?? null));

/** The result, wrapped with the downloads and the blocked-file-chooser flag if there are any. */
export function wrapResult(result: unknown, attachments: unknown[], wasBlocked: boolean): string {
  const text = textOf(result);
  if (!attachments.length && !wasBlocked) return text;
  return JSON.stringify({
    text,
    ...(attachments.length && { attachments }),
    ...(wasBlocked && {
      fileChooserBlocked: true,
      nextAction: '系统文件选择窗口已拦截；请改用 upload_file_to_page，并传入当前会话附件的 fileUrl。',
    }),
  });
}
