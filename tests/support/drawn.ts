import type { Page } from 'playwright';

/** Waits until a page that is on the screen has been drawn: what is pressed in a document before, the browser drops. */
export const drawn = (page: Page) => page.waitForFunction(() => performance.getEntriesByType('paint').length > 0);
