// `npm run live` lets the model of the environment work with the in-page web agent on a small set of tasks.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

const { OPENAI_BASE_URL, OPENAI_API_KEY = '', OPENAI_MODEL = 'gpt-4o-mini' } = process.env;
// Only the address is required; without a key, an empty one is passed on.
if (!OPENAI_BASE_URL) {
  console.error('Set OPENAI_BASE_URL and OPENAI_API_KEY (and OPENAI_MODEL) to an OpenAI-compatible service.');
  process.exit(1);
}

setUp();
/**
 * These are imported dynamically because static imports would be evaluated before `setUp()` has
 * run.
 */
const { build } = await import('./build.mjs');
const { load } = await import('./typescript.mjs');
const { startBrowser } = await import('./browser.mjs');
// The build comes before the script `build/scripts/tendril.js` is read below.
await build({ ui: false });
const { runLiveTasks } = await load('tendril/testing/live.ts');

const browser = await startBrowser();
try {
  const newPage = () => browser.newPage({ viewport: { width: 1280, height: 800 }, locale: 'zh-CN' });
  // Trailing slashes are cut off, so a base ending in `/v1//` becomes one ending in `/v1`.
  const model = { baseURL: OPENAI_BASE_URL.replace(/\/+$/, ''), apiKey: OPENAI_API_KEY, model: OPENAI_MODEL };
  const script = readFileSync(join(root, 'build/scripts/tendril.js'), 'utf8');
  for await (const { title, isDone, steps, answer } of runLiveTasks(newPage, join(root, 'node_modules'), script, model)) {
    console.log(`${isDone ? '✓' : '✗'} ${title} (${steps} steps): ${answer}`);
    // Setting the exit code instead of exiting lets the remaining tasks run and the browser close.
    if (!isDone) process.exitCode = 1;
  }
} finally {
  await browser.close();
}
