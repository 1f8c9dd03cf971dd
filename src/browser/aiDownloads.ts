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

/** Answers true when it takes the download. It must set the save path and answer before it returns. */
export type AiDownloadHandler = (request: AiDownloadRequest) => boolean;

/** Offers the downloads of the pages that automation acts on to a handler. Gives the function that sets it; null clears it. */
export function offerAiDownloads(session: BrowserSession, pages: { isOwn(page: WebContents): boolean; routed(): WebContents | undefined }) {
  let handler: AiDownloadHandler | null = null;
  session.takeDownloads((item, page) => {
    const routed = pages.routed();
    // The window that was opened for the file may have become the routed page in place of its opener.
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
