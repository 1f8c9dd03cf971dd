import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { appRoot } from './paths';

const texts = new Map<string, string>();

/** The text of a script that is put into pages: one of `pages/scripts`, or `tendril`. */
export const pageScript = (name: string) => readBuilt(`scripts/${name}.js`);

/** An expression that calls the module `pages/calls/<name>` in a page and leaves nothing there. */
export function pageCall(name: string, argument: unknown): string {
  return `(() => { ${readBuilt(`calls/${name}.js`)}; return call.default(${JSON.stringify(argument)}); })()`;
}

function readBuilt(path: string): string {
  let text = texts.get(path);
  if (text === undefined) {
    text = readFileSync(join(appRoot, 'build', path), 'utf8');
    texts.set(path, text);
  }
  return text;
}
