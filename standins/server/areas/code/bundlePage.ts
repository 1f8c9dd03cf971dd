import { posix } from 'node:path';
import type { Loader, Plugin } from 'esbuild';
import { strFromU8, strToU8 } from 'fflate';

export type Files = Record<string, Uint8Array>;

const moduleScript = /<script\b(?=[^>]*\btype="module")[^>]*\bsrc="\.?\/?((?:src\/[^"]+\.js)|[^":]+\.(?:jsx|tsx?))"[^>]*><\/script>/;
const extensions = ['', '.jsx', '.tsx', '.js', '.ts', '/index.jsx', '/index.tsx', '/index.js', '/index.ts'];
const loaders: Record<string, Loader> = {
  '.js': 'jsx',
  '.mjs': 'js',
  '.jsx': 'jsx',
  '.ts': 'ts',
  '.tsx': 'tsx',
  '.css': 'css',
  '.json': 'json',
};
/** The starter application's packages, taken from the product's own dependencies. Nothing is installed for a release. */
const offeredPackages = /^(react|react-dom)(\/[\w-]+)?$/;

/** Bundles the source files that a start page refers to; undefined if it refers to none. The package's own build scripts are never run. */
export async function bundlePage(files: Files): Promise<Files | undefined> {
  const page = strFromU8(files['index.html']);
  const entry = moduleScript.exec(page)?.[1];
  if (!entry) return undefined;
  const { build } = await import('esbuild');
  const { outputFiles } = await build({
    entryPoints: { app: `/${entry}` },
    outdir: 'assets',
    bundle: true,
    write: false,
    minify: true,
    charset: 'utf8',
    format: 'esm',
    jsx: 'automatic',
    logLevel: 'silent',
    define: { 'process.env.NODE_ENV': '"production"', 'import.meta.env': '{}' },
    plugins: [packageFiles(files)],
  });
  const output = (extension: string) => outputFiles.find(({ path }) => path.endsWith(extension))?.contents;
  const [script, style] = [output('.js')!, output('.css')];
  const tags = `${style ? '<link rel="stylesheet" href="/assets/app.css">' : ''}<script type="module" src="/assets/app.js"></script>`;
  return { 'index.html': strToU8(page.replace(moduleScript, tags)), 'assets/app.js': script, ...(style && { 'assets/app.css': style }) };
}

/** Sources are read from the package alone, so an import can't reach a file of this computer. */
const packageFiles = (files: Files): Plugin => ({
  name: 'release-package',
  setup(build) {
    build.onResolve({ filter: /./ }, ({ path, importer, namespace, kind }) => {
      if (kind !== 'entry-point' && namespace !== 'release') return undefined;
      if (offeredPackages.test(path)) return build.resolve(path, { kind, resolveDir: __dirname, namespace: 'file' });
      if (/^(https?|data):/.test(path) || (kind === 'url-token' && path.startsWith('/'))) return { path, external: true };
      const wanted = path.startsWith('/') ? path.slice(1) : posix.join(posix.dirname(importer), path);
      const found = extensions.map(extension => wanted + extension).find(name => Object.hasOwn(files, name));
      if (found) return { path: found, namespace: 'release' };
      return { errors: [{ text: /^[./]/.test(path) ? `找不到文件 ${wanted}` : `开发服务器不安装依赖：${path}` }] };
    });
    build.onLoad({ filter: /./, namespace: 'release' }, ({ path }) => ({
      contents: files[path],
      loader: loaders[posix.extname(path)] ?? 'dataurl',
    }));
  },
});
