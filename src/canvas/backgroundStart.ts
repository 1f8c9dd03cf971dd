/*
 * Brings up a canvas's services in the background: starts them, prepares the login, then fills the
 * tabs of each service with its pages or its failure. The shared context can move on to another
 * startup or folder meanwhile, so the run compares it with its own values after waiting and gives
 * up quietly when they differ. An error ends up in the log and in every tab that still has a page.
 */
import type { Canvas } from './canvas';
import { type CanvasContext, type CanvasTab, livePage, serviceById } from './canvasContext';
import type { FederatedLoginRequests } from './federatedLogin';
import { loadPage } from './loadPage';
import { loadServicePages, showServiceFailure } from './servicePages';
import type { ServiceRuns } from './serviceRuns';
import { reasonOf } from './startupError';
import { statusPage } from './statusPage';

interface Startup {
  folder: string;
  runtimeToken: string;
  runtimeAppId: string;
}

/** Starts the services and loads their tabs without being awaited; failures are shown in the tabs and in the log. */
export function startInBackground(
  { context, appendLog, pushState }: Canvas,
  { runs, login }: { runs: ServiceRuns; login: FederatedLoginRequests },
  { folder, runtimeToken, runtimeAppId }: Startup,
) {
  Object.assign(context, { token: runtimeToken, appId: runtimeAppId, startupActive: true });
  const generation = context.startupGeneration;
  // `projectCwd` must already be `folder` when this function is called, or the run stops after its
  // first wait.
  const isOver = () => context.startupGeneration !== generation || context.projectCwd !== folder;
  const fail = (message: string) => appendLog({ level: 'error', source: 'dev-server', message });

  async function start() {
    const { failures } = await runs.startPreviewServices(runtimeToken, runtimeAppId, generation);
    if (isOver()) return;
    await login.preparePreviewFederatedLogin(runtimeToken);
    if (isOver()) return;
    // Tabs can share a service, so ids are made unique first: tabs of a, a and b lead to two
    // calls.
    await Promise.all([...new Set(context.tabs.map(({ serviceId }) => serviceId))].map(id => showService(context, id)));
    for (const failure of failures) fail(failure);
    pushState();
  }
  start()
    .catch(async error => {
      if (isOver()) return;
      const reason = reasonOf(error);
      fail(reason);
      // One tab whose page can't be loaded must not keep the state from being pushed.
      await Promise.allSettled(context.tabs.map(tab => showStartupFailure(context, tab, reason)));
      pushState();
    })
    .finally(() => {
      // A newer startup has set `startupActive` for itself, and clearing it here would end that
      // one's display early. A change of folder alone still clears it.
      if (context.startupGeneration !== generation) return;
      context.startupActive = false;
      pushState();
    });
}

/** Shows a service's pages in its tabs, or why it did not start. */
async function showService(context: CanvasContext, id: string) {
  const service = serviceById(context, id);
  if (service?.url) return loadServicePages(context, service);
  // `||` also replaces an empty error text with the general advice.
  await showServiceFailure(context, id, `${service?.label ?? '该端'}启动失败`, service?.error || '请检查该端的 dev 脚本');
}

function showStartupFailure(context: CanvasContext, tab: CanvasTab, reason: string) {
  const detail = serviceById(context, tab.serviceId)?.error || reason;
  const contents = livePage(tab);
  return contents && loadPage(contents, statusPage('应用预览启动失败', detail, true));
}
