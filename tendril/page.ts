import { cleanUpOnNavigation } from './dom/highlights';
import { Tendril } from './Tendril';

declare global {
  interface Window {
    Tendril?: typeof Tendril;
  }
}

window.__TENDRIL_IDS__ ??= [];
// Not an assignment: a setter of the page's own would be handed the class, and a read-only property would throw.
Reflect.defineProperty(window, 'Tendril', { value: Tendril, configurable: true, writable: true, enumerable: true });
cleanUpOnNavigation();
console.log('[Tendril] Ready');

export { Tendril };
