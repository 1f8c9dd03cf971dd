// `npm run dev`: starts the development server, the product UI's own server and the application, each reloading on changes.
import { spawn, spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { prepareStart } from './prepareStart.mjs';
import { root } from './setup.mjs';

const uiAddress = process.env.QIWU_APP_DEV_URL || 'http://127.0.0.1:5560/';
const uiBudgetMs = 30_000;
const isWindows = process.platform === 'win32';

/** What the launcher starts, in this order. */
export function createDevProcessSpecs(rootDir, platform = process.platform) {
  // On Windows npm is a batch file, which is why the children are started through a shell there.
  const npm = platform === 'win32' ? 'npm.cmd' : 'npm';
  return [
    { name: 'ui', command: npm, args: ['run', 'dev'], cwd: join(rootDir, 'ui'), env: {} },
    { name: 'electron', command: npm, args: ['run', 'start:watch'], cwd: rootDir, env: { QIWU_APP_DEV: '1' } },
  ];
}

/** Resolves once the address responds with a success status. */
export async function waitForUiDevServer(url, timeoutMs = uiBudgetMs, isStopped = () => false) {
  const deadline = Date.now() + timeoutMs;
  // Each request may take only the time that is left, so one that hangs can't outlast the
  // deadline. After 10 of 30 seconds, the next gets 20.
  for (let leftMs = timeoutMs; leftMs > 0 && !isStopped(); leftMs = deadline - Date.now()) {
    const answer = await fetch(url, { signal: AbortSignal.timeout(leftMs) }).catch(() => undefined); // not listening yet
    if (answer?.ok) return;
    if (!isStopped()) await new Promise(done => setTimeout(done, 100));
  }
  // When stopped, the function returns without an error although nothing has answered, so the
  // caller must check for that before going on.
  if (!isStopped()) throw new Error(`UI 开发服务未在 ${timeoutMs}ms 内启动：${url}`);
}

/** npm doesn't forward signals to the processes that its shell started, so end them too. */
function endTree(child) {
  try {
    // A negative number addresses the whole process group, which exists because the child was
    // started detached.
    if (isWindows) spawnSync('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true });
    else process.kill(-child.pid, 'SIGTERM');
  } catch {
    // it has ended meanwhile
  }
}

async function runDev() {
  const children = new Set();
  let stopping = false;
  let server;

  // Only the first call counts: ending the children triggers their exit events, which must not
  // change the exit code. The process isn't forced to exit; it ends once nothing keeps it running.
  function stop(code) {
    if (stopping) return;
    stopping = true;
    process.exitCode = code;
    for (const child of children) endTree(child);
    void server?.stop();
  }
  function start({ name, command, args, cwd, env }) {
    // The environment is copied at this moment, so the server addresses must be in process.env
    // before a child starts.
    const child = spawn(command, args, { cwd, env: { ...process.env, ...env }, stdio: 'inherit', shell: isWindows, detached: !isWindows });
    children.add(child);
    child.once('error', error => {
      console.error(`[dev] ${name} 启动失败：${error.message}`);
      stop(1);
    });
    // If one program ends, the others are stopped too. A child ended by a signal has no code,
    // which counts as 1.
    child.once('exit', (code, signal) => {
      children.delete(child);
      if (stopping) return;
      console.log(`[dev] ${name} 已退出（code=${code ?? 1}, signal=${signal ?? 'none'}）`);
      stop(code ?? 1);
    });
  }
  // Detached children have a process group of their own and don't receive Ctrl+C from the
  // terminal, so it is passed on through stop.
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => stop(0));

  const [ui, application] = createDevProcessSpecs(root);
  try {
    // With an address already set, that server is used and none is started here.
    if (!process.env.QIWU_API_DEV) {
      const { startDevelopmentServer } = await import('./programs.mjs');
      const data = join(root, '.data/dev/server');
      mkdirSync(data, { recursive: true });
      server = await startDevelopmentServer({ data, env: process.env });
      process.env.QIWU_API_DEV = server.origin;
      console.log(`[dev] ${server.origin}，登录：${server.signIn}`);
    }
    // The UI's server proxies API requests to this address.
    process.env.QIWU_DEV_SERVER ??= process.env.QIWU_API_DEV;
    // A signal during the server's start finds `server` still undefined, so stop can't end it;
    // that is made up for here.
    if (stopping) return void server?.stop();
    start(ui);
    await waitForUiDevServer(uiAddress, uiBudgetMs, () => stopping);
    if (!stopping) start(application);
  } catch (error) {
    console.error(`[dev] ${error.message}`);
    stop(1);
  }
}

// Importing the module for its exported functions starts nothing.
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await prepareStart();
  const { buildChanged } = await import('./buildChanged.mjs');
  // The product UI comes from its own development server, so only the scripts are built.
  await buildChanged({ ui: false });
  await runDev();
}
