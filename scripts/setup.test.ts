/*
 * Checks two parts of the set-up script: how it reads path arguments, and how it reacts when
 * `apt-get` fails. The second part runs the real function in a child process whose search path
 * holds only a temporary folder with a fake `apt-get`, so nothing is installed on the machine.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pathFromRoot } from './setup.mjs';

test.each([
  [join('.', 'src', 'engine'), 'src/engine'],
  ['./src/engine/', 'src/engine'],
  ['src/engine/index.ts', 'src/engine/index.ts'],
  ['a \\w+ of a name', 'a \\w+ of a name'],
])('the argument %s is taken as %s', (typed, taken) => expect(pathFromRoot(typed)).toBe(taken));

test.runIf(process.platform === 'linux').each([
  ['waits while another installation holds the lock', 'E: Could not get lock /var/lib/dpkg/lock-frontend. It is held by process 7', 0, 4],
  ['ends with the reason of any other failure', 'E: Unable to locate package git', 1, 1],
])('the set-up of system packages %s', (_what, reason, status, calls) => {
  // This folder is the child's whole `PATH`. As it holds only `sh` and `apt-get`, `git` and
  // `python3` count as missing and an installation is attempted.
  const folder = mkdtempSync(join(tmpdir(), 'setup-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  symlinkSync('/bin/sh', join(folder, 'sh'));
  const [apt, log] = [join(folder, 'apt-get'), join(folder, 'calls')];
  // fails twice, and then installs
  writeFileSync(log, '');
  // Each call adds a line to the log and fails while there are fewer than three. With a held lock,
  // `update` fails twice, then `update` and `install` succeed: four calls. Any other failure isn't
  // repeated: one call.
  writeFileSync(
    apt,
    `#!/bin/sh\necho "$1" >> '${log}'\ncount=0\nwhile read -r _; do count=$((count + 1)); done < '${log}'\n` +
      `if [ $count -lt 3 ]; then echo '${reason}' >&2; exit 100; fi\n`,
  );
  chmodSync(apt, 0o755);
  // Pretends to be the administrator; otherwise the function would only print the command to run
  // and exit.
  const script = `process.getuid = () => 0; (await import('./scripts/setup.mjs')).installSystemPackages('electron')`;
  const result = spawnSync(process.execPath, ['--input-type=module', '-e', script], { env: { PATH: folder }, encoding: 'utf8' });
  expect([result.status, readFileSync(log, 'utf8').trim().split('\n').length]).toEqual([status, calls]);
  if (status) expect(result.stderr).toContain(reason);
});
