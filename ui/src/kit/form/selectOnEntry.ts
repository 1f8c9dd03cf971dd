import type { FocusEvent, MouseEvent } from 'react';

/** The inputs that have been clicked since they were entered. */
const clicked = new WeakSet<HTMLInputElement>();
const isAllSelected = ({ selectionStart, selectionEnd, value }: HTMLInputElement) => selectionStart === 0 && selectionEnd === value.length;

/** For an input with a prefilled number: entering it selects the number, so that typing replaces it. A further click places the cursor. */
export const selectOnEntry = {
  onFocus({ currentTarget: input }: FocusEvent<HTMLInputElement>) {
    clicked.delete(input);
    input.select();
  },
  onMouseDown(event: MouseEvent<HTMLInputElement>) {
    const input = event.currentTarget;
    // A dialog may have focused its first field before the user clicks into it.
    const isEntered = document.activeElement === input && (clicked.has(input) || !isAllSelected(input));
    if (event.button !== 0 || isEntered || input.disabled) return;
    // Otherwise the press would place the cursor and undo the selection.
    event.preventDefault();
    input.focus();
    clicked.add(input);
  },
};
