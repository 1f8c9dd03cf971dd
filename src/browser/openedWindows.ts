import type { WebContents } from 'electron';

const opened = 'qiwu-window-opened';

/** Call for a window that a page has opened, before it loads. */
export function reportOpened(page: WebContents, opener: WebContents) {
  (opener as NodeJS.EventEmitter).emit(opened, page);
}

/** Reports the windows that a page opens, before they load, until the returned function is called. */
export function hearOpened(opener: WebContents, hear: (page: WebContents) => void) {
  const events: NodeJS.EventEmitter = opener;
  events.on(opened, hear);
  return () => void events.off(opened, hear);
}

/**
 * Call before a window that a page has opened is handed to the runtime. The runtime knows one window of each name in the whole application, and loads
 * the address of every later one there, whichever site opens it. Chromium itself finds the window that a page may use again.
 */
export function forgetWindowName(page: WebContents) {
  process.nextTick(() => {
    // The runtime now listens for the window's end, when it forgets the name. Only that listener is called: others may count the window as closed.
    for (const listener of page.listeners('destroyed')) if (/FrameName/i.test(String(listener))) listener();
  });
}
