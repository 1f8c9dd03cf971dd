import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { isGroupRunning } from '../tests/support/processes';

test('when the application is killed, a process that ignores the soft signal ends too, with its children', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'private-'));
  const application = `import { spawn } from 'node:child_process';
    import { guardProcess } from './guardProcess';
    const child = spawn('/bin/sh', ['-c', 'trap "" TERM; sleep 600 & wait'], { detached: true, stdio: 'ignore' });
    guardProcess(child, ${JSON.stringify(folder)});
    console.log(child.pid);`;
  const stdin = { contents: application, resolveDir: import.meta.dirname };
  const { outputFiles } = await build({ stdin, bundle: true, platform: 'node', write: false });
  const running = spawn(process.execPath, ['-e', outputFiles[0].text], { stdio: ['ignore', 'pipe', 'inherit'] });
  const group = Number((await once(running.stdout, 'data'))[0]);
  expect([isGroupRunning(group), existsSync(folder)]).toEqual([true, true]);
  running.kill('SIGKILL');
  await expect.poll(() => [isGroupRunning(group), existsSync(folder)]).toEqual([false, false]);
});
