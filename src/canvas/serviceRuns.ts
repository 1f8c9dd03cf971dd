import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { publicText, tellLostConnection } from '../code';
import { resolveNpmLaunch } from '../engine';
import { guardProcess } from '../guardProcess';
import type { Canvas } from './canvas';
import { runningPreviewServices } from './canvasContext';
import { freePort, portReleased } from './ports';
import { previewLaunchSpec, previewUrlFromOutput, statusOf } from './previewAddresses';
import type { PreviewService } from './previewServices';
import { createOutputReader } from './serviceOutput';
import { previewStartupError } from './startupError';

const cancelledStart = '预览启动已取消';

const heartbeatMs = 5 * 60_000;
const heartbeatLimitMs = 15_000;
const pollMs = 350;
const readyLimitMs = 60_000;
const requestLimitMs = 15_000;
const lastWordsMs = 200;
const keptOutput = 12_000;

export const reasonOf = (error: unknown) => publicText((error as Error)?.message ?? error);

export type ServiceRuns = ReturnType<typeof createServiceRuns>;

/** Starts, follows and ends the development servers of one canvas. */
export function createServiceRuns(
  { context, deps, appendLog, pushState }: Canvas,
  { readyMs = readyLimitMs, resolveNpm = resolveNpmLaunch } = {},
) {
  const { log, httpBase, terminateProcessTree } = deps;

  function checkGeneration(generation: number) {
    if (generation !== context.startupGeneration) throw new Error(cancelledStart);
  }

  /** Ends a process that is the service's no more. */
  function release(service: PreviewService, values: Partial<PreviewService> = {}) {
    const pid = service.process?.pid;
    Object.assign(service, { process: undefined, port: undefined, backendPort: undefined, url: '', token: '' }, values);
    terminateProcessTree(pid);
  }

  async function startPreviewServices(token = '', appId = '', generation = context.startupGeneration) {
    const services = [...context.services];
    context.token = token;
    context.appId = appId;
    startPreviewHeartbeat(token, generation);
    const ports = await Promise.all(services.map(freePort));
    checkGeneration(generation);
    for (const [index, service] of services.entries()) service.launchPort = ports[index];
    const backend = services.find(({ kind }) => kind === 'backend');
    if (backend) for (const service of services) service.backendTargetPort = backend.launchPort;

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
    if (service.process && service.url && service.token === token) return service.url;
    // The token is part of the server's environment: a new one needs a new process.
    if (service.process) release(service);
    checkManifest(service);

    const frontendPort = service.launchPort ?? (await freePort());
    let backendPort = service.kind === 'backend' ? frontendPort : (service.backendTargetPort ?? (await freePort()));
    if (service.kind === 'frontend' && backendPort === frontendPort) backendPort = await freePort();
    await portReleased(frontendPort); // by the process that this one replaces
    checkGeneration(generation);
    if (!context.services.includes(service)) throw new Error(cancelledStart);

    const launch = previewLaunchSpec(service, frontendPort, deps.loginShellEnvironment(), backendPort);
    const { command, args, preferredUrl } = launch;
    service.launchDiagnostics = { command, args: args.map(text => text.slice(0, 500)), preferredUrl, frontendPort, backendPort };
    const child = spawnService(service, launch, token, appId);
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
    return follow(service, child, launch.detectUrlFromOutput ? frontendPort : undefined);
  }

  function spawnService(service: PreviewService, launch: ReturnType<typeof previewLaunchSpec>, token: string, appId: string) {
    let npm: ReturnType<typeof resolveNpm>;
    try {
      npm = resolveNpm(launch.args, launch.env);
    } catch (error) {
      service.error = reasonOf(error);
      service.health = { status: 'failed', checkedAt: Date.now(), message: service.error };
      try {
        deps.reportFailure(error, 'code_preview_runtime');
      } catch {
        // the user hears of it all the same
      }
      throw error;
    }
    try {
      const server = spawn(npm.command, npm.args, {
        cwd: service.cwd,
        // npm's news of its own versions would count as the application's errors
        env: { ...npm.env, npm_config_update_notifier: 'false', ...developmentVariables(httpBase(), token, appId) },
        stdio: ['ignore', 'pipe', 'pipe'],
        detached: process.platform !== 'win32', // a group of its own, which can be ended as a whole
        windowsHide: true,
      });
      guardProcess(server);
      return server;
    } catch (error) {
      throw new Error(`无法启动 ${service.label}：${(error as Error).message}`);
    }
  }

  /** Resolves with the page's address once it answers. */
  async function follow(service: PreviewService, child: ChildProcess, detectFor?: number): Promise<string> {
    const { label, token } = service;
    const startedAt = Date.now();
    const isCurrent = () => service.process === child;
    const checked = () => ({ checkedAt: Date.now(), durationMs: Date.now() - startedAt });
    let isReady = false;
    let output = '';
    const takeOutput = (level: 'info' | 'error') => (text: string) => {
      output = `${output}\n${text}`.slice(-keptOutput);
      const found = detectFor && isCurrent() ? previewUrlFromOutput(output, detectFor) : '';
      if (found && found !== service.url) {
        service.url = found;
        pushState();
      }
      log(level, `[code-preview:${service.id}] ${text}`);
      appendLog({ level, source: 'dev-server', message: text, tabTitle: label });
    };
    for (const [stream, level] of [
      [child.stdout, 'info'],
      [child.stderr, 'error'],
    ] as const) {
      const reader = createOutputReader(token, takeOutput(level));
      stream?.on('data', reader.read).once('end', reader.end);
    }

    const ended = new Promise<never>((_, reject) => {
      child.once('error', error => reject(new Error(`无法启动 ${label}：${error.message}`)));
      child.once('exit', (code, signal) => {
        const fail = () => reject(new Error(`${label}启动进程提前退出（${signal ? `信号 ${signal}` : `退出码 ${code ?? 0}`}）`));
        // Its last words explain the end. A leftover child can keep the pipes open without end.
        child.once('close', fail);
        setTimeout(fail, lastWordsMs);
        if (!isReady || !isCurrent()) return;
        release(service, { health: { status: 'stopped', message: '预览进程已退出', ...checked() } });
        pushState();
      });
    });
    const waiting = new AbortController();
    try {
      const url = await Promise.race([waitForPreviewService(service, readyMs, waiting.signal), ended]);
      isReady = true;
      if (isCurrent()) service.health = { status: 'healthy', ...checked() };
      return url;
    } catch (error) {
      const sentence = previewStartupError((error as Error).message, output);
      if (isCurrent()) {
        release(service, { error: sentence, health: { status: 'failed', message: sentence, ...checked() } });
        pushState();
      }
      throw new Error(sentence);
    } finally {
      waiting.abort();
    }
  }

  /** Any answer but a server's failure will do: the application decides what it shows. */
  async function waitForPreviewService(service: PreviewService, limitMs = readyLimitMs, stop?: AbortSignal): Promise<string> {
    const deadline = AbortSignal.timeout(limitMs);
    const over = stop ? AbortSignal.any([deadline, stop]) : deadline;
    while (!over.aborted) {
      const { url } = service;
      if (url && (await statusOf(url, AbortSignal.any([over, AbortSignal.timeout(requestLimitMs)]))) < 500) return url;
      await wait(pollMs, undefined, { signal: over }).catch(() => {}); // the loop sees that it is over
    }
    throw new Error('开发服务启动超时');
  }

  function startPreviewHeartbeat(token: string, generation = context.startupGeneration) {
    stopPreviewHeartbeat();
    if (!token) return;
    const beat = () => void sendPreviewHeartbeat(token, generation);
    beat();
    context.heartbeatTimer = setInterval(beat, heartbeatMs).unref();
  }
  async function sendPreviewHeartbeat(token: string, generation = context.startupGeneration) {
    if (!token || generation !== context.startupGeneration || token !== context.token) return;
    try {
      const { ok, status } = await fetch(`${httpBase()}/api/code-runtime/development/heartbeat`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}` },
        signal: AbortSignal.timeout(heartbeatLimitMs),
      }).catch(tellLostConnection);
      if (!ok) throw new Error(`开发会话续期失败（${status}）`);
    } catch (error) {
      const message = '预览开发会话暂时无法续期；平台会继续重试，不影响当前页面使用';
      appendLog({ level: 'warning', source: 'app', message, detail: reasonOf(error) });
    }
  }
  function stopPreviewHeartbeat() {
    clearInterval(context.heartbeatTimer);
    context.heartbeatTimer = undefined;
  }

  /** Starts under way notice the new generation and start nothing more. */
  function stopPreview() {
    context.startupGeneration++;
    context.startupActive = false;
    stopPreviewHeartbeat();
    for (const service of context.services) if (service.process) release(service);
    Object.assign(context, { services: [], token: '', appId: '', credentialConfigured: false });
  }

  async function restartPreviewService(service: PreviewService) {
    release(service, { error: '' });
    appendLog({ level: 'info', source: 'dev-server', message: `正在重新启动${service.label}预览服务`, tabTitle: service.label });
    return ensurePreviewService(service, context.token, context.appId);
  }

  return { startPreviewServices, ensurePreviewService, restartPreviewService, stopPreview };
}

function checkManifest({ cwd, label }: PreviewService) {
  const path = join(cwd, 'package.json');
  if (!existsSync(path)) throw new Error(`${label}缺少 package.json`);
  const manifest = JSON.parse(readFileSync(path, 'utf8')) as { scripts?: { dev?: unknown } } | null;
  if (!manifest?.scripts?.dev) throw new Error(`${label}缺少 npm run dev 脚本`);
}

/** How an application reaches the platform while it is developed; the first three are named as where it is published. */
function developmentVariables(base: string, token: string, appId: string) {
  const development = `${base}/api/code-runtime/development`;
  const invoke = `${development}/invoke`;
  return {
    QIWU_RUNTIME_API_BASE_URL: development,
    QIWU_APP_ID: appId,
    QIWU_API_KEY: token,
    QIWU_CODE_API_URL: invoke,
    VITE_QIWU_CODE_API_URL: invoke,
    NEXT_PUBLIC_QIWU_CODE_API_URL: invoke,
    QIWU_CODE_DEV_TOKEN: token,
    VITE_QIWU_CODE_DEV_TOKEN: token,
    NEXT_PUBLIC_QIWU_CODE_DEV_TOKEN: token,
  };
}
