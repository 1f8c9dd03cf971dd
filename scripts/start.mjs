// `npm start`: set-up, build of what changed, development server, application. Ctrl+C ends it all.
// `-- --data <folder>` keeps everything in that folder, so that several instances run side by side.
import { accessSync, constants, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { prepareStart } from './prepareStart.mjs';
import { root } from './setup.mjs';

const started = Date.now();
const at = process.argv.indexOf('--data');
if (at > 0 && !process.argv[at + 1]) {
  console.error('Usage: npm start -- --data <folder>');
  process.exit(1);
}
const data = resolve(at > 0 ? process.argv[at + 1] : join(root, '.data'));
const note = join(data, 'running.json');

await prepareStart();
const externalServer = process.env.QIWU_API_DEV;
const { buildChanged, buildUiFor } = await import('./buildChanged.mjs');
const { startApplication, startDevelopmentServer } = await import('./programs.mjs');
await buildChanged({ ui: !externalServer });
try {
  mkdirSync(data, { recursive: true });
  accessSync(data, constants.W_OK);
} catch (error) {
  console.error(`The data folder can't be used: ${error.message}`);
  process.exit(1);
}

const running = await findRunning();
if (running) {
  // The second application hands over to the first one, which shows its window.
  await startApplication({ data, env: running.env }).ended;
  console.log(`Already running:\n${running.text}`);
  process.exit();
}

// An external server doesn't serve the product UI, so it is loaded from files.
const ui = join(data, 'ui');
if (externalServer && !process.env.QIWU_APP_DEV_URL) {
  await buildUiFor(externalServer, ui);
  process.env.QIWU_APP_DEV_URL = pathToFileURL(join(ui, 'index.html')).href;
}

const programs = [];
let ending;
/** Stops everything, once; the application first, since it uses the server. */
function end(code = 0) {
  ending ??= (async () => {
    try {
      writeFileSync(note, JSON.stringify({ pid: process.pid })); // makes a concurrent start wait for this shutdown
    } catch {
      // the disk is full, so a concurrent start won't wait
    }
    for (const program of programs.reverse()) await program.stop();
    rmSync(note, { force: true });
    process.exit(code);
  })();
  return ending;
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => void end());

try {
  const env = { ...process.env };
  let server;
  if (!env.QIWU_API_DEV) {
    server = await startDevelopmentServer({ data: join(data, 'server'), env });
    programs.push(server);
    void server.ended.then(() => {
      if (ending) return;
      console.error(`The development server has ended:\n${server.lastWords()}`);
      void end(1);
    });
    env.QIWU_API_DEV = server.origin;
  }
  env.QIWU_APP_DEV_URL ||= `${server.origin}/`;
  const application = startApplication({ data, env });
  programs.push(application);
  void application.ended.then(code => {
    if (code && !ending) console.error(`The application has ended with code ${code}:\n${application.lastWords().slice(-2000)}`);
    if (code && !ending && env.QIWU_DESKTOP === 'electron') console.error('Set QIWU_DESKTOP=drawn to start without Electron.');
    return end(code);
  });
  const desktop = await application.usable;

  const text = [
    desktop && `Desktop   ${desktop.replace(/\/(\w+)\/$/, '/?token=$1')}`,
    `Server    ${env.QIWU_API_DEV}`,
    server && `Operator  ${server.origin}/operator`,
    server && `Sign in   ${server.signIn}`,
    `Data      ${data}`,
  ]
    .filter(Boolean)
    .join('\n');
  const { QIWU_API_DEV, QIWU_APP_DEV_URL } = env;
  writeFileSync(note, JSON.stringify({ pid: process.pid, text, env: { QIWU_API_DEV, QIWU_APP_DEV_URL } }), { mode: 0o600 });
  console.log(`${text}\nReady in ${((Date.now() - started) / 1000).toFixed(1)} s`);
} catch (error) {
  if (!ending) console.error(error.message);
  await end(1);
}

/** The note of an earlier start with the same folder, if it is still running. Waits for one that is shutting down. */
async function findRunning() {
  try {
    for (;;) {
      const { pid, text, env } = JSON.parse(readFileSync(note, 'utf8'));
      process.kill(pid, 0);
      if (text) {
        await fetch(env.QIWU_API_DEV);
        return { text, env: { ...process.env, ...env } };
      }
      await sleep(100);
    }
  } catch {
    return undefined; // none, or it was killed
  }
}
