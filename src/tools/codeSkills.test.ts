/*
 * Tests the folders under resources/skills as they lie on disk: their front matter and links, the
 * colours of the design styles, and an application template. The last two tests share one
 * temporary copy of that template, made in beforeAll. The first of them builds the copy and runs
 * it as copied, and the second then overwrites its package.json, so their order matters. The
 * server process that the first one starts is killed in afterAll, before the folder is removed.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appRoot } from '../paths';

const skills = join(appRoot, 'resources/skills');
const run = promisify(execFile);

test('every code skill has a description, and every file it refers to exists', () => {
  for (const name of readdirSync(skills)) {
    const text = readFileSync(join(skills, name, 'SKILL.md'), 'utf8');
    // The front matter must hold exactly these two keys in this order. The name must equal the
    // folder's name, and the description must be one line of at least 20 characters, because the
    // dot doesn't match a line break.
    expect(text).toMatch(new RegExp(`^---\nname: ${name}\ndescription: .{20,}\n---\n`));
    for (const file of readdirSync(join(skills, name), { recursive: true, encoding: 'utf8' }).filter(path => path.endsWith('.md'))) {
      const page = join(skills, name, file);
      const content = readFileSync(page, 'utf8');
      // Relative links start from the folder of the page that contains them, not from the skill's
      // root.
      const links = [...content.matchAll(/\]\((?!https?:)([^)#]+)\)/g)].map(([, link]) => join(dirname(page), link));
      // The path must end in a word character, so the full stop of a sentence isn't taken as part
      // of it: "~/.zaru/skills/a/b.md." gives "a/b.md".
      const placed = [...content.matchAll(/~\/\.zaru\/skills\/([\w/.-]+\w)/g)].map(([, path]) => join(skills, path));
      expect([...links, ...placed].filter(path => !existsSync(path))).toEqual([]);
    }
  }
});

test('the colours of every design style have enough contrast', async () => {
  const { contrast } = (await import(join(skills, 'ui-ux-pro-max/scripts/contrast.mjs'))) as {
    contrast(text: string, background: string): number;
  };
  const texts = ['text', 'text-soft', 'link', 'link-hover', 'danger', 'success', 'warning'];
  // Front colour, ground and least contrast ratio: 14 pairs from the seven texts on two grounds,
  // three for the primary button and four single ones. Text needs 4.5, while a control's border
  // and the focus mark need 3.
  const pairs: [string, string, number][] = [
    ...texts.flatMap(text => ['bg', 'surface'].map((ground): [string, string, number] => [text, ground, 4.5])),
    ...['primary', 'primary-hover', 'primary-active'].map((ground): [string, string, number] => ['on-primary', ground, 4.5]),
    ['on-danger', 'danger', 4.5],
    ['text-soft', 'surface-muted', 4.5],
    ['border-control', 'surface', 3],
    ['focus', 'bg', 3],
  ];
  // Variables that the shared stylesheet reads without a fallback, so each style has to define
  // them.
  const used = [...readFileSync(join(skills, 'awesome-design-md/assets/base.css'), 'utf8').matchAll(/var\((--[\w-]+)\)/g)];
  for (const style of readdirSync(join(skills, 'awesome-design-md/styles'))) {
    const text = readFileSync(join(skills, 'awesome-design-md/styles', style, 'DESIGN.md'), 'utf8');
    const values = Object.fromEntries([...text.matchAll(/^ {2}(--[\w-]+): (.+);$/gm)].map(([, name, value]) => [name, value]));
    const weak = pairs.filter(([front, ground, least]) => contrast(values[`--${front}`], values[`--${ground}`]) < least);
    // The style's name stands on both sides only so that a failure shows which style is meant.
    expect([style, weak, used.filter(([, name]) => !values[name])]).toEqual([style, [], []]);
  }
});

let folder: string;
let app: string;
let server: ChildProcess | undefined;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'app-'));
  app = join(folder, 'app');
  for (const part of ['common', 'service']) cpSync(join(skills, 'qiwu-app-development/assets', part), app, { recursive: true });
  // Node looks for packages in the parent folders too, so the copy finds them here without an
  // installation of its own.
  symlinkSync(join(appRoot, 'node_modules'), join(folder, 'node_modules'));
  const { devDependencies } = JSON.parse(readFileSync(join(app, 'package.json'), 'utf8'));
  // The lock file repeats the manifest's devDependencies, so both agree until a test changes the
  // manifest.
  writeFileSync(join(app, 'package-lock.json'), JSON.stringify({ packages: { '': { devDependencies } } }));
});
afterAll(() => {
  server?.kill();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Rejects if the script exits with a code other than 0; the error then carries the code and the
 * output.
 */
const check = () => run(process.execPath, [join(skills, 'qiwu-app-development/scripts/check-release.mjs'), app]);

test('the application that the development skill begins with can be built, run and released', async () => {
  expect((await check()).stdout).toBe('符合发布规则。\n');
  await run(process.execPath, [join(appRoot, 'node_modules/vite/bin/vite.js'), 'build'], { cwd: app });
  const port = await freePort();
  server = spawn(process.execPath, ['server/index.js'], { cwd: app, env: { ...process.env, PORT: String(port), HOST: '127.0.0.1' } });
  const origin = `http://127.0.0.1:${port}`;
  // The spawned server needs time to listen. A refused connection counts as an empty answer, so
  // the polling goes on.
  await expect
    .poll(() =>
      fetch(`${origin}/healthz`).then(
        answer => answer.text(),
        () => '',
      ),
    )
    .toBe('ok');
  const saved = await fetch(`${origin}/api/notes`, { method: 'POST', body: '{"text":"第一条"}' });
  expect(await saved.json()).toMatchObject({ note: { text: '第一条' } });
  expect((await fetch(`${origin}/api/notes`, { method: 'POST', body: '{' })).status).toBe(400);
  expect(await (await fetch(`${origin}/any/page`)).text()).toContain('<div id="root">');
  // The encoded slash keeps fetch from resolving the two dots itself, so the server receives them.
  // It must answer with the page, not with the package.json above its public files.
  expect(await (await fetch(`${origin}/..%2fpackage.json`)).text()).toContain('<div id="root">');
});

test('the release check names what would fail on the platform', async () => {
  const manifest = join(app, 'package.json');
  const { scripts, ...rest } = JSON.parse(readFileSync(manifest, 'utf8'));
  // Breaks the rules on purpose: ws is missing from the lock file, and the dev script fixes port
  // 80.
  writeFileSync(
    manifest,
    JSON.stringify({ ...rest, dependencies: { ws: '^8.0.0' }, scripts: { ...scripts, start: 'tsx server.ts', dev: 'vite --port 80' } }),
  );
  // Turns the expected rejection into a value. If the check passed, code would be undefined and
  // the next line would fail.
  const failed = await check().catch(error => error);
  expect(failed.code).toBe(1);
  for (const problem of ['不一致：ws', '写死了端口']) expect(failed.stdout).toContain(problem);
  expect(failed.stdout).toContain('将按静态网站发布');
});

/**
 * Port 0 lets the system choose a port. The probe is closed before the number is returned, so that
 * the server can listen there.
 */
async function freePort() {
  const probe = createServer().listen(0, '127.0.0.1');
  await new Promise(done => probe.once('listening', done));
  const { port } = probe.address() as AddressInfo;
  await new Promise(done => probe.close(done));
  return port;
}
