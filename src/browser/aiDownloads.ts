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
