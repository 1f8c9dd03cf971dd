import type { BrowserActions } from './useBrowserActions';
import type { BrowserState } from './useBrowserState';
import type { EntryDrag } from './useEntryDrag';

/** What every piece of a library browser is given. */
export type Browser = BrowserState & BrowserActions & { drag: EntryDrag };
