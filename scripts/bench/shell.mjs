/*
 * Times an empty page and the chat in a new browser context each round and compares their medians.
 * The chat's last load also yields the list of its scripts, whose sizes are summed and whose
 * source files are looked up in a fresh build, to find code of other sections or of applications.
 */
import { join, relative, sep } from 'node:path';
import { withBrowserAndServer } from '../browser.mjs';
import { root } from '../setup.mjs';

export const title = 'The first screen of a signed-in user in a browser: its time and the code it loads';
const rounds = 7;

/** Compares with an empty page from the same server in the same browser. */
export async function measure() {
  /** @type {Record<string, number[]>} */
  const times = { empty: [], shell: [] };
  let scripts = [];
  await withBrowserAndServer(async (browser, origin) => {
    for (let round = 0; round < rounds; round++) {
      // A new context starts with an empty cache and storage, so each round loads the scripts
      // again.
      const context = await browser.newContext();
      // The development server accepts this token as its company's owner.
      await context.addInitScript(() => localStorage.setItem('qiwuhe-enterprise-auth-token', 'development-sign-in'));
      const open = async (address, usable) => {
        const page = await context.newPage();
        const started = performance.now();
        await page.goto(origin + address);
        await page.locator(usable).waitFor();
        // Taken before the wait for the messages below, so that wait isn't part of the time.
        const ms = performance.now() - started;
        if (usable !== 'body') {
          await page.locator('[data-wubao-message-loading]').waitFor({ state: 'detached' });
          // Collected once the messages have loaded. Each round overwrites the list, so the report
          // describes the last one.
          scripts = await page.evaluate(loadedScripts);
        }
        await page.close();
        return ms;
      };
      times.empty.push(await open('/health', 'body'));
      times.shell.push(await open('/', 'main textarea:not([aria-hidden])'));
      await context.close();
    }
  });
  // Seven rounds put the median at index 3.
  const middle = list => list.sort((a, b) => a - b)[Math.floor(rounds / 2)];
  const [empty, shell] = [middle(times.empty), middle(times.shell)];
  const bytes = scripts.reduce((sum, script) => sum + script.bytes, 0);
  // `sections/chat/` is allowed, so `sections/library/index.ts` would be listed while
  // `sections/chat/index.ts` would not.
  const foreign = (await sourcesOf(scripts)).filter(path => /^(sections\/(?!chat\/)|applications\/)/.test(path));
  return [
    `empty page ${empty.toFixed(0)} ms, chat ${shell.toFixed(0)} ms: ${(shell / empty).toFixed(1)} times`,
    `${Math.round(bytes / 1024)} KB in ${scripts.length} scripts`,
    `code of other sections and of applications: ${foreign.length ? `MISSED, ${foreign.join(', ')}` : 'none'} (aim: none)`,
  ];
}

/**
 * Runs in the page. Sizes are those after decompression, and the leading slash is dropped so that
 * `/assets/a.js` compares equal to a chunk's `assets/a.js`.
 */
const loadedScripts = () =>
  performance
    .getEntriesByType('resource')
    .filter(entry => entry instanceof PerformanceResourceTiming)
    .filter(entry => entry.name.endsWith('.js'))
    .map(entry => ({ file: new URL(entry.name).pathname.slice(1), bytes: entry.decodedBodySize }));

/** The source files in these scripts, relative to `ui/src`. A script's name doesn't show them, so the UI is built once more, in memory. */
async function sourcesOf(scripts) {
  const { build } = await import('vite');
  const built = await build({ configFile: join(root, 'ui/vite.config.ts'), logLevel: 'warn', build: { write: false } });
  // Assets such as style sheets have no modules, so only chunks are searched.
  const chunks = 'output' in built ? built.output.filter(file => file.type === 'chunk') : [];
  return scripts.flatMap(({ file }) => {
    const chunk = chunks.find(({ fileName }) => fileName === file);
    // A script without a matching chunk means that the server delivers another build, whose
    // sources this one couldn't tell.
    if (!chunk) throw new Error(`${file} is not built from the present sources`);
    return chunk.moduleIds.map(id => relative(join(root, 'ui/src'), id).replaceAll(sep, '/'));
  });
}
