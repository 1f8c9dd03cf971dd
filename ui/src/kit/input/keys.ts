import type { KeyboardEvent as ReactKeyboardEvent } from 'react';

/** True while an input method is still putting a word together: its Enter chooses the word and nothing else. */
export function isComposing(event: KeyboardEvent | ReactKeyboardEvent): boolean {
  const native = 'nativeEvent' in event ? event.nativeEvent : event;
  return native.isComposing || native.keyCode === 229;
}

/** Ctrl or Cmd with Enter belongs to the form around a field, not to the field. */
export const sendsForm = (event: KeyboardEvent | ReactKeyboardEvent): boolean => event.key === 'Enter' && (event.ctrlKey || event.metaKey);
