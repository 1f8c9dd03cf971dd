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
  try {
    browser = await startBrowser();
    return await work(browser, server.origin);
  } finally {
    await browser?.close();
    await server.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
