import type { CodeProject } from '../../../api';
import { toast } from '../../../kit';
import { hasManagedKey } from '../model/runContext';
import { enabledPaths } from '../model/workspaces';
import { codeErrorText, isServerUnavailable, toastFailure } from './failures';
import { findApiApplication } from './projects';
import { runExclusively, type Workspace } from './workspace';

/** Why the project has no preview now; an empty string when it has. */
export function previewBlockedReason(ws: Workspace, project: CodeProject): string {
  if (!ws.bridge) return '独立预览只在桌面客户端中提供'; // a folder can't be set there either
  return project.localPath ? '' : '当前应用没有已启用的主路径，请在「应用管理 → 应用信息」中启用并设置主路径。';
}

/** Opens the preview window for one of the project's folders. A failure becomes the page error and goes to the preview's log. */
export const openPreview = (ws: Workspace, project: CodeProject, cwd: string, introductionPreview = false) =>
  runExclusively(ws, 'preview', async () => {
    if (!ws.bridge) return;
    if (!enabledPaths(ws.get().workspaces[project.id]).includes(cwd))
      return ws.set({ error: '所选预览工作区已停用，请重新选择已启用的工作区。' });
    ws.set({ error: '' });
    const mode = ws.access().effectiveMode === 'full' ? 'full' : 'standard';
    try {
      // Each new development session restarts the servers, so a running preview keeps its own.
      const { reopened } = await ws.bridge.code.reopenCanvas({ cwd, mode, introductionPreview });
      if (reopened) return;
      toast.info('正在打开预览窗口，各端将在标签页中后台启动…');
      const [{ session }, application] = await Promise.all([
        ws.api.createCodeDevelopmentSession(project.id),
        findApiApplication(ws, project.id).catch(() => undefined), // a preview also works without one
      ]);
      await ws.bridge.code.openCanvas({
        cwd,
        workspacePaths: [cwd],
        runtimeToken: session.token,
        runtimeAppId: session.appId || application?.appId || '',
        runtimeKeyConfigured: hasManagedKey(application),
        mode,
        introductionPreview,
      });
      toast.success('预览窗口已打开，可在各标签页查看启动进度');
    } catch (error) {
      const message = codeErrorText(error, '预览启动失败');
      ws.set({ error: message });
      const level = isServerUnavailable(error) ? 'warning' : 'error';
      await ws.bridge.code.appendCanvasLog({ level, message, projectCwd: cwd }).catch(() => {}); // the page shows it too
    }
  });

/** Opens the published application, signed in. Without a runtime session it is not opened at all. */
export const openPublishedApp = (ws: Workspace, { id, deploymentUrl }: { id: string; deploymentUrl: string }) =>
  runExclusively(ws, 'published-app', async () => {
    if (!ws.bridge) return toast.error('当前版本不支持站内浏览器，请更新后重试');
    try {
      const { url, ssoFallback } = await ws.api.createCodeRuntimeSession(id);
      if (ssoFallback) toast.warning(`${ssoFallback.message}（${ssoFallback.requestId}）`);
      const answer = (await ws.bridge.openInAppBrowser(url || deploymentUrl)) as { opened?: boolean; error?: string } | undefined;
      if (answer?.opened === false) toast.error(answer.error || '无法打开站内浏览器');
    } catch (error) {
      toastFailure(error, '应用校验失败，请重试');
    }
  });
