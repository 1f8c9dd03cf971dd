// `npm run bench` measures what users wait for. Each file in scripts/bench exports a `title` and `measure()`, which returns lines to print.
// It only reports; nothing fails. `-- start` runs only the named benchmarks.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root, setUp } from './setup.mjs';

const folder = join(root, 'scripts/bench');
const all = readdirSync(folder).flatMap(file => /^(.*)\.mjs$/.exec(file)?.[1] ?? []);
const only = process.argv.slice(2);
if (only.some(name => !all.includes(name))) {
  console.error(`The benchmarks are: ${all.join(', ')}`);
  process.exit(1);
}

setUp();
const { buildChanged } = await import('./buildChanged.mjs');
await buildChanged();

for (const name of only.length ? only : all) {
  const { title, measure } = await import(pathToFileURL(join(folder, `${name}.mjs`)).href);
  console.log(`\n${title}`);
  try {
    for (const line of await measure()) console.log(`  ${line}`);
  } catch (error) {
    console.log(`  could not be measured: ${error.message}`);
  }
}
