/*
 * Finds the bundled Python program and runs one script per process with it. The request goes to
 * the process as one line of JSON on its standard input, and the reply is read as JSON from its
 * standard output once the process has closed. Timeout, abort, too much output and a failed start
 * all reject the same promise, and the first to settle it wins. Cleaning up afterwards kills a
 * process that is still running.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { type PythonLaunch, portablePythonLaunch, type SidecarPlace } from '../../engine';
import { appRoot } from '../../paths';
import { programLaunch } from '../../programLaunch';

const maxBytes = 2 * 1024 * 1024;

interface PythonRequest {
  code: string;
  input?: unknown;
  vars: Record<string, unknown>;
  fileName: string;
}
interface PythonReply {
  ok: true;
  result?: unknown;
  logs?: string;
}

/** The program that runs workflow scripts; never the system's own Python. Throws a user-facing error if it is unavailable. */
export function resolveRunner({
  platform = process.platform,
  arch = process.arch,
  resourcesPath = process.resourcesPath,
  sourceRoot = appRoot,
  override = process.env.QIWU_WORKFLOW_PYTHON_BIN,
  isPackaged = app.isPackaged,
}: SidecarPlace = {}): PythonLaunch {
  // An override wins over every other place, and isn't checked for existence here; a wrong path
  // fails when the process starts.
  if (override) return programLaunch({ cmd: override, args: [] }, { platform });
  const isWindows = platform === 'win32';
  const executable = isWindows ? 'workflow-python-runner.exe' : 'workflow-python-runner';
  // The application's resources come before the source tree. Each folder is tried for a portable
  // runtime first, and only then for a single executable.
  const bins = [...(resourcesPath ? [join(resourcesPath, 'bin')] : []), join(sourceRoot, 'bin', `${platform}-${arch}`)];
  for (const bin of bins) {
    const launch = portablePythonLaunch(bin, 'workflow', platform);
    if (launch) return launch;
  }
  const built = bins.map(bin => join(bin, executable)).find(existsSync);
  if (built) return { cmd: built, args: [] };
  // A packaged application stops here, so it never reaches the interpreter of the development
  // environment below.
  if (isPackaged) throw new Error(`当前客户端缺少 Python 工作流组件（${executable}），请升级客户端`);

  const interpreter = join(sourceRoot, 'sidecar/.venv', isWindows ? 'Scripts/python.exe' : 'bin/python');
  const script = join(sourceRoot, 'sidecar/workflow_python_runner.py');
  if (existsSync(interpreter) && existsSync(script)) return { cmd: interpreter, args: [script] };
  throw new Error('开发环境缺少内置 Python 工作流组件，请运行 sidecar/build-workflow-python-runner.sh');
}

/** Runs the Python of workflow scripts, each in a process of its own that never outlives the call. */
export function createWorkflowPythonRunner(place?: SidecarPlace) {
  return {
    async run(payload: PythonRequest, options: { timeoutMs?: unknown; signal?: AbortSignal } = {}): Promise<PythonReply> {
      const { signal } = options;
      // A signal that is already aborted fires no further event, so the listener below would miss
      // it.
      if (signal?.aborted) throw new Error('Python 脚本已停止');
      const { cmd, args } = resolveRunner(place);
      // Without a usable number the limit is 5 seconds; 1 becomes 100, and 90,000 becomes 60,000.
      const limitMs = Math.min(60_000, Math.max(100, Number(options.timeoutMs) || 5000));
      const child = spawn(cmd, args, { windowsHide: true, stdio: 'pipe' });
      let timer: NodeJS.Timeout | undefined;
      let onStop = () => {};
      try {
        return await new Promise((resolve, reject) => {
          const fail = (message: string) => reject(new Error(message));
          timer = setTimeout(() => fail(`Python 脚本执行超过 ${limitMs}ms，已停止`), limitMs);
          onStop = () => fail('Python 脚本已停止');
          signal?.addEventListener('abort', onStop, { once: true });
          follow(child, fail, (...end) => {
            try {
              resolve(readReply(...end));
            } catch (error) {
              reject(error);
            }
          });
          child.stdin.on('error', () => {}); // a script that doesn't read its input can still return a result
          child.stdin.end(`${JSON.stringify(payload)}\n`);
        });
      } finally {
        clearTimeout(timer);
        signal?.removeEventListener('abort', onStop);
        // Both are null only while the process hasn't ended. This runs after a timeout, an abort
        // or too much output, where rejecting the promise alone would leave the script running.
        if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL');
      }
    },
  };
}
export type WorkflowPythonRunner = ReturnType<typeof createWorkflowPythonRunner>;

/**
 * Collects what the process writes and hands it over at its end. It listens to `close` rather than
 * `exit`, because output can still arrive after the exit.
 */
function follow(
  child: ChildProcess,
  fail: (message: string) => void,
  onEnd: (output: string, errors: string, code: number | null) => void,
) {
  const output: Buffer[] = [];
  let size = 0;
  let errors = Buffer.alloc(0);
  child.stdout?.on('data', (piece: Buffer) => {
    size += piece.length;
    // Too much output is an error, since JSON that was cut off couldn't be read.
    if (size > maxBytes) fail('Python 脚本输出超过 2MB 限制');
    else output.push(piece);
  });
  child.stderr?.on('data', (piece: Buffer) => {
    // Error output is cut instead, keeping the last 2 MB: a Python traceback has its message at
    // the end.
    errors = Buffer.concat([errors, piece]).subarray(-maxBytes);
  });
  child.on('error', (error: NodeJS.ErrnoException) =>
    fail(error.code === 'ENOENT' ? '内置 Python 工作流组件不存在，请重建组件或更新客户端' : error.message),
  );
  child.on('close', code => onEnd(Buffer.concat(output).toString('utf8').trim(), errors.toString('utf8').trim(), code));
}

/**
 * Accepts a reply only if the exit code is 0 and `ok` is true. Empty output is read as `{}`, so it
 * fails the second check with a more useful message than a JSON error would give.
 */
function readReply(output: string, errors: string, code: number | null): PythonReply {
  let reply: Partial<PythonReply> & { error?: string };
  try {
    reply = JSON.parse(output || '{}') ?? {};
  } catch {
    throw new Error(`Python 组件返回内容无效${errors && `：${errors.slice(-500)}`}`);
  }
  // The script's own error comes first, then the error output, then the bare exit code.
  if (code !== 0 || reply.ok !== true) throw new Error(reply.error || errors || `Python 组件退出码 ${code}`);
  return reply as PythonReply;
}
