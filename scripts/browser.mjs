import { load } from './typescript.mjs';

/** A Chromium without windows, as the tests use it. The caller closes it. */
export async function startBrowser() {
  const { findChromium } = await load('standins/chromium.ts');
  const { chromium } = await import('playwright');
  return chromium.launch({ executablePath: findChromium(), args: ['--disable-site-isolation-trials', '--lang=zh-CN'] });
}
