// `npm run bench` measures what users wait for. Each file in scripts/bench exports a `title` and `measure()`, which returns lines to print.
// It only reports; nothing fails. `-- start` runs only the named benchmarks.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root, setUp } from './setup.mjs';

setUp();
const { buildChanged } = await import('./buildChanged.mjs');
await buildChanged();

const folder = join(root, 'scripts/bench');
const only = process.argv.slice(2);
for (const file of readdirSync(folder).filter(name => name.endsWith('.mjs'))) {
  if (only.length && !only.includes(file.replace('.mjs', ''))) continue;
  const { title, measure } = await import(pathToFileURL(join(folder, file)).href);
  console.log(`\n${title}`);
  try {
    for (const line of await measure()) console.log(`  ${line}`);
  } catch (error) {
    console.log(`  could not be measured: ${error.message}`);
  }
}
