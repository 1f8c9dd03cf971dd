import type { WebContents } from 'electron';
import type { BrowserSession } from './session';
import { emptyPopups } from './tabs';

/** A download in progress. */
export interface DownloadItem {
  setSavePath(path: string): void;
  once(event: 'done', listener: (event: unknown, state: string) => void): unknown;
  cancel(): void;
}

export interface AiDownloadRequest {
  url: string;
  fileName?: string;
  mimeType?: string;
  totalBytes?: number;
  item?: DownloadItem;
}

/** Returns true if it takes the download. It must set the save path synchronously. */
export type AiDownloadHandler = (request: AiDownloadRequest) => boolean;

/** Offers downloads from automated pages to a handler. Returns the setter for that handler; null clears it. */
export function offerAiDownloads(session: BrowserSession, pages: { isOwn(page: WebContents): boolean; routed(): WebContents | undefined }) {
  let handler: AiDownloadHandler | null = null;
  session.takeDownloads((item, page) => {
    const routed = pages.routed();
    // A popup opened for the download may have replaced its opener as the routed page.
    const isRouted = routed && (page === routed || page === emptyPopups.get(routed));
    if (typeof handler !== 'function' || !page || !(pages.isOwn(page) || isRouted)) return false;
    const request = {
      url: item.getURL(),
      fileName: item.getFilename(),
      mimeType: item.getMimeType(),
      totalBytes: item.getTotalBytes(),
      item,
      webContents: page,
    };
    return handler(request) === true;
  });
  return (next: AiDownloadHandler | null) => {
    handler = next;
  };
}
