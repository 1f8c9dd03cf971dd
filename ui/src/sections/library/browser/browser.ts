import type { BrowserActions } from './useBrowserActions';
import type { BrowserState } from './useBrowserState';
import type { EntryDrag } from './useEntryDrag';

/** The state and actions passed to every component of a library browser. */
export type Browser = BrowserState & BrowserActions & { drag: EntryDrag };
