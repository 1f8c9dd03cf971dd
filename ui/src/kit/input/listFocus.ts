import type { FocusEvent, KeyboardEvent } from 'react';

const entries = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[data-list-entry]')];

/**
 * For the container of a long list: the list is a single tab stop, and the arrow keys, Home and End move within it. The entries use
 * `listEntry`. Those that can't be chosen are `aria-disabled` but get the focus too, since many in a row would separate the others.
 */
export const listFocus = {
  onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const all = entries(event.currentTarget);
    const at = all.indexOf(event.target as HTMLElement);
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: all.length - 1 }[event.key];
    if (at < 0 || next === undefined) return;
    event.preventDefault();
    all[next]?.focus();
  },
  onFocus(event: FocusEvent<HTMLElement>) {
    const entry = (event.target as HTMLElement).closest<HTMLElement>('[data-list-entry]');
    if (!entry) return;
    for (const other of event.currentTarget.querySelectorAll<HTMLElement>('[data-list-entry][tabindex="0"]'))
      if (other !== entry) other.tabIndex = -1;
    entry.tabIndex = 0;
  },
};

/** Focuses the first entry after Home and the last one after End. */
export const focusOutermost = (list: HTMLElement, key: 'Home' | 'End') =>
  entries(list)
    .at(key === 'End' ? -1 : 0)
    ?.focus();

export const listEntry = (isFirst: boolean) => ({ 'data-list-entry': '', tabIndex: isFirst ? 0 : -1 });
