import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { appRoot } from './paths';

const texts = new Map<string, string>();

/** The text of a script that is put into pages: one of `pages/scripts`, or `tendril`. */
export const pageScript = (name: string) => readBuilt(`scripts/${name}.js`);

/**
 * An expression that calls the module `pages/calls/<name>` in a page and leaves nothing there. The exports of `library`
 * are its second argument: they don't pass through a global, which the page could have taken.
 */
export function pageCall(name: string, argument: unknown, library?: 'tendril'): string {
  const values = [JSON.stringify(argument) ?? 'undefined', ...(library ? [library] : [])];
  return `(() => { ${library ? pageScript(library) : ''}; ${readBuilt(`calls/${name}.js`)}; return call.default(${values.join(', ')}); })()`;
}

function readBuilt(path: string): string {
  let text = texts.get(path);
  if (text === undefined) {
    text = readFileSync(join(appRoot, 'build', path), 'utf8');
    texts.set(path, text);
  }
  return text;
}
