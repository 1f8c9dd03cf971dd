// Lets the plain Node scripts use modules written in TypeScript.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root } from './setup.mjs';

/** The exports of a TypeScript module, by its path from the root. */
export async function load(path) {
  const { build } = await import('esbuild');
  const outfile = join(root, '.cache/scripts', path.replace(/\W+/g, '-') + '.mjs');
  /** @type {import('esbuild').BuildOptions} */
  const settings = { bundle: true, platform: 'node', format: 'esm', target: 'node20', packages: 'external', charset: 'utf8' };
  // The application finds its root from src/paths.ts.
  const define = { __dirname: JSON.stringify(join(root, 'src')) };
  // Modules may import Electron as long as nothing of it is used.
  const alias = { electron: join(root, 'scripts/noElectron.cjs') };
  await build({ ...settings, define, alias, absWorkingDir: root, entryPoints: [path], outfile, logLevel: 'warning' });
  return import(pathToFileURL(outfile).href);
}
