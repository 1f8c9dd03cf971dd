// Builds what changed since the last build: the scripts, and the product UI, which takes longer.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './setup.mjs';

const stamp = join(root, 'build/.built.json');
const inputs = {
  scripts: ['main.ts', 'common', 'src', 'pages', 'tendril', 'standins', 'scripts/build.mjs', 'package-lock.json'],
  ui: ['ui', 'common', 'package-lock.json'],
};

/** The files under a path with their sizes and modification times; contents are not read. `counts` chooses the files. */
export function fingerprint(path, counts = _file => true) {
  const full = join(root, path);
  if (!existsSync(full)) return '';
  const { size, mtimeMs } = statSync(full);
  if (!statSync(full).isDirectory()) return counts(path) ? `${path}:${size}:${mtimeMs}` : '';
  return readdirSync(full)
    .filter(name => name !== 'node_modules' && name !== 'dist' && !/\.test\.tsx?$/.test(name))
    .sort()
    .map(name => fingerprint(`${path}/${name}`, counts))
    .filter(Boolean)
    .join('|');
}

/** Builds the product UI for a server that doesn't deliver it, whose address it then contains, into a folder of its own. */
export async function buildUiFor(origin, folder) {
  const stamp = join(folder, '.built');
  const now = [origin, ...inputs.ui.map(path => fingerprint(path))].join('|');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === now) return;
  console.log(`Building the product UI for ${origin} …`);
  const { buildUi, withServer } = await import('./build.mjs');
  await withServer(origin, () => buildUi(folder)); // this empties the folder first
  writeFileSync(stamp, now);
}

export async function buildChanged({ ui = true } = {}) {
  const built = existsSync(stamp) ? JSON.parse(readFileSync(stamp, 'utf8')) : {};
  const origin = process.env.QIWU_API_PROD ?? '';
  const now = Object.fromEntries(
    Object.entries(inputs).map(([part, paths]) => [part, [origin, ...paths.map(path => fingerprint(path))].join('|')]),
  );
  const changed = part => now[part] !== built[part];
  const buildUi = ui && changed('ui');
  if (!changed('scripts') && !buildUi) return;
  console.log('Building …');
  rmSync(stamp, { force: true }); // an interrupted build must not count as up to date
  const { build } = await import('./build.mjs');
  await build({ ui: buildUi });
  mkdirSync(join(root, 'build'), { recursive: true });
  writeFileSync(stamp, JSON.stringify({ scripts: now.scripts, ui: buildUi ? now.ui : built.ui }));
}
