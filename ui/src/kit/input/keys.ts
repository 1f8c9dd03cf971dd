import type { KeyboardEvent as ReactKeyboardEvent } from 'react';

/** True while an input method is composing text; its Enter only confirms that text. */
export function isComposing(event: KeyboardEvent | ReactKeyboardEvent): boolean {
  const native = 'nativeEvent' in event ? event.nativeEvent : event;
  return native.isComposing || native.keyCode === 229;
}

/** Ctrl+Enter or Cmd+Enter submits the surrounding form, so fields leave it alone. */
export const sendsForm = (event: KeyboardEvent | ReactKeyboardEvent): boolean => event.key === 'Enter' && (event.ctrlKey || event.metaKey);
