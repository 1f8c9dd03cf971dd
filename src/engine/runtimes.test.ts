/*
 * Checks how the bundled Node.js, Git, Python and engine are found and which command, arguments
 * and variables result. Platform, architecture and folders are passed in, and the runtimes are
 * empty files in a temporary folder, so the expectations concern launch descriptions and not
 * running programs. Several tests add files halfway through to move from one case to the next, so
 * the order of their statements matters.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { portablePythonLaunch } from './bundledPythonRuntime';
import { gitLaunch } from './gitToolchain';
import { bundledNodeEnvironment, resolveNpmLaunch } from './nodeToolchain';
import { resolveZaruBin } from './zaruBin';

let folder: string;
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'runtimes-test-'))));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Paths are relative to the current test's folder. The files are empty, so a test can show that a
 * lookup finds a file but not that its content is usable.
 */
function put(...files: string[]) {
  for (const file of files) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), '');
  }
}
const npmScript = 'node_modules/npm/bin/npm-cli.js';
const npmMissing = '桌面端 Node.js/npm 运行环境缺失或不完整，请更新或重新安装桌面端后重试';
/**
 * A function and not a constant, because folder gets its value only in beforeEach; join would
 * throw on undefined while the module loads.
 */
const at = (platform: string) => ({ platform, arch: 'arm64', resourcesPath: join(folder, 'resources'), sourceRoot: join(folder, 'app') });

test('the bundled Node.js runs npm, comes first in the search path and does not change the caller’s variables', () => {
  const environment = { PATH: '/usr/bin:/bin', PORT: '53123' };
  put('app/bin/darwin-arm64/node-runtime/bin/node', `app/bin/darwin-arm64/node-runtime/lib/${npmScript}`);
  const development = join(folder, 'app/bin/darwin-arm64/node-runtime/bin');
  expect(bundledNodeEnvironment(environment, at('darwin')).PATH).toBe(`${development}:/usr/bin:/bin`);

  // Both trees exist from here on, and the expected paths show that the installed one wins.
  put('resources/bin/node-runtime/bin/node', `resources/bin/node-runtime/lib/${npmScript}`);
  const root = join(folder, 'resources/bin/node-runtime');
  expect(resolveNpmLaunch(['run', 'dev'], environment, at('darwin'))).toEqual({
    command: join(root, 'bin/node'),
    args: [join(root, 'lib', npmScript), 'run', 'dev'],
    env: { PATH: `${join(root, 'bin')}:/usr/bin:/bin`, PORT: '53123' },
  });
  expect(environment.PATH).toBe('/usr/bin:/bin');
});

test('Windows ends up with one path variable, whatever its spellings were', () => {
  put('resources/bin/node-runtime/node.exe', `resources/bin/node-runtime/${npmScript}`);
  // Both values survive in the order of their keys, joined by a semicolon because the platform
  // passed in is win32.
  const { env } = resolveNpmLaunch([], { Path: 'C:\\Windows', PATH: 'D:\\tools' }, at('win32'));
  expect(env).toEqual({ PATH: `${join(folder, 'resources/bin/node-runtime')};C:\\Windows;D:\\tools` });
});

test('without a bundled Node.js the search path is used, and an empty path fails before anything starts', () => {
  expect(() => resolveNpmLaunch([], { PATH: '' }, at('linux'))).toThrow(npmMissing);
  put('a/node', 'b/npm');
  const [a, b] = [join(folder, 'a'), join(folder, 'b')];
  // npm is found in b, while node lies in a. The folder of node goes in front, so 'b:a' becomes
  // 'a:b:a', with the old entries left as they were.
  const launch = resolveNpmLaunch(['ci'], { PATH: `${b}:${a}` }, at('linux'));
  expect(launch).toEqual({ command: join(b, 'npm'), args: ['ci'], env: { PATH: `${a}:${b}:${a}` } });
});

test('an installed application uses only its own Git, which never asks on a terminal', () => {
  // Outside a packaged application a missing Git falls back to the bare command name; the same
  // lookup throws once isPackaged is true.
  expect(gitLaunch({}, at('win32'))).toEqual({ command: 'git', env: { GIT_TERMINAL_PROMPT: '0' } });
  expect(() => gitLaunch({}, { ...at('win32'), isPackaged: true })).toThrow('桌面端 Git 组件缺失，请更新或重新安装桌面端');
  put('resources/bin/git-runtime/cmd/git.exe', 'resources/bin/git-runtime/clangarm64/libexec/git-core/git');
  const root = join(folder, 'resources/bin/git-runtime');
  expect(gitLaunch({ Path: 'C:\\' }, { ...at('win32'), isPackaged: true })).toEqual({
    command: join(root, 'cmd/git.exe'),
    env: { PATH: `${join(root, 'cmd')};C:\\`, GIT_EXEC_PATH: join(root, 'clangarm64/libexec/git-core'), GIT_TERMINAL_PROMPT: '0' },
  });
});

test('Python is absent, damaged or ready', () => {
  expect(portablePythonLaunch(folder, 'scrape', 'darwin')).toBeNull();
  put('python-runtime/python/bin/python3.11');
  expect(() => portablePythonLaunch(folder, 'scrape', 'darwin')).toThrow('内置 Python 运行环境不完整，请重新准备组件或更新客户端');
  // With the interpreter alone the launch threw; adding these two files is enough to make it
  // succeed.
  put('python-runtime/workflow_python_runner.py', 'python-runtime/.qiwu-python-runtime.json');
  const root = join(folder, 'python-runtime');
  expect(portablePythonLaunch(folder, 'workflow', 'darwin')).toEqual({
    cmd: join(root, 'python/bin/python3.11'),
    args: ['-I', join(root, 'workflow_python_runner.py')],
  });
});

test.each([
  ['the configured path, unseen', { configured: '/x/zaru' }, '/x/zaru'],
  ['the installed one', { exists: () => true }, '/r/bin/zaru.exe'],
  ['that of the checkout', { exists: (file: string) => file.startsWith('/s') }, '/s/bin/win32-x64/zaru.exe'],
  ['the bare name', { exists: () => false }, 'zaru.exe'],
])('the engine is %s', (_behaviour, options, expected) => {
  // The case's options are added to the fixed ones. In the third case exists accepts just paths
  // under '/s', so the installed '/r' is passed over.
  expect(resolveZaruBin({ platform: 'win32', arch: 'x64', resourcesPath: '/r', sourceRoot: '/s', ...options })).toBe(expected);
});
