// The packaged form of the application: its files in an archive, the product UI among them, and the runtime as users get it.
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { build as bundle } from 'esbuild';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { buildForServer } from '../scripts/build.mjs';
import { sidecarSourceHash } from '../scripts/packaging/desktopRuntimes';
import { runPackaging } from '../scripts/packaging/main';
import { pinFiles, runtimePins, sha256 } from '../scripts/packaging/pins';
import { isOnElectron, launchApp } from './support/app';
import { removeFolder } from './support/removeFolder';
import { openServer } from './support/server';
import { signIn } from './support/signIn';

declare const qiwu: Qiwu;

const repository = join(import.meta.dirname, '..');

/** A checkout with placeholders for the runtimes that a Linux package contains. */
function makeCheckout() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'package-')));
  const put = (path: string, content: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    // Everything is written as executable, because the programs among these files need it and it
    // does the others no harm.
    writeFileSync(join(root, path), content, { mode: 0o755 });
  };
  // The large folders are linked instead of copied. Nothing below writes under these three paths,
  // so the repository itself stays unchanged.
  for (const part of ['assets', 'resources', 'node_modules']) symlinkSync(join(repository, part), join(root, part));
  const manifest = JSON.parse(readFileSync(join(repository, 'package.json'), 'utf8'));
  // The manifest's entry point becomes the bundle that `addControl` writes, so the packaged
  // application starts with the control interface. Both use `startScript`, which keeps the two
  // paths equal.
  put('package.json', JSON.stringify({ ...manifest, main: startScript }));
  // The real pin files are copied first, and the ones for the runtimes and the engine are then
  // overwritten below. In the reverse order the real checksums would come back and not fit the
  // placeholders.
  for (const file of Object.values(pinFiles)) put(file, readFileSync(join(repository, file), 'utf8'));

  const placeholder = '#!/bin/sh\nexit 1\n';
  // One checksum serves for Node, Git and the engine, because all the placeholder programs have
  // the same content.
  const checksum = sha256(placeholder);
  const pins = runtimePins(repository);
  pins.node.sha256['linux-x64'] = pins.git.sha256['linux-x64'] = checksum;
  put(pinFiles.runtimes, JSON.stringify(pins));
  const engine = { version: '1', revision: 'r', artifacts: { 'linux-x64': { file: 'zaru', url: 'https://host/zaru', sha256: checksum } } };
  put(pinFiles.engine, JSON.stringify(engine));
  for (const file of ['scrapling_sidecar.py', 'requirements.txt']) put(`sidecar/${file}`, '');
  const programs = ['zaru', 'workflow-python-runner', 'scrapling-sidecar-runtime/scrapling-sidecar', 'git-runtime/bin/git'];
  for (const file of [...programs, 'node-runtime/bin/node', 'node-runtime/lib/node_modules/npm/bin/npm-cli.js'])
    put(`bin/linux-x64/${file}`, placeholder);
  // The hash is computed from this checkout, so the two sidecar files must have been written
  // before. This marker and the next two record the values that belong to the runtimes in `bin`,
  // matching the pins written above.
  put('bin/linux-x64/scrapling-sidecar-runtime/.qiwu-source-sha256', sidecarSourceHash(root));
  put('bin/linux-x64/node-runtime/.qiwu-node-runtime.json', JSON.stringify({ checksum }));
  put('bin/linux-x64/git-runtime/.qiwu-git-version', checksum);
  return root;
}

const startScript = 'build/testStart.js';

/** Adds the tests' control interface to the built application, with the code that it needs. */
async function addControl(root: string) {
  await bundle({
    entryPoints: [join(repository, 'standins/electron/main.ts')],
    outfile: join(root, startScript),
    bundle: true,
    platform: 'node',
    external: ['electron', '@nut-tree-fork/*'],
  });
  // This script isn't part of the bundle. It is copied to the same path below `build` that it has
  // below `build/standins`.
  const preload = 'electron/executeInMainWorld.js';
  cpSync(join(repository, 'build/standins', preload), join(root, 'build', preload));
}

test.runIf(isOnElectron)(
  'a person signs in to the packaged application, whose texts are Chinese on an English system',
  async () => {
    const server = await openServer();
    const root = makeCheckout();
    onTestFinished(() => removeFolder(root));
    // The environment has to be set before packaging starts, and the hook below restores it even
    // when the test fails.
    vi.stubEnv('QIWU_API_DEV', server.origin);
    vi.stubEnv('QIWU_ELECTRON_DIST', dirname(process.env.QIWU_TEST_ELECTRON!));
    vi.spyOn(console, 'log').mockImplementation(() => {});
    onTestFinished(() => {
      vi.unstubAllEnvs();
      vi.restoreAllMocks();
    });
    // The packaging calls this back to fill the checkout's `build` folder. The control interface
    // is added second, on top of the finished build.
    async function build(origin: string) {
      await buildForServer(origin, join(root, 'build'));
      await addControl(root);
    }
    await runPackaging({ root, build, unpacked: true }, 'package', ['dev', 'linux']);
    const executable = join(root, 'dist/dev-linux-x64/linux-unpacked/qiwu-desktop-agent');

    // It runs the application's own scripts, and nobody can add others through the environment.
    const env = { ...process.env, ELECTRON_RUN_AS_NODE: '1', NODE_OPTIONS: '--require=/missing.js' };
    // The module named in `NODE_OPTIONS` doesn't exist, so a runtime that obeyed the variable
    // would stop with an error instead of printing 42. The same call shows that
    // `ELECTRON_RUN_AS_NODE` still works.
    expect(execFileSync(executable, ['-p', '6 * 7'], { env, encoding: 'utf8' }).trim()).toBe('42');

    // With an English locale in the environment, the Chinese found below must come from the
    // application's own choice of language.
    const english = { LANG: 'en_US.UTF-8', LANGUAGE: 'en_US:en' };
    await using app = await launchApp({ installed: executable, env: { QIWU_API_DEV: '', ...english } });
    await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
    const { page } = await app.page('栖梧');
    // The interface comes from the archive inside the package, not from a development address as
    // in the other tests.
    expect(page.url()).toMatch(/^file:.*app\.asar/);
    // This runs in the page. The language is what scripts see, while the validation message of an
    // empty required field comes from the runtime's own texts, which can be in another language if
    // its locale files are missing.
    const texts = () => {
      const field = Object.assign(document.createElement('input'), { required: true });
      return [navigator.language, field.validationMessage];
    };
    expect(await page.evaluate(texts)).toEqual(['zh-CN', '请填写此字段。']);

    const [account] = server.people.accounts;
    await signIn(page, account);
    await page.getByRole('button', { name: server.people.teams[0].name }).click();
    await page.getByRole('navigation', { name: '主导航' }).waitFor();
    await expect.poll(() => page.evaluate(() => qiwu.getStatus())).toMatchObject({ bound: true, userDisplayName: account.displayName });
  },
  600_000,
);
