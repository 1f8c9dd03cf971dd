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
