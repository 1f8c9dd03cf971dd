/*
 * Answers the model's requests to inspect, open, refresh or restart a preview. Each request must
 * first match a running task, and that task, not the request, determines the folder. An existing
 * canvas is reused where possible; otherwise a new development session is requested from the
 * platform and the canvas is opened in the background. Control requests end with a fresh
 * diagnostic report.
 */
import type { OpenCanvasRequest } from '../../common/canvas';
import { type ActiveCodeTask, createDesktopAgentJson } from '../code';
import { type CanvasContext, openWindow, runningPreviewServices } from './canvasContext';
import { describePreview, notOpen } from './diagnostics';
import type { OpenOptions } from './opening';

/**
 * Unchecked input from the model's side, so its fields are converted or compared before use.
 */
type Asked = Record<string, unknown>;

/**
 * The part of an open canvas that is needed here.
 */
interface ControlledCanvas {
  context: CanvasContext;
  refreshCanvasTab(tabId: string): Promise<{ restarted?: boolean }>;
  stopPreview(): void;
}

export interface PreviewControlDeps {
  activeCodeTasks: ReadonlyMap<string, ActiveCodeTask>;
  getDeviceToken(): string;
  httpBase(): string;
  canvasForProject(folder: string): ControlledCanvas | undefined;
  openCanvas(request: OpenCanvasRequest, options: OpenOptions): Promise<unknown>;
}

/** Lets the model control the preview, but only for the application that its running task works on. */
export function createPreviewControl({ activeCodeTasks, canvasForProject, openCanvas, getDeviceToken, httpBase }: PreviewControlDeps) {
  const desktopAgentJson = createDesktopAgentJson(httpBase);

  // Both ids must match. If a session has gone on to a newer execution, a request with the old
  // executionId gets a 403 although its session is still active.
  function activePreviewTask({ sessionId, executionId }: Asked): ActiveCodeTask {
    const task = activeCodeTasks.get(String(sessionId ?? '').trim());
    if (task && task.executionId === String(executionId ?? '').trim()) return task;
    throw Object.assign(new Error('当前 AI 编程会话已结束或执行标识不匹配'), { statusCode: 403 });
  }

  // The session is requested before the canvas is touched, so a missing device token or a platform
  // refusal rejects without opening a window.
  async function openPreviewForTask({ projectId, cwd, codeMode, workspacePaths, runtimeKeyConfigured }: ActiveCodeTask) {
    const deviceToken = getDeviceToken();
    if (!deviceToken) throw new Error('当前桌面端尚未完成设备绑定');
    const path = `/api/desktop-agent/code/projects/${encodeURIComponent(projectId)}/development-session`;
    const { session } = await desktopAgentJson(path, deviceToken, { method: 'POST', body: '{}' });
    if (!session?.token) throw new Error('平台未返回有效的应用预览会话');
    const { token: runtimeToken, appId: runtimeAppId = '' } = session;
    const request = { cwd, viewport: 'pc', mode: codeMode, workspacePaths, runtimeToken, runtimeAppId, runtimeKeyConfigured } as const;
    return openCanvas(request, { background: true });
  }

  const describe = (folder: string) => {
    const canvas = canvasForProject(folder);
    return canvas ? describePreview(canvas.context) : notOpen;
  };

  return {
    currentPreviewDiagnostics: (asked: Asked) => describe(activePreviewTask(asked).cwd),

    async controlCurrentPreview(asked: Asked) {
      const task = activePreviewTask(asked);
      // The report is made when this is called, after the action, so it describes the resulting
      // state.
      const answer = (action: string, reused: boolean) => ({ action, reused, diagnostics: describe(task.cwd) });
      const canvas = canvasForProject(task.cwd);
      if (!canvas) {
        await openPreviewForTask(task);
        return answer('opened', false);
      }
      const { context } = canvas;
      // A canvas without a window, a tab or a session token cannot be refreshed or reused.
      const isAvailable = Boolean(openWindow(context) && context.tabs.length > 0 && context.token);
      if (asked.action === 'refresh' && isAvailable) {
        const { restarted } = await canvas.refreshCanvasTab(context.activeTabId);
        return answer(restarted ? 'restarted' : 'refreshed', true);
      }
      const isRestart = asked.action === 'restart';
      const isRunning = context.startupActive || runningPreviewServices(context).length > 0;
      // Any action other than `refresh` and `restart` counts as opening, and a preview that is
      // starting or running is left alone.
      if (!isRestart && asked.action !== 'refresh' && isAvailable && isRunning) return answer('opened', true);
      if (isRestart) canvas.stopPreview(); // this also ends its session
      // Also reached by a `refresh` of an unavailable canvas, which is then answered with `opened`
      // and reused false.
      await openPreviewForTask(task);
      return answer(isRestart ? 'restarted' : 'opened', false);
    },
  };
}
