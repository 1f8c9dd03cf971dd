import type { KeyboardEvent } from 'react';
import { isComposing } from './keys';

/** Key handler for clickable elements that aren't buttons: Enter and Space click them, unless the key comes from a child. */
export function activateOnEnterOrSpace(event: KeyboardEvent<HTMLElement>): void {
  if (event.defaultPrevented || isComposing(event) || event.target !== event.currentTarget) return;
  if (event.key !== 'Enter' && event.key !== ' ') return;
  event.preventDefault();
  event.currentTarget.click();
}
