import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const root = join(__dirname, '../..');
/** Electron classes that the stand-in exports under a different name. */
const own = {
  WebContents: 'page/webContents',
  WebFrameMain: 'page/frames',
  Session: 'session/session',
  NativeImage: 'system/nativeImage',
  DownloadItem: 'session/downloads',
};

/** Type-checks the application with `electron` mapped to the stand-in, keeping Electron's own data types. */
function missingInStandIn(): string[] {
  const folder = join(root, '.cache/coverage');
  mkdirSync(folder, { recursive: true });
  const declarations = readFileSync(join(root, 'node_modules/electron/electron.d.ts'), 'utf8');
  // an ambient module would win over the path below
  writeFileSync(join(folder, 'original.d.ts'), declarations.replace(/declare module 'electron'/g, "declare module 'electron-original'"));
  const exported = readFileSync(join(__dirname, 'index.ts'), 'utf8');
  // Takes the names declared at an indentation of exactly two spaces and followed by a space;
  // deeper members don't match, and the set drops duplicates.
  const names = new Set(Array.from(declarations.matchAll(/^ {2}(?:interface|class|type) (\w+)(?= )/gm), ([, name]) => name));
  const records = [...names].filter(name => !(name in own) && !new RegExp(`\\b${name}\\b`).test(exported));
  writeFileSync(
    join(folder, 'electron.ts'),
    [
      '/// <reference path="./original.d.ts" />',
      `export * from '${join(__dirname, 'index')}';`,
      ...Object.entries(own).map(
        ([name, file]) => `export type { ${name === 'WebFrameMain' ? 'WebFrame as WebFrameMain' : name} } from '${join(__dirname, file)}';`,
      ),
      ...records.map(name => `export type ${name} = Electron.${name};`),
    ].join('\n'),
  );
  writeFileSync(
    join(folder, 'tsconfig.json'),
    JSON.stringify({
      extends: join(root, 'tsconfig.base.json'),
      compilerOptions: {
        types: ['node'],
        typeRoots: [join(root, 'node_modules/@types')],
        lib: ['ES2023', 'DOM', 'DOM.Iterable'],
        incremental: false,
        strict: false,
        paths: { electron: [join(folder, 'electron.ts')] },
      },
      files: [join(root, 'main.ts')],
    }),
  );
  // The compiler prints paths relative to the working directory, so `cwd` has to be the root for
  // the filter below to recognise main.ts and src/.
  const { stdout } = spawnSync(process.execPath, [join(root, 'node_modules/typescript/bin/tsc'), '-p', folder], {
    cwd: root,
    encoding: 'utf8',
  });
  // property does not exist, with and without a suggestion; no such export
  return stdout.split('\n').filter(line => /^(main\.ts|src\/).*error TS(2339|2551|2305|2724)/.test(line));
}

test('the stand-in implements every desktop API that the application uses', () => {
  expect(missingInStandIn()).toEqual([]);
});
