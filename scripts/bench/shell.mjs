import { withBrowserAndServer } from '../browser.mjs';

export const title = 'From an opened window to a usable chat, signed in';
const rounds = 7;

/** Compares with an empty page from the same server in the same browser. */
export async function measure() {
  /** @type {Record<string, number[]>} */
  const times = { empty: [], shell: [] };
  let bytes = 0;
  await withBrowserAndServer(async (browser, origin) => {
    for (let round = 0; round < rounds; round++) {
      const context = await browser.newContext();
      // The development server accepts this token as its company's owner.
      await context.addInitScript(() => localStorage.setItem('qiwuhe-enterprise-auth-token', 'development-sign-in'));
      const open = async (address, usable) => {
        const page = await context.newPage();
        const started = performance.now();
        await page.goto(origin + address);
        await page.locator(usable).waitFor();
        const ms = performance.now() - started;
        if (usable !== 'body') bytes = await page.evaluate(scriptBytes);
        await page.close();
        return ms;
      };
      times.empty.push(await open('/health', 'body'));
      times.shell.push(await open('/', 'main textarea:not([aria-hidden])'));
      await context.close();
    }
  });
  const middle = list => list.sort((a, b) => a - b)[Math.floor(rounds / 2)];
  const [empty, shell] = [middle(times.empty), middle(times.shell)];
  return [
    `empty page ${empty.toFixed(0)} ms, chat ${shell.toFixed(0)} ms: ${(shell / empty).toFixed(1)} times`,
    `${Math.round(bytes / 1024)} KB of scripts for the first screen`,
  ];
}

const scriptBytes = () =>
  performance
    .getEntriesByType('resource')
    .filter(entry => entry instanceof PerformanceResourceTiming)
    .filter(entry => entry.initiatorType === 'script' || entry.name.endsWith('.js'))
    .reduce((sum, entry) => sum + entry.decodedBodySize, 0);
