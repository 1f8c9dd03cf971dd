// Checks the import rules inside the product UI. The linter only sees an import's text; this resolves it to its folder.
import { readdirSync, readFileSync } from 'node:fs';
import { join, posix, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from './setup.mjs';

/** From the bottom up: a layer may import itself and the layers before it. */
const layers = ['api', 'kit', 'host', 'shared', 'applications', 'sections', 'app'];
/** Sibling folders in these layers may not import each other. */
const separate = ['applications', 'sections'];

/**
 * Whether a file may import another; both paths begin below `ui/src`.
 * @param {string} from
 * @param {string} to
 */
export function mayImport(from, to) {
  const [[layer, folder], [usedLayer, usedFolder]] = [from.split('/'), to.split('/')];
  const isFree = !layers.includes(layer) || /\.test\.tsx?$/.test(from) || from.startsWith('kit/samples/');
  if (isFree || usedLayer === '..') return true;
  if (usedLayer === 'testing') return from.includes('/testing/');
  if (separate.includes(layer) && separate.includes(usedLayer)) return layer === usedLayer && folder === usedFolder;
  return layers.indexOf(usedLayer) <= layers.indexOf(layer);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const folder = join(root, 'ui/src');
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(file => /\.tsx?$/.test(file));
  for (const file of files.map(name => name.replaceAll(sep, '/')))
    for (const [, path] of readFileSync(join(folder, file), 'utf8').matchAll(/(?:from |import |import\()'(\.[^']*)'/g)) {
      if (mayImport(file, posix.join(posix.dirname(file), path))) continue;
      console.error(`ui/src/${file} may not import ${path}: lift what both need into shared, host or the kit`);
      process.exitCode = 1;
    }
}
