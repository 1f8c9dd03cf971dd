// `npm test`: set-up, types, lint, build, every test. With arguments only those folders are checked and tested;
// with --watch they run again on every change. The whole application is tested on Electron, and with QIWU_DESKTOP=drawn on the stand-in.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathFromRoot, root, setUp } from './setup.mjs';

const args = process.argv.slice(2);
const watch = args.includes('--watch');
const only = args.filter(argument => argument !== '--watch').map(pathFromRoot);

const needsApplication = only.length === 0 || only.some(path => path.startsWith('tests'));
const isDrawn = process.env.QIWU_DESKTOP === 'drawn';
setUp();
const electron = needsApplication && !isDrawn ? (await import('./testElectron.mjs')).prepareTestElectron() : undefined;
if (electron?.reason) console.log(`The whole application will be tested on the stand-in desktop: ${electron.reason}.`);
const { buildChanged } = await import('./buildChanged.mjs');
const { check } = await import('./check.mjs');

const started = Date.now();
if (only.length === 0 && !(await check())) process.exit(1);
// A run limited to some folders still runs its tests if the check fails, and fails at the end.
const checked = only.length === 0 || watch || check(only.filter(path => existsSync(join(root, path))));
await buildChanged({ ui: needsApplication });

const home = join(root, '.cache/home');
mkdirSync(home, { recursive: true });
// Temporary files of the tests and their browsers are removed after the run.
const temporary = mkdtempSync(join(tmpdir(), 'qiwu-test-'));
// A limited run leaves CPU for other work. The command-line option would not override the projects' own limits.
const workers = only.length > 0 ? { VITEST_MAX_WORKERS: '2', QIWU_TEST_LIMITED: '1' } : {};
// The slash keeps `ui/src/app` from also selecting `ui/src/applications`.
const selected = only.map(path => (statSync(join(root, path), { throwIfNoEntry: false })?.isDirectory() ? join(path, '/') : path));
// Vitest also finds a selected path inside another one, as `src` in `ui/src`.
const others = only.some(path => path.startsWith('src')) && !only.some(path => path.startsWith('ui')) ? ['--exclude=ui/**'] : [];
// A folder may have no tests; a path that doesn't exist is a mistake.
const mayBeEmpty = only.every(path => existsSync(join(root, path)));
const options = [watch ? 'watch' : 'run', ...(mayBeEmpty ? ['--passWithNoTests'] : []), ...others];
const child = spawn(process.execPath, ['node_modules/vitest/vitest.mjs', ...options, ...selected], {
  cwd: root,
  stdio: 'inherit',
  env: {
    ...process.env,
    ...workers,
    QIWU_TEST_ELECTRON: electron?.binary ?? '',
    HOME: home,
    USERPROFILE: home,
    TZ: 'Asia/Shanghai',
    // Building the UI sets this to production, in which React and MUI suppress their warnings.
    NODE_ENV: 'test',
    TMPDIR: temporary,
    TEMP: temporary,
    TMP: temporary,
    VITE_CONFIG_NATIVE_IGNORE_WARNING: 'true',
  },
});
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM'])) process.on(signal, () => child.kill(signal));
child.on('close', async code => {
  for (let tries = 50; tries > 0; tries--) {
    try {
      rmSync(temporary, { recursive: true, force: true });
      break;
    } catch {
      await sleep(100); // a browser that is still exiting may write there
    }
  }
  if (electron?.binary)
    console.log(`The whole application was tested on Electron ${electron.version}; files marked “drawn” ran on the stand-in desktop.`);
  else if (needsApplication)
    console.log(`The whole application was tested on the stand-in desktop${electron ? `: ${electron.reason}` : ''}.`);
  console.log(`Finished in ${Math.round((Date.now() - started) / 1000)} s`);
  process.exitCode = (await checked) ? (code ?? 1) : 1;
});
