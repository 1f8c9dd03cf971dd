// Builds all scripts. A file's location determines how it is built; see `targets`.
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from './setup.mjs';

const folder = path => (existsSync(join(root, path)) ? readdirSync(join(root, path), { withFileTypes: true }) : []);
const stem = name => name.replace(/\.tsx?$/, '');
const scripts = path =>
  folder(path).filter(entry => /\.tsx?$/.test(entry.name) && !/\.test\.tsx?$/.test(entry.name) && !entry.name.endsWith('.d.ts'));
const folders = path => folder(path).filter(entry => entry.isDirectory());

const native = [
  'electron',
  'playwright',
  'playwright-core',
  '@nut-tree-fork/nut-js',
  '@lydell/node-pty',
  '@napi-rs/canvas',
  'esbuild',
  'vite',
];
const node = { platform: 'node', format: 'cjs', target: 'node20', external: native };
const page = { platform: 'browser', format: 'iife', target: 'chrome120' };

/** Entry points by folder: [source, output without extension, settings]. */
export function targets() {
  const list = [];
  if (existsSync(join(root, 'main.ts'))) list.push(['main.ts', 'main', node]);
  // preload scripts of windows and browsed pages
  for (const entry of scripts('pages/bridges'))
    list.push([`pages/bridges/${entry.name}`, `bridges/${stem(entry.name)}`, { ...page, format: 'cjs', external: ['electron'] }]);
  // scripts that the main process injects into pages: pageScript(name)
  for (const entry of scripts('pages/scripts')) list.push([`pages/scripts/${entry.name}`, `scripts/${stem(entry.name)}`, page]);
  // modules whose default export is called in a page, without leaving globals: pageCall(name, argument). Each call sends and parses the script.
  for (const entry of scripts('pages/calls'))
    list.push([`pages/calls/${entry.name}`, `calls/${stem(entry.name)}`, { ...page, globalName: 'call', minify: true }]);
  if (existsSync(join(root, 'tendril/page.ts'))) list.push(['tendril/page.ts', 'scripts/tendril', page]);
  // windows with pages of their own: index.html beside main.ts(x)
  for (const entry of folders('pages/windows')) {
    const main = ['main.tsx', 'main.ts'].find(name => existsSync(join(root, 'pages/windows', entry.name, name)));
    if (main) list.push([`pages/windows/${entry.name}/${main}`, `windows/${entry.name}/main`, { ...page, loader: { '.css': 'css' } }]);
  }
  // MCP servers and other programs that run as separate processes
  for (const parent of folders('src'))
    for (const entry of scripts(`src/${parent.name}/servers`))
      list.push([`src/${parent.name}/servers/${entry.name}`, `servers/${stem(entry.name)}`, node]);
  for (const entry of folders('standins'))
    if (existsSync(join(root, 'standins', entry.name, 'main.ts')))
      list.push([`standins/${entry.name}/main.ts`, `standins/${entry.name}`, { ...node, packages: 'external' }]);
  // scripts that a stand-in injects into pages
  for (const parent of folders('standins'))
    for (const entry of scripts(`standins/${parent.name}/pages`))
      list.push([
        `standins/${parent.name}/pages/${entry.name}`,
        `standins/${parent.name}/${stem(entry.name)}`,
        { ...page, external: ['electron'] },
      ]);
  return list;
}

/** Bundles the scripts; with `ui`, the product UI too. */
export async function build({ ui = true, minify = false, out = join(root, 'build') } = {}) {
  const { build: bundle } = await import('esbuild');
  mkdirSync(out, { recursive: true });
  await Promise.all(
    targets().map(([source, output, settings]) =>
      bundle({
        absWorkingDir: root,
        entryPoints: { [output]: source },
        outdir: out,
        bundle: true,
        charset: 'utf8',
        jsx: 'automatic',
        sourcemap: settings.platform === 'node' ? 'linked' : false,
        sourcesContent: false, // Node.js parses a map at every start, and the sources would be most of it
        minify,
        logLevel: 'warning',
        loader: { '.svg': 'dataurl', '.png': 'dataurl', '.md': 'text', '.html': 'text', '.css': 'text' },
        define: {
          'process.env.NODE_ENV': '"production"',
          DEVELOPMENT_ORIGIN: JSON.stringify(process.env.QIWU_API_DEV ?? ''),
          PRODUCTION_ORIGIN: JSON.stringify(process.env.QIWU_API_PROD ?? ''),
          UPDATE_PUBLIC_KEY: JSON.stringify(process.env.QIWU_UPDATE_PUBLIC_KEY ?? ''),
        },
        ...settings,
      }),
    ),
  );
  for (const entry of folders('pages/windows')) {
    const from = join(root, 'pages/windows', entry.name);
    const to = join(out, 'windows', entry.name);
    mkdirSync(to, { recursive: true });
    for (const file of readdirSync(from)) if (/\.(html|css|svg|png)$/.test(file)) cpSync(join(from, file), join(to, file));
  }
  if (ui) await buildUi(join(out, 'ui'));
}

/** Bundles the product UI, for the server in `QIWU_API_PROD` or for the one that delivers it. */
export async function buildUi(outDir) {
  const vite = await import('vite');
  const buildPage = (page, emptyOutDir) =>
    vite.build({
      configFile: join(root, 'ui/vite.config.ts'),
      logLevel: 'warn',
      build: { outDir, emptyOutDir, rolldownOptions: { input: join(root, 'ui', page) } },
    });
  await buildPage('index.html', true);
  // The sample page is for developers; packages, which have a server of their own, leave it out.
  // It is built separately: sharing code with it would cut the product's first screen into more than a hundred files.
  if (!process.env.QIWU_API_PROD) await buildPage('sample.html', false);
}

/** Builds everything as a package holds it: minified, and for the given server. */
export const buildForServer = (origin, out) => withServer(origin, () => build({ minify: true, out }));

/** Runs a build whose result contains the address of this server. */
export async function withServer(origin, work) {
  const own = process.env.QIWU_API_PROD;
  process.env.QIWU_API_PROD = origin;
  try {
    await work();
  } finally {
    if (own === undefined) delete process.env.QIWU_API_PROD;
    else process.env.QIWU_API_PROD = own;
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  if (process.argv.includes('--clean')) rmSync(join(root, 'build'), { recursive: true, force: true });
  await build();
}
