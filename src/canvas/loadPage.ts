import type { WebContents } from 'electron';
import { ERR_ABORTED } from '../callInPage';

/** Loads a page. A redirect during the load, or the page being closed, is not a failure. */
export async function loadPage(contents: WebContents, url: string) {
  const wasStatus = contents.getURL().startsWith('data:');
  try {
    await contents.loadURL(url);
  } catch (error) {
    if (!contents.isDestroyed() && (error as { errno?: number }).errno !== ERR_ABORTED) throw error;
  }
  // The Back button must not return to “正在启动”, which would never finish.
  if (wasStatus && !contents.isDestroyed()) contents.navigationHistory.clear();
}
