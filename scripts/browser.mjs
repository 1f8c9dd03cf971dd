import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startDevelopmentServer } from './programs.mjs';
import { load } from './typescript.mjs';

/** Starts a headless Chromium, as the tests do. The caller closes it. */
export async function startBrowser() {
  const { launchOptions } = await load('standins/chromium.ts');
  const { chromium } = await import('playwright');
  return chromium.launch(launchOptions('--disable-site-isolation-trials'));
}

/** Runs `work` with its own browser and development server, and cleans up both afterwards. */
export async function withBrowserAndServer(work) {
  const folder = mkdtempSync(join(tmpdir(), 'bench-server-'));
  const server = await startDevelopmentServer({ data: folder, env: process.env });
  let browser;
  // The browser then closes by itself, and `work` fails as if its page had crashed.
  let isTerminated = false;
  const onTerminate = () => {
    isTerminated = true;
  };
  process.once('SIGTERM', onTerminate);
  try {
    browser = await startBrowser();
    return await work(browser, server.origin);
  } finally {
    await browser?.close();
    await server.stop();
    rmSync(folder, { recursive: true, force: true });
    process.off('SIGTERM', onTerminate);
    if (isTerminated) {
      console.log('  terminated from outside');
      process.exit(143);
    }
  }
}
