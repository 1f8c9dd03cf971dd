/*
 * Holds the one page that has the keyboard focus and tells both pages when it changes.
 */
import { createEvent } from './event';
import type { WebContents } from './webContents';

let focused: WebContents | undefined;

/** The page that gets the keys. */
export const focusedPage = () => (focused?.isDestroyed() ? undefined : focused);

export function focusPage(page: WebContents | undefined) {
  if (page === focused) return;
  const before = focusedPage();
  // Set before the events, so their listeners already see the new page.
  focused = page;
  before?.emit('blur', createEvent());
  page?.emit('focus', createEvent());
}
