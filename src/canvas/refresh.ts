import type { Canvas } from './canvas';
import { type CanvasContext, livePage, serviceById, tabOrActive } from './canvasContext';
import { canvasTabUrl } from './canvasTabUrl';
import type { FederatedLoginRequests } from './federatedLogin';
import { loadPage } from './loadPage';
import { previewNeedsRestart, serviceOrigin } from './previewAddresses';
import type { PreviewService } from './previewServices';
import { loadServicePages, showServiceFailure } from './servicePages';
import type { ServiceRuns } from './serviceRuns';
import { reasonOf } from './startupError';

/**
 * Whether a service has returned a server error since it started. Earlier ones may also have come from a back end that has been restarted
 * since. Console output from pages doesn't count.
 */
function previewServiceHasServerFailure({ logs, services }: Pick<CanvasContext, 'logs' | 'services'>, service: PreviewService) {
  const origin = serviceOrigin(service);
  if (!origin) return true;
  const starts = services.filter(({ kind }) => kind === 'backend').map(({ startedAt = 0 }) => startedAt);
  const since = Math.max(service.startedAt ?? 0, ...starts);
  return logs.some(({ status = 0, timestamp, url }) => status >= 500 && timestamp >= since && serviceOrigin({ url }) === origin);
}

/** Whether a tab shows a status page, or a page at an address that its service has left. Reloading these would not lead back to the service. */
const isLeftover = (shown: string, service: PreviewService) =>
  /^(data:|https?:\/\/127\.0\.0\.1[:/])/.test(shown) && serviceOrigin({ url: shown }) !== serviceOrigin(service);

interface Parts {
  runs: ServiceRuns;
  login: FederatedLoginRequests;
}
export type Refresh = ReturnType<typeof createRefresh>;

/** Reloads tabs, and restarts the servers that have stopped or are broken. */
export function createRefresh({ context, appendLog, pushState }: Canvas, { runs, login }: Parts) {
  const restarting = new Map<PreviewService, Promise<void>>();

  async function restart(service: PreviewService) {
    const { id, label } = service;
    try {
      await runs.restartPreviewService(service);
      if (service.previewable) await login.preparePreviewServiceFederatedLogin(service, context.token);
      await loadServicePages(context, service);
      appendLog({ level: 'info', source: 'dev-server', message: `${label}预览服务已重新启动`, tabTitle: label });
      pushState();
    } catch (error) {
      const sentence = reasonOf(error);
      service.error = sentence;
      await showServiceFailure(context, id, `${label}重新启动失败`, sentence).catch(() => {}); // a tab has been closed meanwhile
      pushState();
      throw new Error(sentence);
    }
  }
  /** Two refreshes of a broken service share its one restart. */
  function restartOnce(service: PreviewService) {
    const work = restarting.get(service) ?? restart(service).finally(() => restarting.delete(service));
    restarting.set(service, work);
    return work;
  }

  /** Restarts the services whose process has ended; the first failure is thrown once all have settled. */
  async function restartStopped(isMeant: (service: PreviewService) => boolean = () => true): Promise<boolean> {
    if (context.startupActive) return false;
    const stopped = context.services.filter(service => !service.process && isMeant(service));
    const results = await Promise.allSettled(stopped.map(restartOnce));
    for (const [index, result] of results.entries())
      if (result.status === 'rejected') throw new Error(`${stopped[index].label}：${result.reason.message}`);
    return stopped.length > 0;
  }

  async function refreshPage(tabId: string) {
    const tab = tabOrActive(context, tabId);
    const contents = tab && livePage(tab);
    if (!contents) return { refreshed: false, restarted: false };
    const service = serviceById(context, tab.serviceId);
    if (!service) throw new Error('当前页面没有对应的预览服务');
    const underWay = restarting.get(service);
    // A server that takes long to start would never be ready if each refresh started it anew.
    if (!underWay && context.startupActive && (service.health?.status ?? 'checking') === 'checking')
      return { refreshed: false, restarted: false };
    const isBroken = async () =>
      !service.process ||
      previewServiceHasServerFailure(context, service) ||
      (await previewNeedsRestart(service.url ? canvasTabUrl(context, tab) : ''));
    if (underWay || (await isBroken())) {
      await restartOnce(service);
      return { refreshed: true, restarted: true };
    }
    if (isLeftover(contents.getURL(), service)) await loadPage(contents, canvasTabUrl(context, tab));
    else contents.reloadIgnoringCache();
    return { refreshed: true, restarted: false };
  }

  return {
    restartStopped,

    /** Without a running back end, no front end works: those that have stopped are restarted with every refresh. */
    async refreshCanvasTab(tabId: string) {
      const backends = await restartStopped(({ kind }) => kind === 'backend').catch((error: Error) => error);
      const { refreshed, restarted } = await refreshPage(tabId);
      if (backends instanceof Error) throw backends;
      return { refreshed, restarted: restarted || backends };
    },
  };
}
