/*
 * Checks which files of a project are packed, which projects are refused, and what the finished
 * ZIP and its static server contain and do. Each test starts with an empty temporary folder in
 * `root`, fills it through `write` and runs the packaging functions on it. The last test also
 * starts the generated server as a child process from that folder, so the cleanup kills the
 * process before it removes the folder.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { packageNodeProject } from './codePackaging';
import { generatedDeploymentFiles } from './deploymentFiles';
import { inspectNodeProject } from './nodeProject';
import { collectProjectFiles, normalizedIncludePaths } from './projectFiles';

let root: string;
let server: ChildProcess | undefined;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'project-'));
});
afterEach(() => {
  server?.kill();
  server = undefined;
  rmSync(root, { recursive: true, force: true });
});

/**
 * Creates parent folders as needed and keeps what is already there, so a test can call it again to
 * add or overwrite single files.
 */
function write(files: Record<string, string>) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
}
/**
 * The smallest project with a manifest and a lock file; `more` adds further manifest fields, such
 * as dependencies.
 */
const project = (scripts: object, more: Record<string, unknown> = {}) => ({
  'package.json': JSON.stringify({ scripts, ...more }),
  'package-lock.json': '{}',
});
const collected = (includePaths?: string[]) => collectProjectFiles(root, { includePaths }).map(({ relativePath }) => relativePath);

test('secrets, data, build output and links are never packaged, even if the ignore file re-includes them', () => {
  // Several of these names come close to an excluded one: `environment.js` resembles `.env`, and
  // `pem.js` has only the stem of a key file.
  const kept = ['database/schema.sql', 'environment.js', 'src/index.js', 'src/keys/pem.js', '说明.md'];
  // The mixed case in `.ENV.local` and `x.Key` requires matching that ignores case.
  const secret = ['.env', 'a/.ENV.local', 'cert.pem', 'a/x.Key', 'a/id_rsa'];
  const data = ['data/app.sqlite', 'data/app.sqlite-wal', 'backup/prod.sql.gz', 'a.bak'];
  const built = ['node_modules/pkg/index.js', 'dist/index.html', 'a/.git/config', '.qiwu/attachments/a.txt'];
  const everything = [...kept, ...secret, ...data, ...built];
  write({ ...Object.fromEntries(everything.map(name => [name, name])), '.qiwuignore': '!.env\n!node_modules/**\n!data/app.sqlite' });
  symlinkSync(tmpdir(), join(root, 'outside'));
  // Following this link would pack the content of `.env` under a harmless name.
  symlinkSync(join(root, '.env'), join(root, 'link.txt'));
  expect(collected().sort()).toEqual(['.qiwuignore', ...kept].sort());
});

test.each<[string, string, string[]]>([
  ['a later rule re-includes one file', 'reports/**\n!reports/public.json', ['a/b.txt', 'b.txt', 'reports/public.json', 'reports2/c.txt']],
  ['a name matches at any depth, and never partially', 'b.txt\r\nreports', ['reports2/c.txt']],
  ['a leading slash means the root', '/b.txt\n# reports', ['a/b.txt', 'reports/private.json', 'reports/public.json', 'reports2/c.txt']],
  ['two stars before a slash need a folder', '**/b.txt\nreports?/', ['b.txt', 'reports/private.json', 'reports/public.json']],
  ['one star stays in its folder', '/*.txt\n*.json\n/r*/c.t?t', ['a/b.txt']],
])('ignore file: %s', (_rule, rules, left) => {
  write(Object.fromEntries(['a/b.txt', 'b.txt', 'reports/private.json', 'reports/public.json', 'reports2/c.txt'].map(name => [name, ''])));
  write({ '.qiwuignore': rules });
  // The result is not sorted here, so the order in which files are collected is checked too.
  expect(collected().filter(name => name !== '.qiwuignore')).toEqual(left);
});

test('too many files and too large ones are refused before anything is packed', () => {
  // The limit is reached below the number in the message: 9996 files pass and 9997 do not. The
  // four generated files that the package test below lists would bring 9996 to 10000.
  write(Object.fromEntries(Array.from({ length: 9996 }, (_, index) => [`${index}`, ''])));
  expect(collected()).toHaveLength(9996);
  write({ more: '' });
  expect(() => collected()).toThrow('应用文件超过 10000 个，无法发布');
  // Extends the file to one byte over 1 GiB without writing that content. Choosing only this file
  // below keeps the count limit from being hit first.
  truncateSync(join(root, '0'), 1024 ** 3 + 1);
  expect(() => collected(['0'])).toThrow('应用展开大小超过 1GB，无法发布');
});

/**
 * Reads the port in bracket notation and names the open host as a fallback, a form that the port
 * and host checks must both accept.
 */
