// Runs the type check of every folder and the linter in parallel.
import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { pathFromRoot, root } from './setup.mjs';

const folders = ['common', 'src', 'pages', 'tendril', 'ui', 'standins', 'scripts', 'scripts/packaging', 'tests'];

const incremental = folder => ['--incremental', '--tsBuildInfoFile', `.cache/types/${folder}.tsbuildinfo`];

const printed = new Set();
/** The compiler's errors that weren't printed yet: those in `common/` come again in each folder that uses it. */
function newErrors(output) {
  const errors = output.split(/\n(?! )/).filter(error => !printed.has(error)); // indented lines explain the one above
  for (const error of errors) printed.add(error);
  return errors.join('\n');
}

function run(name, args) {
  return new Promise(done => {
    const child = spawn(process.execPath, args, { cwd: root });
    let output = '';
    child.stdout.on('data', data => (output += data));
    child.stderr.on('data', data => (output += data));
    child.on('close', code => {
      const shown = name.startsWith('types') ? newErrors(output.trim()) : output.trim();
      if (code && (shown || !output)) console.error(`--- ${name}\n${shown}`);
      done(code === 0);
    });
  });
}

/** Returns true if all checks pass. `only` limits the linter to these paths, and the type check to the folders that contain them. */
export async function check(only = folders) {
  const results = await Promise.all([
    run('lint', [
      'node_modules/@biomejs/biome/bin/biome',
      'check',
      '--diagnostic-level=error',
      '--max-diagnostics=40',
      ...(only === folders ? [] : only),
    ]),
    run('layers', ['scripts/layers.mjs']),
    ...folders
      .filter(folder => only.some(path => `${path}/`.startsWith(`${folder}/`) || folder.startsWith(`${path}/`)))
      .map(folder => run(`types of ${folder}`, ['node_modules/typescript/bin/tsc', '-p', folder, ...incremental(folder)])),
  ]);
  return results.every(Boolean);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const only = process.argv.slice(2).map(pathFromRoot);
  if (!(await check(only.length ? only : undefined))) process.exit(1);
  console.log('Types and lint are clean.');
}
