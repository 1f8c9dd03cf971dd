/*
 * Holds the single page with the keyboard focus and, when it changes, emits blur on the old one,
 * then focus on the new.
 */
import { createEvent } from '../app/event';
import type { WebContents } from '../page/webContents';

let focused: WebContents | undefined;

/** The page that has the keyboard focus. */
export const focusedPage = () => (focused?.isDestroyed() ? undefined : focused);

export function focusPage(page: WebContents | undefined) {
  if (page === focused) return;
  const before = focusedPage();
  // Set before the events go out, so a listener that asks for the focused page gets the new one.
  focused = page;
  before?.emit('blur', createEvent());
  page?.emit('focus', createEvent());
}