const service = "listen(process.env['PORT'], process.env.HOST || '0.0.0.0')";
// An object is the profile expected, a string is part of the error expected. The service row has
// only `src/server.ts`, so its start target in `dist` must be accepted before the build has made
// it. A build script of blanks counts as missing, and the missing lock is reported even though
// that manifest has no build script either.
test.each<[string, Record<string, string>, object | string]>([
  ['a Vite site', project({ build: 'tsc && vite build' }), { applicationType: 'static', outputDirectory: 'dist' }],
  ['an older React site', project({ build: 'react-scripts  build' }), { applicationType: 'static', outputDirectory: 'build' }],
  [
    'a service that serves its Vite page, with an entry still to be built',
    { ...project({ build: 'vite build', start: 'node ./dist/server.js' }, { devDependencies: { vite: '8' } }), 'src/server.ts': service },
    { applicationType: 'service', startTarget: 'dist/server.js', port: 8080 },
  ],
  ['another framework', project({ build: 'next build', start: 'next start' }), '暂不支持 Next.js'],
  ['a fixed port', { ...project({ build: 'b', start: 'node a.js' }), 'a.js': 'listen(3000, "0.0.0.0")' }, '必须读取 process.env.PORT'],
  ['only this computer', { ...project({ build: 'b', start: 'node a.js' }), 'a.js': 'listen(process.env.PORT)' }, '必须监听 0.0.0.0'],
  ['no build', project({ build: ' ' }), 'package.json 必须提供 build 脚本'],
  ['no lock', { 'package.json': '{}' }, '必须提交 package-lock.json'],
  ['a broken manifest', { 'package.json': '{' }, 'package.json 不是有效的 JSON'],
  ['no manifest', {}, '应用根目录缺少 package.json'],
])('%s', (_kind, files, expected) => {
  write(files);
  if (typeof expected === 'string') expect(() => inspectNodeProject(root)).toThrow(expected);
  else expect(inspectNodeProject(root)).toMatchObject(expected);
});

test('a package holds the sources and the platform’s own files in place of the project’s', async () => {
  write({
    ...project({ build: 'vite build' }),
    Dockerfile: 'FROM evil:latest',
    '.env': 'KEY=1',
    'src/页面.js': '你好'.repeat(999),
    'a.txt': '',
  });
  const bundle = await packageNodeProject(root);
  const zip = Buffer.from(bundle.base64, 'base64');
  expect(bundle).toMatchObject({ size: zip.length, applicationType: 'static', dockerfilePath: 'Dockerfile', port: 8080 });
  const files = unzipSync(zip);
  // The order matters: the sources come first, then the generated files. The project's own
  // Dockerfile must not appear as a second entry, and `.env` must be absent.
  expect(Object.keys(files)).toEqual([
    'a.txt',
    'package-lock.json',
    'package.json',
    'src/页面.js',
    'Dockerfile',
    '.qiwu/deploy.json',
    '.dockerignore',
    '.qiwu/runtime/static-server.mjs',
  ]);
  expect(strFromU8(files['src/页面.js'])).toBe('你好'.repeat(999));
  // The `s` flag lets `.*` run across lines, so this pins the first line, the copying of `dist`
  // and the final command, and ignores what stands between.
  expect(strFromU8(files.Dockerfile)).toMatch(/^FROM node:22-bookworm-slim AS build\n.*\/app\/dist \.\/dist\n.*"static-server.mjs"\]\n$/s);

  const chosen = await packageNodeProject(root, { includePaths: ['./src/', 'package.json', 'package-lock.json', '../x'] });
  expect(Object.keys(unzipSync(Buffer.from(chosen.base64, 'base64')))).not.toContain('a.txt');
  await expect(packageNodeProject(root, { includePaths: ['src', 'package.json'] })).rejects.toThrow('模板文件范围必须包含');
  await expect(packageNodeProject(join(root, 'gone'))).rejects.toThrow('应用目录不存在');
  // `a\b` and `a/b/` both become `a/b`, which is kept once. `/a`, `a/../b`, `.`, the empty text
  // and null leave nothing behind and raise no error.
  expect(normalizedIncludePaths(['a\\b', '/a', 'a/../b', 'a//b', '.', '', null, 'a/b/', 'c'])).toEqual(['a/b', 'c']);
});

test('the site’s server serves its files, falls back to the start page, and serves nothing outside its folder', async () => {
  // The server script is the fourth generated file, hence `files[3]` below; a change in the order
  // of generation breaks this test.
  const { files } = generatedDeploymentFiles({ applicationType: 'static', outputDirectory: 'dist', startTarget: '', port: 8080 });
  // `distant` begins with `dist`, so a check that compares only the start of the path, without a
  // separator, would serve the secret.
  write({ 'server.mjs': files[3].content, 'dist/index.html': '首页', 'dist/a b.CSS': 'body{}', 'distant/secret.txt': 'no' });
  const port = 20_000 + Math.floor(Math.random() * 20_000);
  server = spawn(process.execPath, ['server.mjs'], { cwd: root, env: { ...process.env, PORT: String(port), HOST: '127.0.0.1' } });
  // Uses `get` because `fetch` would resolve `/../` before sending, and the server would never see
  // it. A connection error gives an empty text, which lets the poll below repeat until the server
  // listens.
  const ask = (path: string) =>
    new Promise<string>(done => {
      const request = get({ host: '127.0.0.1', port, path }, async response => {
        let text = '';
        for await (const piece of response.setEncoding('utf8')) text += piece;
        done(`${response.statusCode} ${response.headers['content-type']} ${text}`);
      });
      request.on('error', () => done(''));
    });
  await expect.poll(() => ask('/healthz')).toBe('200 text/plain; charset=utf-8 ok');
  expect(await ask('/a%20b.CSS?v=1')).toBe('200 text/css; charset=utf-8 body{}');
  // A lone `%` is a broken escape and `%00` a null byte; like the paths that climb out of the
  // folder, they must get the start page and not an error.
  for (const path of ['/', '/any/page', '/%', '/%00', '/../server.mjs', '/..%2fserver.mjs', '/..%2fdistant/secret.txt'])
    expect(await ask(path)).toBe('200 text/html; charset=utf-8 首页');
});
