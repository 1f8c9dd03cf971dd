/*
 * Starts the development launcher as a real child process and checks its output, exit codes and
 * leftover processes. Each instance keeps its data below one temporary folder, whose path appears
 * in the command lines and so identifies the processes of these tests. The last test calls the
 * server's start function directly, without the launcher.
 */
import { execFileSync, spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { startDevelopmentServer } from '../scripts/programs.mjs';
import { removeFolder } from './support/removeFolder';

const folder = mkdtempSync(join(tmpdir(), 'start-'));
const started = new Set<ReturnType<typeof npmStart>>();
// Waits for each launcher to exit before the folder that it uses is removed; one that has ended
// already passes at once.
afterAll(async () => {
  for (const { child, exited } of started) {
    child.kill('SIGTERM');
    await exited;
  }
  await removeFolder(folder);
});

/**
 * `ww` keeps `ps` from cutting long command lines, which could lose the folder's path.
 */
const processes = () =>
  execFileSync('ps', ['axww', '-o', 'pid=,args='], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(folder));

function npmStart(name: string, port: number) {
  const child = spawn(process.execPath, ['scripts/start.mjs', '--data', join(folder, name)], {
    env: { ...process.env, QIWU_TEST_ELECTRON: '', QIWU_DESKTOP: 'drawn', PORT: String(port) },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', text => (output += text));
  const exited = new Promise<number | null>(done => child.once('exit', done));
  const start = { child, exited, output: () => output };
  started.add(start);
  return start;
}

/** Returns a free port below those that the system hands out: another test would be given one of them before this one uses it. */
async function freePort(): Promise<number> {
  const port = randomInt(20_000, 32_768);
  const server = createServer().listen(port, '127.0.0.1');
  // `once` rejects if the server emits `error`, as it does for a port in use; another port is then
  // drawn.
  const isFree = await once(server, 'listening').then(
    () => true,
    () => false,
  );
  server.close();
  return isFree ? port : freePort();
}

test('two instances start side by side, a third start finds the first, and nothing outlives them', async () => {
  const port = await freePort();
  // Both get the same port on purpose, so one of them has to move to another.
  const [one, two] = [npmStart('one', port), npmStart('two', port)];
  // The groups are desktop, server and data folder, so index 2 of a match is the server's address.
  const lines = /^Desktop +(http\S+)\nServer +(http\S+)\nOperator +http\S+\nSign in +\S+ \/ \S+\nData +(\S+)\nReady in [\d.]+ s$/m;
  for (const start of [one, two]) await expect.poll(start.output, { timeout: 110_000 }).toMatch(lines);
  const [desktop, server, data] = lines.exec(one.output())!.slice(1);
  expect(lines.exec(two.output())![2]).not.toBe(server);
  expect(data).toBe(join(folder, 'one'));
  expect([(await fetch(desktop)).status, (await fetch(server)).status]).toEqual([200, 200]);

  const again = npmStart('one', port);
  expect(await again.exited).toBe(0);
  // Polled because a process's `exit` event can come before its last output has been read.
  await expect.poll(again.output).toContain(`Already running:\nDesktop   ${desktop}`);

  one.child.kill('SIGINT');
  // Started while the first may still be quitting: it must get ready itself instead of reporting
  // an instance that is about to vanish.
  const next = npmStart('one', port);
  expect(await one.exited).toBe(0);
  await expect.poll(next.output, { timeout: 110_000 }).toMatch(lines);
  next.child.kill('SIGINT');
  expect(await next.exited).toBe(0);
  // Kills the desktop process itself, not its launcher, which must notice and exit with 1.
  const { pid } = JSON.parse(readFileSync(join(folder, 'two/desktop.json'), 'utf8'));
  process.kill(pid, 'SIGKILL');
  expect(await two.exited).toBe(1);
  await expect.poll(processes).toEqual([]);
});

test('the application exits when its development server dies', async () => {
  const start = npmStart('alone', await freePort());
  await expect.poll(start.output, { timeout: 110_000 }).toContain('Ready in');
  const server = processes().find(line => line.includes('server.js') && line.includes(join(folder, 'alone')));
  // `ps` puts the pid first, and `parseInt` skips leading spaces and stops after the digits: `
  // 4711 node …` gives 4711.
  process.kill(Number.parseInt(server ?? '', 10), 'SIGKILL');
  expect(await start.exited).toBe(1);
  await expect.poll(start.output).toContain('The development server has ended');
  await expect.poll(processes).toEqual([]);
});

test('the development server restarts on the port saved for its folder, so the sign-in is kept', async () => {
  const data = join(folder, 'server');
  // Clears any `PORT` of the surrounding environment, leaving the saved file to decide.
  const env = { ...process.env, PORT: undefined };
  mkdirSync(data);
  writeFileSync(join(data, 'port'), String(await freePort()));
  const origins: string[] = [];
  for (let start = 0; start < 2; start++) {
    const server = await startDevelopmentServer({ data, env });
    origins.push(server.origin);
    // The port must be released before the next round can take it again.
    await server.stop();
  }
  expect(origins[1]).toBe(origins[0]);
  expect(readFileSync(join(data, 'port'), 'utf8')).toBe(new URL(origins[0]).port);
  expect(origins[0]).not.toContain(':5555');
});
