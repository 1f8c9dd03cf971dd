import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { appRoot } from './paths';

const texts = new Map<string, string>();

/** The text of a script that is injected into pages: one of `pages/scripts`, or `tendril`. */
export const pageScript = (name: string) => readBuilt(`scripts/${name}.js`);

/**
 * An expression that calls the module `pages/calls/<name>` in a page without leaving globals. The exports of the `library` script are its
 * second argument; they are not passed through a global, which the page could have overridden.
 */
export function pageCall(name: string, argument: unknown, library?: 'tendril'): string {
  const loading = library ? `const takeLibrary = taken => { library = taken; }; ${pageScript(library)}` : '';
  return `(library => { ${loading}; ${readBuilt(`calls/${name}.js`)}; return call.default(${JSON.stringify(argument)}, library); })()`;
}

/**
 * A call of a module that is called often. The document keeps the module under a symbol, so that it is sent and compiled only once: `again`
 * gives nothing in a document that has no module yet, which takes `first`. The page can read the argument and answer itself: not for secrets.
 */
export function keptPageCall(name: string, argument: unknown): Record<'again' | 'first', string> {
  const kept = `window[Symbol.for('qiwu.calls.${name}')]`;
  const given = JSON.stringify(argument);
  return {
    again: `${kept}?.(${given})`,
    // Each call has the module's variables anew.
    first: `(${kept} = argument => { ; ${readBuilt(`calls/${name}.js`)}; return call.default(argument); })(${given})`,
  };
}

function readBuilt(path: string): string {
  let text = texts.get(path);
  if (text === undefined) {
    text = readFileSync(join(appRoot, 'build', path), 'utf8');
    texts.set(path, text);
  }
  return text;
}
