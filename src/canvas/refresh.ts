import type { Canvas } from './canvas';
import { type CanvasContext, livePage, serviceById, tabOrActive } from './canvasContext';
import { canvasTabUrl } from './canvasTabUrl';
import type { FederatedLoginRequests } from './federatedLogin';
import { previewNeedsRestart, serviceOrigin } from './previewAddresses';
import type { PreviewService } from './previewServices';
import type { ServiceRuns } from './serviceRuns';
import { reasonOf } from './startupError';
import { statusPage } from './statusPage';
import { loadPage } from './tabs';

/** Whether a service has returned a server error since it started. Console output from pages doesn't count. */
function previewServiceHasServerFailure({ logs }: Pick<CanvasContext, 'logs'>, service: PreviewService) {
  const origin = serviceOrigin(service);
  if (!origin) return true;
  return logs.some(
    ({ status = 0, timestamp, url }) => status >= 500 && timestamp >= (service.startedAt ?? 0) && serviceOrigin({ url }) === origin,
  );
}

interface Parts {
  runs: ServiceRuns;
  login: FederatedLoginRequests;
}

/** Reloads a tab. If its server is broken, restarts the server first and reloads all of its tabs. */
export function createRefresh({ context, appendLog, pushState }: Canvas, { runs, login }: Parts) {
  const restarting = new Map<PreviewService, Promise<void>>();
  const pagesOf = ({ id }: PreviewService) => context.tabs.filter(tab => tab.serviceId === id && livePage(tab));

  async function restart(service: PreviewService) {
    const { label } = service;
    try {
      await runs.restartPreviewService(service);
      await login.preparePreviewServiceFederatedLogin(service, context.token);
      const signIn = service.initialLoginUrl;
      service.initialLoginUrl = '';
      await Promise.all(pagesOf(service).map(tab => loadPage(livePage(tab)!, signIn || canvasTabUrl(context, tab))));
      appendLog({ level: 'info', source: 'dev-server', message: `${label}预览服务已重新启动`, tabTitle: label });
      pushState();
    } catch (error) {
      const sentence = reasonOf(error);
      service.error = sentence;
      const page = statusPage(`${label}重新启动失败`, sentence, true);
      await Promise.allSettled(pagesOf(service).map(tab => loadPage(livePage(tab)!, page)));
      pushState();
      throw new Error(sentence);
    }
  }

  return async function refreshCanvasTab(tabId: string) {
    const tab = tabOrActive(context, tabId);
    const contents = tab && livePage(tab);
    if (!contents) return { refreshed: false, restarted: false };
    const service = serviceById(context, tab.serviceId);
    if (!service) throw new Error('当前页面没有对应的预览服务');
    const underWay = restarting.get(service);
    const isBroken = async () =>
      !service.process ||
      previewServiceHasServerFailure(context, service) ||
      (await previewNeedsRestart(service.url ? canvasTabUrl(context, tab) : ''));
    if (!underWay && !(await isBroken())) {
      contents.reloadIgnoringCache();
      return { refreshed: true, restarted: false };
    }
    // Two refreshes of a broken service share its one restart.
    const work = restarting.get(service) ?? restart(service).finally(() => restarting.delete(service));
    restarting.set(service, work);
    await work;
    return { refreshed: true, restarted: true };
  };
}
