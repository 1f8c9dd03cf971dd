import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { app } from 'electron';
import { type PythonLaunch, portablePythonLaunch, type SidecarPlace } from '../engine';
import { appRoot } from '../paths';
import { programLaunch } from '../programLaunch';

type Layout = 'portable' | 'onedir' | 'onefile';

const stopped = '抽取任务已停止';

/** The location of the extraction sidecar, or why it is missing; `source` is reported to the server. */
export function findSidecar({
  platform = process.platform,
  arch = process.arch,
  resourcesPath = process.resourcesPath,
  sourceRoot = appRoot,
  override = process.env.QIWU_SCRAPLING_BIN,
  isPackaged = app.isPackaged,
}: SidecarPlace = {}): { source: string; launch?: PythonLaunch; error?: string } {
  if (override) return { source: 'environment-override', launch: programLaunch({ cmd: override, args: [] }, { platform }) };
  const executable = platform === 'win32' ? 'scrapling-sidecar.exe' : 'scrapling-sidecar';
  const portable = (bin: string) => portablePythonLaunch(bin, 'scrape', platform);
  const frozen = (bin: string): [Layout, PythonLaunch] | undefined => {
    const places: [Layout, string][] = [
      ['onedir', join(bin, 'scrapling-sidecar-runtime', executable)],
      ['onefile', join(bin, executable)],
    ];
    const found = places.find(([, path]) => existsSync(path));
    return found && [found[0], { cmd: found[1], args: [] }];
  };
  const prefix = isPackaged ? 'bundled-sidecar' : 'development-sidecar';
  try {
    const shipped = join(resourcesPath ?? '', 'bin');
    const python = resourcesPath ? portable(shipped) : null;
    const [layout, launch] = (python ? ['portable' as const, python] : resourcesPath && frozen(shipped)) || [];
    if (launch) return { source: `bundled-sidecar-${layout}`, launch };
    if (isPackaged)
      return {
        source: 'bundled-sidecar-missing',
        error: `当前客户端未内置 Scrapling 抽取组件（缺少 ${join(shipped, 'scrapling-sidecar-runtime')}），请升级客户端`,
      };

    const prepared = join(sourceRoot, 'bin', `${platform}-${arch}`);
    const preparedPython = portable(prepared);
    if (preparedPython) return { source: 'development-bundled-sidecar-portable', launch: preparedPython };
    const interpreter = join(sourceRoot, 'sidecar/.venv', platform === 'win32' ? 'Scripts/python.exe' : 'bin/python');
    const script = join(sourceRoot, 'sidecar/scrapling_sidecar.py');
    if (existsSync(interpreter) && existsSync(script))
      return { source: 'development-venv-sidecar', launch: { cmd: interpreter, args: [script] } };
    const built = frozen(prepared);
    if (built) return { source: `development-bundled-sidecar-${built[0]}`, launch: built[1] };
    return { source: 'development-sidecar-missing', error: '开发环境缺少可用的 Scrapling sidecar；请构建内置二进制或安装 sidecar/.venv' };
  } catch (error) {
    return { source: `${prefix}-incomplete`, error: (error as Error).message };
  }
}

export interface SidecarJob {
  cdpUrl: string;
  targetUrl: string;
  payload: Record<string, unknown>;
}

/** Runs one sidecar process per job; `stopAll` ends those still running. */
export function createSidecarRuns(place?: SidecarPlace, killAfterMs = 1200) {
  const live = new Map<ChildProcess, NodeJS.Timeout | undefined>();

  function forget(child: ChildProcess) {
    clearTimeout(live.get(child));
    live.delete(child);
  }

  function terminate(child: ChildProcess): boolean {
    if (child.exitCode !== null || child.signalCode !== null || !child.kill('SIGTERM')) return false;
    // A repeated stop must not postpone the forced kill.
    if (!live.get(child)) live.set(child, setTimeout(() => child.kill('SIGKILL'), killAfterMs).unref());
    return true;
  }

  async function run(
    job: SidecarJob,
    { signal, timeoutMs, onProgress }: { signal?: AbortSignal; timeoutMs: number; onProgress(text: string): void },
  ): Promise<string> {
    const { launch, error } = findSidecar(place);
    if (!launch) throw new Error(error);
    if (signal?.aborted) throw new Error(stopped);
    let child: ChildProcess;
    try {
      child = spawn(launch.cmd, launch.args, { windowsHide: true, stdio: 'pipe' });
    } catch (failure) {
      throw new Error(`无法启动抽取组件：${(failure as Error).message}`);
    }
    live.set(child, undefined);
    let output = '';
    let errors = '';
    child.stdout?.setEncoding('utf8').on('data', piece => (output += piece));
    // Read whole lines, wherever the chunks are split.
    createInterface({ input: child.stderr! }).on('line', line => {
      errors += `${line}\n`;
      if (line.trim().startsWith('PROGRESS ')) onProgress(line.trim().slice(9));
    });
    const end = new AbortController();
    try {
      return await new Promise((resolve, reject) => {
        const fail = (message: string) => reject(new Error(message));
        const giveUp = (message: string) => {
          terminate(child);
          fail(message);
        };
        const timer = setTimeout(giveUp, timeoutMs, '抽取超时');
        end.signal.addEventListener('abort', () => clearTimeout(timer));
        signal?.addEventListener('abort', () => giveUp(stopped), { signal: end.signal });
        child.on('error', failure => {
          forget(child);
          fail(`抽取组件启动失败：${failure.message}`);
        });
        child.on('close', code => {
          forget(child);
          const reply = readReply(output);
          if (reply?.ok === true) resolve(typeof reply.data === 'string' ? reply.data : JSON.stringify(reply.data ?? null));
          else if (reply) fail(String(reply.error || '抽取失败'));
          else fail(`抽取组件异常退出（code=${code}）：${(errors || output).trim().slice(0, 400)}`);
        });
        child.stdin!.on('error', failure => fail(`写入抽取任务失败：${failure.message}`));
        child.stdin!.end(JSON.stringify(job));
      });
    } finally {
      end.abort();
    }
  }

  return { run, stopAll: () => [...live.keys()].filter(terminate).length };
}

function readReply(output: string): { ok: boolean; data?: unknown; error?: unknown } | undefined {
  try {
    const reply = JSON.parse(output.trim().split(/\r?\n/).at(-1) ?? '');
    return reply && typeof reply === 'object' ? reply : undefined;
  } catch {
    return undefined; // the process exited without a result
  }
}
