/*
 * Tests how the desktop runtime is chosen and started, and how a browser is found, without
 * downloading anything. A small package in a temporary folder takes the place of Electron, with an
 * installer that succeeds, fails or hangs. Platform, environment and Node.js version are passed in
 * as options, so one computer can play several. The last test alone runs the real start script.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { programLaunch } from '../src/programLaunch';
import { findChromium } from '../standins/chromium';
import { chooseDesktop } from './desktop.mjs';
import { desktopCommand } from './runtime.mjs';

let folder: string;
// The package, its run counter and the note about a failed download all live in this folder, so a
// new one for each test keeps results from leaking into the next.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'desktop-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Bodies for install.js. The first leaves the two files by which the binary is found: path.txt and
 * the program it names under dist. The second prints an error line followed by an indented stack
 * line, of which only the first should become the reason. The third keeps its process alive until
 * it is killed.
 */
const installers = {
  works: `fs.mkdirSync(__dirname + '/dist'); fs.writeFileSync(__dirname + '/dist/app', ''); fs.writeFileSync(__dirname + '/path.txt', 'app')`,
  fails: `console.error('RequestError: no route\\n    at x'); process.exit(1)`,
  hangs: 'setInterval(() => {}, 1000)',
};

/** A package whose installer counts its runs. */
function packageThat(installer: keyof typeof installers) {
  const runs = join(folder, 'runs');
  writeFileSync(join(folder, 'package.json'), '{"version":"1.0.0"}');
  writeFileSync(
    join(folder, 'install.js'),
    `const fs = require('fs'); fs.appendFileSync(__dirname + '/runs', 'x'); ${installers[installer]}`,
  );
  const log = vi.fn();
  return {
    // The defaults lead to a download: win32 counts as having a screen, and 22.12.0 is just new
    // enough. An `env` in the options replaces the empty one entirely.
    choose: (options = {}) =>
      chooseDesktop({ env: {}, platform: 'win32', node: '22.12.0', folder, note: join(folder, 'note'), log, ...options }),
    // The installer appends one character for each run, so the file's length is the count; no file
    // means no run.
    runs: () => (existsSync(runs) ? readFileSync(runs, 'utf8').length : 0),
    logged: () => log.mock.calls.join('\n'),
  };
}

// The last column counts installer runs over both starts. It is 1 where the second start finds the
// installed binary, and 0 where the choice is made without the installer. Version 22.9.0 is older
// than 22.12 only when compared by number; as plain text it would pass.
test.each([
  ['macOS', { platform: 'darwin' }, 'electron', 1],
  ['Linux with a display', { platform: 'linux', env: { DISPLAY: ':0' } }, 'electron', 1],
  ['Linux without one', { platform: 'linux' }, 'drawn', 0],
  ['the setting', { env: { QIWU_DESKTOP: 'drawn' } }, 'drawn', 0],
  ['the Electron of the tests', { env: { QIWU_TEST_ELECTRON: '/electron' } }, 'electron', 0],
  ['a Node.js that is too old', { node: '22.9.0' }, 'drawn', 0],
])('two starts with %s', (_what, options, desktop, downloads) => {
  const { choose, runs } = packageThat('works');
  // The array is evaluated from left to right, so the runs are counted after both starts.
  expect([choose(options), choose(options), runs()]).toEqual([desktop, desktop, downloads]);
});

test('a failed download is explained and remembered, until the user or a new Node.js asks again', () => {
  const { choose, runs, logged } = packageThat('fails');
  expect([choose(), choose(), runs()]).toEqual(['drawn', 'drawn', 1]);
  // The second start takes the reason from the note without running the installer, yet still logs
  // it, hence two matches.
  expect(logged().match(/could not be downloaded: RequestError: no route\n/g)).toHaveLength(2);
  // The setting bypasses the note and makes run 2. The other Node.js version doesn't match the
  // attempt in the note and makes run 3.
  choose({ env: { QIWU_DESKTOP: 'electron' } });
  choose({ node: '24.0.0' });
  expect(runs()).toBe(3);
});

test('a download that never ends times out', () => {
  const { choose, logged } = packageThat('hangs');
  // The installer is killed after 300 ms, and the timeout is reported as the reason instead of an
  // error code.
  expect(choose({ limitMs: 300 })).toBe('drawn');
  expect(logged()).toContain('it took too long');
});

test('Electron is used only when it was chosen; it gets the data folder and, on macOS, the user’s keychain', () => {
  const start = (env: NodeJS.ProcessEnv) => desktopCommand({ data: folder, env, platform: 'darwin', binary: '/electron' });
  // Without the setting the command is Node.js itself, even though a binary is given.
  expect(start({}).command).toBe(process.execPath);
  const { command, args, env } = start({ QIWU_DESKTOP: 'electron' });
  expect([command, args[1]]).toEqual(['/electron', `--user-data-dir=${join(folder, 'electron')}`]);
  // HOME is a different folder here, in which the keychains are a link to the user's real ones.
  expect(readlinkSync(join(env.HOME!, 'Library/Keychains'))).toBe(join(homedir(), 'Library/Keychains'));
});

test('on Windows the search path is kept, and the stand-in programs start through their interpreters', () => {
  const { env } = desktopCommand({ data: folder, env: { Path: folder }, platform: 'win32' });
  // Windows spells the variable Path. The user's folder must stay first in it, and no second
  // variable named PATH may appear beside it.
  expect([env.Path?.split(';')[0], env.PATH]).toEqual([folder, undefined]);
  const launch = (cmd = '') => programLaunch({ cmd, args: ['--help'] }, { platform: 'win32', path: env.Path });
  expect(['zaru.exe', env.QIWU_SCRAPLING_BIN, env.QIWU_WORKFLOW_PYTHON_BIN].map(launch)).toEqual([
    { cmd: 'node', args: [expect.stringMatching(/bin.zaru$/), '--help'] },
    { cmd: 'node', args: [env.QIWU_SCRAPLING_BIN, '--help'] },
    { cmd: 'python', args: [env.QIWU_WORKFLOW_PYTHON_BIN, '--help'] },
  ]);
  // The same name now exists in the first folder of the search path, so it is started directly
  // instead of through Node.js.
  writeFileSync(join(folder, 'zaru.exe'), 'MZ');
  expect(launch('zaru.exe')).toEqual({ cmd: 'zaru.exe', args: ['--help'] });
});

test.each([
  ['win32', 'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe'],
  ['darwin', '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
  ['linux', '/usr/bin/microsoft-edge'],
])('on %s a browser is found in its usual place', (platform, place) => {
  const env = { PATH: '/bin:/usr/bin', 'ProgramFiles(x86)': 'C:\\Program Files (x86)' };
  // Only the expected path counts as runnable, so browsers installed on this computer don't affect
  // the result.
  expect(findChromium({ platform, env, canRun: path => path === place })).toBe(place);
  expect(() => findChromium({ platform, env, canRun: () => false })).toThrow('install Chromium, Chrome or Edge');
});

test('a start without a browser ends immediately, with a one-line message', () => {
  const env = { ...process.env, QIWU_DESKTOP: 'drawn', QIWU_CHROMIUM: join(folder, 'none') };
  const { status, stderr } = spawnSync(process.execPath, ['scripts/start.mjs', '--data', join(folder, 'data')], { env, encoding: 'utf8' });
  // The error output is compared as a whole, so a stack trace or an extra warning would fail the
  // test too.
  expect([status, stderr]).toEqual([1, `QIWU_CHROMIUM names no program: ${env.QIWU_CHROMIUM}\n`]);
});
