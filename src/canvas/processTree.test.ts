/*
 * Runs the Windows variant of the process ender on a POSIX system, with a shell script standing in
 * for `taskkill`, and checks that a whole process group disappears.
 */
import { spawn } from 'node:child_process';
import { chmodSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isGroupRunning } from '../../tests/support/processes';
import { createProcessEnder } from './processTree';
import { createProject } from './testing/project';

test('on Windows, where a process tree is found only through its running root, no process is left', async () => {
  // `$2` is the process id after `/pid`. The `kill -0` makes the script fail once the root has
  // exited, as the real tool would.
  const folder = createProject({ taskkill: '#!/bin/sh\nkill -0 "$2" && kill -s KILL -- "-$2"' });
  chmodSync(join(folder, 'taskkill'), 0o755);
  const { PATH } = process.env;
  onTestFinished(() => void (process.env.PATH = PATH));
  process.env.PATH = folder + delimiter + PATH;

  // `detached` makes the shell the leader of a new group, so its `pid` is also the group's id and
  // covers the `sleep`.
  const { pid = 0 } = spawn('/bin/sh', ['-c', 'sleep 60 & wait'], { detached: true, stdio: 'ignore' });
  expect(isGroupRunning(pid)).toBe(true);
  createProcessEnder('win32').terminateProcessTree(pid);
  await expect.poll(() => isGroupRunning(pid)).toBe(false);
});
