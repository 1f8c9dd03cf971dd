/*
 * Turns a module into one script that sets its exports on globalThis, and builds each pair of
 * entry and global name once.
 */
import { build } from 'esbuild';
import type { Page } from 'playwright';

/** Bundles a module of page code and exposes its exports in the page as `globalName`. */
export async function addModule(page: Page, entry: string, globalName: string): Promise<void> {
  await page.evaluate(await bundleModule(entry, globalName));
}

const texts = new Map<string, Promise<string>>();

export function bundleModule(entry: string, globalName: string): Promise<string> {
  const key = `${entry}|${globalName}`;
  let text = texts.get(key);
  if (!text) {
    text = build({
      entryPoints: [entry],
      bundle: true,
      write: false,
      format: 'iife',
      globalName,
      target: 'chrome120',
      charset: 'utf8',
    }).then(result => `${result.outputFiles[0].text};globalThis.${globalName} = ${globalName}`);
    // The promise is stored, not the text, so calls made during a build share it. A failed build
    // stays stored as well.
    texts.set(key, text);
  }
  return text;
}
