// `npm run start:watch`: the application in development mode, built and started again when its source changes.

import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildChanged, fingerprint } from './buildChanged.mjs';
import { prepareStart } from './prepareStart.mjs';
import { desktopCommand } from './runtime.mjs';
import { root } from './setup.mjs';

const pollMs = 500;
const settleMs = 250;
const entries = ['main.ts', 'package.json'];
const folders = ['src', 'common', 'pages', 'tendril'];

/** Whether a change to this file, given relative to the root, requires a restart. */
export function shouldRestartApp(relativePath) {
  const path = relativePath.replaceAll('\\', '/');
  if (path.split('/').includes('node_modules') || /\.test\.tsx?$/.test(path)) return false;
  return entries.includes(path) || (folders.some(folder => path.startsWith(`${folder}/`)) && /\.(tsx?|html|css)$/.test(path));
}

/** Changes whenever a file of the application does. */
const sourceFingerprint = () => [...entries, ...folders].map(path => fingerprint(path, shouldRestartApp)).join('|');

/** Chooses the drawn desktop's address, which stays the same across restarts. */
async function choosePlace() {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = /** @type {import('node:net').AddressInfo} */ (server.address());
  server.close();
  return { QIWU_DESK_PORT: String(port), QIWU_DESK_TOKEN: randomBytes(16).toString('hex') };
}

/** Runs the application until `stop` is called; each change builds it and starts it again. */
async function runAppDev({ data = join(root, '.data/dev') } = {}) {
  const place = await choosePlace();
  let known = sourceFingerprint();
  let application;
  let restarting = false;
  let stopping = false;
  let settle;

  function start() {
    const { command, args, env, viewer } = desktopCommand({ data: resolve(data), env: { ...process.env, ...place, QIWU_APP_DEV: '1' } });
    if (viewer) console.log(`[dev] 桌面：http://127.0.0.1:${place.QIWU_DESK_PORT}/?token=${place.QIWU_DESK_TOKEN}`);
    application = spawn(command, args, { cwd: root, env, stdio: 'inherit' });
    application.once('error', error => {
      console.error(`[dev] electron 启动失败：${error.message}`);
      process.exitCode = 1;
    });
    application.once('exit', (code, signal) => {
      application = undefined;
      if (stopping) process.exitCode = 0;
      else if (restarting) start();
      else {
        console.log(`[dev] electron 已退出（code=${code ?? 1}, signal=${signal ?? 'none'}）`);
        process.exitCode = code ?? 1;
      }
      restarting = false;
    });
  }

  async function restart() {
    if (stopping) return;
    try {
      await buildChanged({ ui: false });
    } catch {
      return console.error('[dev] 构建失败，应用保持原样'); // the bundler has printed the error
    }
    if (stopping) return;
    console.log('[dev] 主进程代码已变更，重启 electron：主进程文件');
    if (!application) return start();
    restarting = true;
    application.kill('SIGTERM');
  }

  const polling = setInterval(() => {
    try {
      const now = sourceFingerprint();
      if (now === known) return;
      known = now;
      clearTimeout(settle);
      settle = setTimeout(restart, settleMs);
    } catch (error) {
      console.error(`[dev] 检查主进程文件变更失败：${error.message}`);
    }
  }, pollMs);
  start();

  return {
    stop() {
      if (stopping) return;
      stopping = true;
      clearTimeout(settle);
      clearInterval(polling);
      application?.kill('SIGTERM');
    },
  };
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await prepareStart();
  await buildChanged({ ui: false });
  const runner = await runAppDev();
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, runner.stop);
}
