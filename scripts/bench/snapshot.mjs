/*
 * Passes the built agent script and a new page to `measureSnapshot` and reports both times and
 * their ratio, where a value below 1 means that the agent is faster.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { startBrowser } from '../browser.mjs';
import { root } from '../setup.mjs';
import { load } from '../typescript.mjs';

export const title = "What the web agent reads of a large page, beside Playwright's accessibility snapshot";

export async function measure() {
  const { measureSnapshot } = await load('tendril/testing/bench.ts');
  const browser = await startBrowser();
  try {
    // Reads the build output, so the scripts have to be built beforehand; a missing file ends the
    // benchmark here.
    const script = readFileSync(join(root, 'build/scripts/tendril.js'), 'utf8');
    const { elements, agentMs, playwrightMs, ratio } = await measureSnapshot(await browser.newPage(), script);
    return [
      `${elements} elements: agent ${agentMs.toFixed(0)} ms, Playwright ${playwrightMs.toFixed(0)} ms: ${ratio.toFixed(2)} times (aim: at most 1)`,
    ];
  } finally {
    await browser.close();
  }
}
