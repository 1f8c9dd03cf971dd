import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { appRoot } from './paths';

const texts = new Map<string, string>();

/** The text of a script that is put into pages: one of `pages/scripts`, or `tendril`. */
export function pageScript(name: string): string {
  let text = texts.get(name);
  if (text === undefined) {
    text = readFileSync(join(appRoot, 'build/scripts', `${name}.js`), 'utf8');
    texts.set(name, text);
  }
  return text;
}
