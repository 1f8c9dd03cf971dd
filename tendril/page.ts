import { cleanUpOnNavigation } from './dom/highlights';
import { Tendril } from './Tendril';

declare global {
  interface Window {
    Tendril?: typeof Tendril;
  }
}
declare const takeLibrary: ((library: object) => void) | undefined;

window.__TENDRIL_IDS__ ??= [];
// Not an assignment: a setter defined by the page would receive the class, and a read-only property would throw.
Reflect.defineProperty(window, 'Tendril', { __proto__: null, value: Tendril, configurable: true, writable: true } as PropertyDescriptor);
cleanUpOnNavigation();
console.log('[Tendril] Ready');
// A host that wraps this script in a function can receive the class without using a global.
if (typeof takeLibrary === 'function') takeLibrary({ Tendril });
