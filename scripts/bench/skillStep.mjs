/*
 * Has `measureSteps` time the steps on a new page and turns each result into a line with both
 * durations in whole milliseconds; the browser is closed even if a step fails.
 */
import { startBrowser } from '../browser.mjs';
import { load } from '../typescript.mjs';

export const title = 'What a replayed step takes beyond its prescribed waits, beside the same step with Playwright';

export async function measure() {
  const { measureSteps } = await load('src/skills/testing/bench.ts');
  const browser = await startBrowser();
  try {
    const steps = await measureSteps(await browser.newPage());
    return steps.map(
      ({ action, beyondMs, playwrightMs }) =>
        `${action}: ${beyondMs.toFixed(0)} ms beyond its waits (aim: at most 25), Playwright ${playwrightMs.toFixed(0)} ms`,
    );
  } finally {
    await browser.close();
  }
}
