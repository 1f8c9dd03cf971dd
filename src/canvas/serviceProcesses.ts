import { type ChildProcess, spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import type { resolveNpmLaunch } from '../engine';
import { guardProcess } from '../guardProcess';
import type { Canvas } from './canvas';
import { type previewLaunchSpec, previewUrlFromOutput, statusOf } from './previewAddresses';
import type { PreviewService } from './previewServices';
import { createOutputReader } from './serviceOutput';
import { previewStartupError, reasonOf } from './startupError';

const pollMs = 350;
const requestLimitMs = 15_000;
const lastWordsMs = 200;
const keptOutput = 12_000;

interface Options {
  /** How long a server may take to start responding. */
  readyMs: number;
  resolveNpm: typeof resolveNpmLaunch;
}

/** Starts a development server's process, monitors it until it responds or exits, and stops it. */
export function createServiceProcesses({ deps, appendLog, pushState }: Canvas, { readyMs, resolveNpm }: Options) {
  const { log, httpBase, terminateProcessTree } = deps;

  /** Detaches the process from the service and ends it. */
  function release(service: PreviewService, values: Partial<PreviewService> = {}) {
    const pid = service.process?.pid;
    Object.assign(service, { process: undefined, port: undefined, backendPort: undefined, url: '', token: '' }, values);
    terminateProcessTree(pid);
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
        // the user still gets the error
      }
      throw error;
    }
    try {
      const server = spawn(npm.command, npm.args, {
        cwd: service.cwd,
        // npm's update notices would be counted as application errors
        env: { ...npm.env, npm_config_update_notifier: 'false', ...developmentVariables(httpBase(), token, appId) },
        stdio: ['ignore', 'pipe', 'pipe'],
        detached: process.platform !== 'win32', // its own process group, so that the whole tree can be ended
        windowsHide: true,
      });
      guardProcess(server);
      return server;
    } catch (error) {
      throw new Error(`无法启动 ${service.label}：${(error as Error).message}`);
    }
  }

  /** Resolves to the page's address once the server responds. */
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
        const how = signal ? `信号 ${signal}` : `退出码 ${code ?? 0}`;
        const fail = () => reject(new Error(`${label}启动进程提前退出（${how}）`));
        // Wait for the remaining output, which explains the exit. A leftover child can keep the pipes open indefinitely.
        child.once('close', fail);
        setTimeout(fail, lastWordsMs);
        if (!isReady || !isCurrent()) return;
        appendLog({ level: 'error', source: 'dev-server', message: `${label}已停止运行（${how}）`, tabTitle: label });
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

  return { spawnService, follow, release };
}

/** Any response except a server error counts as ready. */
async function waitForPreviewService(service: PreviewService, limitMs: number, stop: AbortSignal): Promise<string> {
  const deadline = AbortSignal.timeout(limitMs);
  const over = AbortSignal.any([deadline, stop]);
  while (!over.aborted) {
    const { url } = service;
    if (url && (await statusOf(url, AbortSignal.any([over, AbortSignal.timeout(requestLimitMs)]))) < 500) return url;
    await wait(pollMs, undefined, { signal: over }).catch(() => {}); // the loop checks for the abort
  }
  throw new Error('开发服务启动超时');
}

/** Variables through which an application in development reaches the platform; the first three have the same names after publishing. */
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
