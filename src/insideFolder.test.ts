import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, posix, win32 } from 'node:path';
import { expect, test } from 'vitest';
import { insideFolder, isWithin } from './insideFolder';

test.each([
  ['/a/b', '/a/b', true],
  ['/a/b', '/a/b/c', true],
  ['/', '/a', true],
  ['/a/b', '/a/b/..c', true],
  ['/a/b', '/a/bc', false],
  ['/a/b', '/a/b/../c', false],
  ['/a/b', '/A/b/c', false],
  ['C:\\a', 'c:\\A\\b', true],
  ['C:\\', 'C:\\a', true],
  ['C:\\a', 'C:/a/b', true],
  ['C:\\a', 'C:\\ab', false],
  ['C:\\a', 'D:\\a\\b', false],
  ['C:\\a', '\\\\host\\a\\b', false],
])('the folder %s holds %s: %s', (folder, path, isHeld) => {
  expect(isWithin(folder, path, folder.includes(':') ? win32 : posix)).toBe(isHeld);
});

test('no link leads out of a folder, not even one to a file that is still missing', () => {
  const place = mkdtempSync(join(tmpdir(), 'inside-'));
  const root = join(place, 'root');
  mkdirSync(join(root, 'own'), { recursive: true });
  writeFileSync(join(place, 'secret.txt'), '');
  symlinkSync(place, join(root, 'out'));
  symlinkSync(join(place, 'missing.txt'), join(root, 'later.txt'));
  symlinkSync(join(root, 'own'), join(root, 'same'));
  const allowed = ['own/new/a.txt', 'same/a.txt', join(root, 'own'), '.'];
  const refused = ['../secret.txt', 'out/secret.txt', 'out/new.txt', 'later.txt', join(place, 'secret.txt')];
  expect([...allowed, ...refused].filter(path => insideFolder(root, path))).toEqual(allowed);
  rmSync(place, { recursive: true });
});
