// Checks the import rules between the folders of the product UI and of the main process. The linter only sees an import's text; this resolves it to its folder.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, posix, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from './setup.mjs';

/** From the bottom up: a layer may import itself and the layers before it. */
const layers = ['api', 'kit', 'host', 'shared', 'applications', 'sections', 'app'];
/** Sibling folders in these layers may not import each other. */
const separate = ['applications', 'sections'];
/** Folders of the main process, with the folders that they may not import. */
const forbiddenModules = { shell: ['device', 'skills'], browser: ['device'] };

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

/**
 * Whether a static import would put another section than the chat into the first screen; both paths begin below `ui/src`.
 * @param {string} from
 * @param {string} to
 */
export function burdensFirstScreen(from, to) {
  const isFirstScreen = from.startsWith('app/') && from !== 'app/EditorWindow.tsx' && !/\.test\.tsx?$/.test(from);
  return isFirstScreen && /^(sections\/(?!chat\/)|applications\/)/.test(to);
}

/**
 * Whether a file of the main process may import another; both paths begin below `src`.
 * @param {string} from
 * @param {string} to
 */
export const mayImportModule = (from, to) => !forbiddenModules[from.split('/')[0]]?.includes(to.split('/')[0]);

/**
 * The files that import each other in a circle, in its order; empty if there is none. Types count too: whoever reads one of these files has to
 * know them all.
 * @param {Map<string, string[]>} imports the files that each file imports
 */
export function findCircle(imports) {
  const done = new Set();
  const open = [];
  /** @param {string} file @returns {string[]} */
  const visit = file => {
    if (open.includes(file)) return open.slice(open.indexOf(file));
    if (done.has(file)) return [];
    open.push(file);
    for (const used of imports.get(file) ?? []) {
      const circle = visit(used);
      if (circle.length > 0) return circle;
    }
    open.pop();
    done.add(file);
    return [];
  };
  for (const file of imports.keys()) {
    const circle = visit(file);
    if (circle.length > 0) return circle;
  }
  return [];
}

/** The relative imports of all files below a folder. */
function importsBelow(base) {
  const files = readdirSync(join(root, base), { recursive: true, encoding: 'utf8' }).filter(file => /\.tsx?$/.test(file));
  return files.flatMap(file => {
    const from = file.replaceAll(sep, '/');
    const found = readFileSync(join(root, base, file), 'utf8').matchAll(/(from |import |import\()'(\.[^']*)'/g);
    return Array.from(found, ([, how, path]) => ({ from, path, to: posix.join(posix.dirname(from), path), isStatic: how !== 'import(' }));
  });
}

function fail(message) {
  console.error(message);
  process.exitCode = 1;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  for (const { from, path, to, isStatic } of importsBelow('ui/src')) {
    if (!mayImport(from, to)) fail(`ui/src/${from} may not import ${path}: lift what both need into shared, host or the kit`);
    if (isStatic && burdensFirstScreen(from, to))
      fail(`ui/src/${from} would load ${path} with the first screen: use import(), or lift it into shared`);
  }
  const imports = new Map();
  for (const { from, path, to } of importsBelow('src')) {
    if (!mayImportModule(from, to)) fail(`src/${from} may not import ${path}: let src/wiring pass in what it needs`);
    const used = [`${to}.ts`, `${to}/index.ts`].find(file => existsSync(join(root, 'src', file)));
    if (used) imports.set(from, [...(imports.get(from) ?? []), used]);
  }
  const circle = findCircle(imports);
  if (circle.length > 0) fail(`These files import each other in a circle: ${circle.map(file => `src/${file}`).join(' → ')}`);
}
