import { cleanUpOnNavigation } from './dom/highlights';
import { Tendril } from './Tendril';

declare global {
  interface Window {
    Tendril?: typeof Tendril;
  }
}
declare const takeLibrary: ((library: object) => void) | undefined;

window.__TENDRIL_IDS__ ??= [];
// Not an assignment: a setter of the page's own would be handed the class, and a read-only property would throw.
Reflect.defineProperty(window, 'Tendril', { __proto__: null, value: Tendril, configurable: true, writable: true } as PropertyDescriptor);
cleanUpOnNavigation();
console.log('[Tendril] Ready');
// Whoever puts this script into a page inside a function can take the class without any global.
if (typeof takeLibrary === 'function') takeLibrary({ Tendril });
