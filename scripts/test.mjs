// `npm test`: set-up, types, lint, build, every test. With arguments only the tests below those folders;
// with --watch they run again on every change.
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

const args = process.argv.slice(2);
const watch = args.includes('--watch');
const only = args.filter(argument => argument !== '--watch');

setUp();
const { buildChanged } = await import('./buildChanged.mjs');
const { check } = await import('./check.mjs');

const started = Date.now();
if (only.length === 0 && !(await check())) process.exit(1);
await buildChanged({ ui: only.length === 0 || only.some(path => path.startsWith('tests')) });

const home = join(root, '.cache/home');
mkdirSync(home, { recursive: true });
// What tests and the browsers they start leave behind goes with the run.
const temporary = mkdtempSync(join(tmpdir(), 'qiwu-test-'));
// A narrowed run leaves room for the work beside it.
const workers = only.length > 0 ? ['--maxWorkers=2'] : [];
const child = spawn(
  process.execPath,
  ['node_modules/vitest/vitest.mjs', watch ? 'watch' : 'run', '--passWithNoTests', ...workers, ...only],
  {
    cwd: root,
    stdio: 'inherit',
    env: {
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      TZ: 'Asia/Shanghai',
      TMPDIR: temporary,
      TEMP: temporary,
      TMP: temporary,
      VITE_CONFIG_NATIVE_IGNORE_WARNING: 'true',
    },
  },
);
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
child.on('close', code => {
  rmSync(temporary, { recursive: true, force: true, maxRetries: 5 });
  console.log(`Finished in ${Math.round((Date.now() - started) / 1000)} s`);
  process.exitCode = code ?? 1;
});
