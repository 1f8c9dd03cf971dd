/*
 * Turns the services of a canvas into running servers and takes them down again. A start reserves
 * ports for all services, launches them side by side, and returns the first running page together
 * with the failures of the others. The context's generation number ties the steps together: a stop
 * raises it, and a start compares its own number after waiting and gives up if they differ.
 * Process handling and the heartbeat are delegated, while the state they share lives in the
 * context and the service objects.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { resolveNpmLaunch } from '../engine';
import type { Canvas } from './canvas';
import { runningPreviewServices } from './canvasContext';
import { freePort, portReleased, steadyPort } from './ports';
import { previewLaunchSpec } from './previewAddresses';
import { createPreviewHeartbeat } from './previewHeartbeat';
import type { PreviewService } from './previewServices';
import { createServiceProcesses } from './serviceProcesses';
import { reasonOf } from './startupError';

const cancelledStart = '预览启动已取消';

const readyLimitMs = 60_000;

export type ServiceRuns = ReturnType<typeof createServiceRuns>;

/** Starts, monitors and stops the development servers of one canvas. */
export function createServiceRuns(canvas: Canvas, { readyMs = readyLimitMs, resolveNpm = resolveNpmLaunch } = {}) {
  const { context, deps, appendLog } = canvas;
  const { spawnService, follow, release } = createServiceProcesses(canvas, { readyMs, resolveNpm });
  const { startPreviewHeartbeat, stopPreviewHeartbeat, hasSessionEnded } = createPreviewHeartbeat(canvas);

  // A start that began under generation 4 throws here once a stop has made it 5. Call it after an
  // await and before changing services or spawning.
  function checkGeneration(generation: number) {
    if (generation !== context.startupGeneration) throw new Error(cancelledStart);
  }

  async function startPreviewServices(token = '', appId = '', generation = context.startupGeneration) {
    // A copy keeps ports, results and labels aligned by index, even if the context's list is
    // replaced during the waits.
    const services = [...context.services];
    context.token = token;
    context.appId = appId;
    startPreviewHeartbeat(token, generation);
    // The key and id determine the port, so a service opened again tends to keep its origin and
    // with it the data its pages stored.
    const ports = await Promise.all(services.map(({ id }) => steadyPort(`${context.key} ${id}`)));
    checkGeneration(generation);
    for (const [index, service] of services.entries()) service.launchPort = ports[index];
    const backend = services.find(({ kind }) => kind === 'backend');
    // Set before any launch, because the services start concurrently and a frontend needs the
    // backend's port in its launch settings.
    if (backend) for (const service of services) service.backendTargetPort = backend.launchPort;

    // One failed service does not cancel the others. The start as a whole fails only if no page is
    // running afterwards.
    const results = await Promise.allSettled(services.map(service => ensurePreviewService(service, token, appId, generation)));
    const failures = results.flatMap((result, index) =>
      result.status === 'rejected' ? [`${services[index].label}：${reasonOf(result.reason)}`] : [],
    );
    const [first] = runningPreviewServices(context);
    if (!first) throw new Error(failures.join('；') || '没有前端应用启动成功');
    return { failures, firstUrl: first.url };
  }

  async function ensurePreviewService(
    service: PreviewService,
    token = '',
    appId = '',
    generation = context.startupGeneration,
  ): Promise<string> {
    checkGeneration(generation);
    // Reuse returns the address even while the server is still being checked, so it does not prove
    // that the server responds.
    if (service.process && service.url && service.token === token) return service.url;
    // The token is part of the server's environment: a new one needs a new process.
    if (service.process) release(service);
    checkManifest(service);

    const frontendPort = service.launchPort ?? (await freePort());
    // A backend has a single port, used for both values. A frontend with port 5301 and a backend
    // target of 5301 gets another free port for the target, since two servers cannot share one.
    let backendPort = service.kind === 'backend' ? frontendPort : (service.backendTargetPort ?? (await freePort()));
    if (service.kind === 'frontend' && backendPort === frontendPort) backendPort = await freePort();
    await portReleased(frontendPort); // the replaced process may still hold the port
    checkGeneration(generation);
    // The list can also be replaced without a new generation, and a service no longer in it would
    // not be found by a later stop.
    if (!context.services.includes(service)) throw new Error(cancelledStart);

    const launch = previewLaunchSpec(service, frontendPort, deps.loginShellEnvironment(), backendPort);
    const { command, args, preferredUrl } = launch;
    service.launchDiagnostics = { command, args: args.map(text => text.slice(0, 500)), preferredUrl, frontendPort, backendPort };
    const child = spawnService(service, launch, token, appId);
    // Must precede follow, which reads the token for masking and treats the child as current only
    // if it is the service's process.
    Object.assign(service, {
      process: child,
      port: frontendPort,
      backendPort,
      url: preferredUrl,
      token,
      error: '',
      startedAt: Date.now(),
      health: { status: 'checking' },
      federatedLogin: { status: 'not_attempted' },
    } satisfies Partial<PreviewService>);
    // Without a port here, follow ignores addresses in the output and keeps the preferred one.
    return follow(service, child, launch.detectUrlFromOutput ? frontendPort : undefined);
  }

  /** Starts in progress see the new generation and abort. */
  function stopPreview() {
    context.startupGeneration++;
    context.startupActive = false;
    stopPreviewHeartbeat();
    // Release the processes before the list is emptied, as it is the only way to reach them here.
    for (const service of context.services) if (service.process) release(service);
    Object.assign(context, { services: [], token: '', appId: '', credentialConfigured: false });
  }

  async function restartPreviewService(service: PreviewService) {
    // Releasing clears the process, so the next call cannot return early. The launch port stays,
    // which keeps the address, and the token comes from the context because the service's own is
    // cleared.
    release(service, { error: '' });
    appendLog({ level: 'info', source: 'dev-server', message: `正在重新启动${service.label}预览服务`, tabTitle: service.label });
    return ensurePreviewService(service, context.token, context.appId);
  }

  return { startPreviewServices, ensurePreviewService, restartPreviewService, stopPreview, hasSessionEnded };
}

function checkManifest({ cwd, label }: PreviewService) {
  const path = join(cwd, 'package.json');
  if (!existsSync(path)) throw new Error(`${label}缺少 package.json`);
  // A file that contains just null is valid JSON, hence the optional access below.
  const manifest = JSON.parse(readFileSync(path, 'utf8')) as { scripts?: { dev?: unknown } } | null;
  if (!manifest?.scripts?.dev) throw new Error(`${label}缺少 npm run dev 脚本`);
}
