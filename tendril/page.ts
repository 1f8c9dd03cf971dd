import { cleanUpOnNavigation } from './dom/highlights';
import { Tendril } from './Tendril';

declare global {
  interface Window {
    Tendril?: typeof Tendril;
  }
}

window.__TENDRIL_IDS__ ??= [];
window.Tendril = Tendril;
cleanUpOnNavigation();
console.log('[Tendril] Ready');
