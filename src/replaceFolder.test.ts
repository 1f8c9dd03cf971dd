import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { recoverFolders, removeFolder, replaceFolder } from './replaceFolder';

const watcher = vi.hoisted(() => ({ onChange() {} }));
// Reports the state after each rename, and in the middle of each deletion.
vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>();
  return {
    ...fs,
    renameSync(from: string, to: string) {
      fs.renameSync(from, to);
      watcher.onChange();
    },
    rmSync(path: string, options: object) {
      fs.rmSync(`${path}/a`, { force: true });
      watcher.onChange();
      fs.rmSync(path, options);
    },
  };
});

const fill = (text: string) => (folder: string) => {
  for (const name of ['a', 'b']) {
    writeFileSync(join(folder, name), text);
    watcher.onChange();
  }
};
const contentOf = (parent: string) =>
  readdirSync(parent)
    .map(name => `${name}: ${readdirSync(join(parent, name)).map(file => readFileSync(join(parent, name, file), 'utf8'))}`)
    .join();

test.each([
  ['replaced', (folder: string) => replaceFolder(folder, fill('new')), ['skill: old,old', 'skill: new,new']],
  ['removed', removeFolder, ['']],
])('a kill at any moment while a folder is %s leaves a complete folder or none, and no leftovers', (_what, change, outcomes) => {
  const root = mkdtempSync(join(tmpdir(), 'replace-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const parent = join(root, 'skills');
  mkdirSync(parent);
  replaceFolder(join(parent, 'skill'), fill('old'));

  const states: string[] = [];
  watcher.onChange = () => {
    states.push(join(root, String(states.length)));
    cpSync(parent, states.at(-1)!, { recursive: true });
  };
  change(join(parent, 'skill'));
  watcher.onChange = () => {};
  for (const state of states) recoverFolders(state);
  expect([...new Set(states.map(contentOf))]).toEqual(outcomes);
});
