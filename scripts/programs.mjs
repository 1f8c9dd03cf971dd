// Runs the start scripts' programs in their own process groups, reads their output, and stops them with their children.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { desktopCommand } from './runtime.mjs';
import { root } from './setup.mjs';

const stopTimeoutMs = 10_000;

/**
 * Runs a program. Its standard input and file descriptor 3 close when this process ends. `untilLine` waits for a line of its output, and
 * rejects with the last output if the program exits first.
 */
function startProgram(command, args, { env = process.env, cwd = root } = {}) {
  const ownGroup = process.platform !== 'win32';
  const child = spawn(command, args, { cwd, env, detached: ownGroup, stdio: ['pipe', 'pipe', 'pipe', 'pipe'] });
  const waiting = new Set();
  let output = '';
  const onOutput = data => {
    output = (output + data).slice(-20_000);
    for (const check of waiting) check();
  };
  child.stdout.setEncoding('utf8').on('data', onOutput);
  child.stderr.setEncoding('utf8').on('data', onOutput);
  const ended = new Promise(done => {
    child.once('error', error => {
      onOutput(error.message);
      done(1);
    });
    child.once('close', code => done(code ?? 1));
  });

  const signal = name => {
    try {
      if (ownGroup && child.pid) process.kill(-child.pid, name);
      else child.kill(name);
    } catch {
      // all its processes have exited
    }
  };
  return {
    child,
    ended,
    lastWords: () => output.trim(),
    untilLine(pattern) {
      return new Promise((done, fail) => {
        const check = () => {
          const match = pattern.exec(output);
          if (!match) return;
          waiting.delete(check);
          done(match);
        };
        waiting.add(check);
        check();
        void ended.then(code => fail(new Error(`The program ended with code ${code}:\n${output.trim()}`)));
      });
    },
    /** Asks the program, or the successor that it started, to exit; after a timeout the remaining processes are killed. */
    async stop() {
      if (child.exitCode === null && child.signalCode === null) child.kill('SIGTERM');
      else signal('SIGTERM');
      const timer = setTimeout(() => signal('SIGKILL'), stopTimeoutMs);
      await ended;
      clearTimeout(timer);
      signal('SIGKILL');
    },
  };
}

/**
 * Starts the development server on its default port (or PORT), or on a free one if that is in use. The port last used with this data folder
 * is tried first, because the product UI stores its sign-in per origin. `signIn` describes the account to use.
 */
export async function startDevelopmentServer({ data, env }) {
  const start = async port => {
    const program = startProgram(process.execPath, ['build/standins/server.js', '--while-stdin', '--data', data, '--port', port], { env });
    const [, origin] = await program.untilLine(/^(http:\/\/\S+)$/m);
    const [, account, password] = await program.untilLine(/^登录：(\S+)，密码 ([^；\s]+)/m);
    return { ...program, origin, signIn: `${account} / ${password}` };
  };
  const note = join(data, 'port');
  const last = existsSync(note) ? readFileSync(note, 'utf8').trim() : '';
  const inUse = error => {
    if (!error.message.includes('EADDRINUSE')) throw error;
  };
  const server =
    (!env.PORT && /^[1-9]\d{3,4}$/.test(last) && (await start(last).catch(inUse))) ||
    (await start(env.PORT || '5555').catch(inUse)) ||
    (await start('0'));
  mkdirSync(data, { recursive: true });
  writeFileSync(note, new URL(server.origin).port);
  return server;
}

/**
 * Starts the application. `usable` resolves when its window is usable, with the drawn desktop's address if there is one. `main` replaces
 * the main script.
 * @param {{ data: string, env: NodeJS.ProcessEnv, main?: string }} options
 */
export function startApplication({ data, env, main }) {
  const { command, args, env: own, viewer } = desktopCommand({ data, env, main });
  const program = startProgram(command, args, { env: { ...own, QIWU_DESKTOP_LIFELINE: '1' } });
  const usable = program
    .untilLine(/\[info\] 界面已就绪/)
    .then(() => (viewer && existsSync(viewer) ? linkTo(JSON.parse(readFileSync(viewer, 'utf8')).address) : undefined));
  usable.catch(() => {}); // callers that await `usable` still get the error
  return { ...program, usable };
}

/** The drawn desktop's address as a link that shows what the token is. */
function linkTo(address) {
  const { origin, pathname } = new URL(address);
  return `${origin}/?token=${pathname.slice(1, -1)}`;
}
