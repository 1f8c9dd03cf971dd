import { isFormatOf } from './fieldValues';
import { memory } from './memory';

/** Fires a focus event where the browser doesn't. */
export const sendFocus = (element: Element | null, type: string, bubbles: boolean, relatedTarget: Element | null) =>
  element !== document.body && element?.dispatchEvent(new FocusEvent(type, { bubbles, composed: true, relatedTarget }));

/**
 * Fields are filled without the focus, because many open a list when they get it. Pages often check, format or save a field only when the user
 * leaves it, so it is told that. Returns whether there was such a field.
 */
export function leaveFilledField(next: Element): boolean {
  const { filled, filledWith = '', formatted } = memory();
  if (!filled || filled.contains(next)) return false;
  memory().filled = undefined;
  if (!filled.isConnected || filled === document.activeElement) return false;
  sendFocus(filled, 'blur', false, next);
  sendFocus(filled, 'focusout', true, next);
  // Frameworks show a changed value a little later. It may be another value, such as the highest one that the field allows.
  setTimeout(() => {
    if (isFormatOf(filled.value, filledWith)) formatted.set(filled, filled.value);
  });
  return true;
}
