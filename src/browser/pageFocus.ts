import type { BrowserWindow, WebContents } from 'electron';

/** How long the runtime may still move the focus after a window has become active. */
const activationMs = 200;

/**
 * Gives the keyboard back to the page that was in use. When the user returns to a window, the runtime focuses the window's own page, even if
 * another page in it was being used. It can do so more than once, also just after the window has become active.
 */
export function createPageFocus(shown: () => WebContents | undefined) {
  let hasFocus = false;
  return {
    /** One of the pages has the keyboard now. */
    gained() {
      hasFocus = true;
    },
    follow(window: BrowserWindow) {
      let isActive = window.isFocused();
      let activatedAt = 0;
      const restore = () => {
        const page = shown();
        if (hasFocus && !page?.isDestroyed()) page?.focus();
      };
      window.webContents.on('focus', () => {
        if (!isActive || window.isMinimized()) return; // minimising the window moves the focus too
        if (Date.now() - activatedAt < activationMs) restore();
        else hasFocus = false;
      });
      // The user may return by a click on the window's own page.
      window.webContents.on('input-event', (_event, { type }) => {
        if (type !== 'mouseDown' || !hasFocus) return;
        hasFocus = false;
        window.webContents.focus();
      });
      window.on('blur', () => {
        isActive = false;
      });
      window.on('focus', () => {
        isActive = true;
        activatedAt = Date.now();
        restore();
      });
    },
  };
}
