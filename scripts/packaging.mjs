// Runs a command of `scripts/packaging`, such as `node scripts/packaging.mjs node-runtime darwin arm64`.
import { existsSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from './setup.mjs';

/** A folder of its own: `build` belongs to the application that may be running from this checkout. */
const built = join(root, 'dist/build');

async function build(origin) {
  rmSync(built, { recursive: true, force: true });
  const { buildForServer } = await import('./build.mjs');
  await buildForServer(origin, built);
}

/** Prints one line and exits with code 1 if the command fails. */
export async function runCommand(command, args) {
  try {
    // The developer's credentials, which are never committed.
    const own = join(root, '.env.local');
    if (existsSync(own)) process.loadEnvFile(own);
    const { build: bundle } = await import('esbuild');
    const outfile = join(root, 'build/packaging/main.js');
    await bundle({
      absWorkingDir: root,
      entryPoints: ['scripts/packaging/main.ts'],
      outfile,
      bundle: true,
      platform: 'node',
      format: 'cjs',
      target: 'node20',
      packages: 'external',
      loader: { '.md': 'text' },
      logLevel: 'warning',
    });
    await createRequire(import.meta.url)(outfile).runPackaging({ root, build, built }, command, args);
  } catch (error) {
    console.error(error.message);
    process.exitCode = 1;
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await runCommand(process.argv[2], process.argv.slice(3));
