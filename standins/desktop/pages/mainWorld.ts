// Runs in the page's own world, in every frame that gets the preload script, before the page's scripts.
import { deepFreeze, joinWorlds } from './joinWorlds';

const { defineProperty } = Object;

// The preload script's world announces itself once, passing the element that both then use to communicate.
document.addEventListener(
  'desktop-worlds',
  event => {
    event.stopImmediatePropagation();
    const line = (event as MouseEvent).relatedTarget!;
    joinWorlds(line, 'main', 'preload', (name, value) => {
      if (name in window) throw new Error('Cannot bind an API on top of an existing property on the window object');
      defineProperty(window, name, { value: deepFreeze(value), enumerable: true });
    });
  },
  { once: true, capture: true },
);
