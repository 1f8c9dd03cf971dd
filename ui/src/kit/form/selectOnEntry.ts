import type { FocusEvent, MouseEvent } from 'react';

/** For an input with a prefilled number: entering it selects the number, so that typing replaces it. A further click places the cursor. */
export const selectOnEntry = {
  onFocus: (event: FocusEvent<HTMLInputElement>) => event.currentTarget.select(),
  onMouseDown(event: MouseEvent<HTMLInputElement>) {
    const input = event.currentTarget;
    if (event.button !== 0 || document.activeElement === input || input.disabled) return;
    // Otherwise the press would place the cursor and undo the selection.
    event.preventDefault();
    input.focus();
  },
};
