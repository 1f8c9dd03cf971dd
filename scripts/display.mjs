// An X display with a window manager, for native windows on a computer without a screen.
import { spawn } from 'node:child_process';
import { once } from 'node:events';

// The server ends when its input closes, however the process that started it has ended, and the window manager with the server.
const server = `
Xvfb -displayfd 1 -screen 0 "$0x24" -nolisten tcp 2> /dev/null & server=$!
cat > /dev/null
kill $server
wait $server`;

/** Resolves with the first line that a program prints. */
async function firstLine(child, name) {
  const ended = once(child, 'close').then(() => Promise.reject(new Error(`${name} ended at once`)));
  const [line] = await Promise.race([once(child.stdout, 'data'), ended]);
  return String(line).trim();
}

/** Starts a display. Its `name` is the value for the variable `DISPLAY`. */
export async function startWindowDisplay(size = '1440x900') {
  const display = spawn('sh', ['-c', server, size], { stdio: ['pipe', 'pipe', 'ignore'], detached: true });
  const name = `:${await firstLine(display, 'Xvfb')}`;
  const env = { ...process.env, DISPLAY: name };
  const manager = spawn('openbox', ['--startup', 'echo ready'], { env, stdio: ['ignore', 'pipe', 'ignore'], detached: true });
  await firstLine(manager, 'openbox');
  return {
    name,
    async close() {
      const ended = Promise.all([display, manager].map(child => child.exitCode ?? once(child, 'exit')));
      display.stdin.end();
      await ended;
    },
  };
}
