import type { KeyboardEvent } from 'react';

/** Key handler of clickable elements that are no buttons: Enter and space click them, but not from inside. */
export function activateOnEnterOrSpace(event: KeyboardEvent<HTMLElement>): void {
  if (event.defaultPrevented || event.nativeEvent.isComposing || event.target !== event.currentTarget) return;
  if (event.key !== 'Enter' && event.key !== ' ') return;
  event.preventDefault();
  event.currentTarget.click();
}
