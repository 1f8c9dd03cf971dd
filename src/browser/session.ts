import {
  type DownloadItem,
  type OnCompletedListenerDetails,
  type OnErrorOccurredListenerDetails,
  session,
  type WebContents,
} from 'electron';
import type { Log } from '../shell';
import { BROWSER_PARTITION } from './pages';
import { emptyPopups } from './tabs';

interface RequestObserver {
  onCompleted?(request: OnCompletedListenerDetails): void;
  onErrorOccurred?(request: OnErrorOccurredListenerDetails): void;
}
/** Answers true when it has taken the download: cancelled it or given it a place. It must do so before it returns. */
export type DownloadTaker = (item: DownloadItem, page: WebContents) => boolean;

/**
 * The network life of all browsed pages. The runtime knows one observer of a session's requests and one decision about
 * each download; here everyone who wants to know is told, and the first who takes a download has it.
 */
export function createBrowserSession({ log }: { log: Log }) {
  const { webRequest } = session.fromPartition(BROWSER_PARTITION);
  const observers = new Set<RequestObserver>();
  const takers = new Set<DownloadTaker>();

  const tell = <Name extends keyof RequestObserver>(name: Name, request: Parameters<NonNullable<RequestObserver[Name]>>[0]) => {
    for (const observer of observers) observer[name]?.(request as never);
  };
  /** Without an observer the runtime has nothing to report. */
  const listen = (isWanted: boolean) => {
    webRequest.onCompleted(isWanted ? request => tell('onCompleted', request) : null);
    webRequest.onErrorOccurred(isWanted ? request => tell('onErrorOccurred', request) : null);
  };

  session.fromPartition(BROWSER_PARTITION).on('will-download', (_event, item, page) => {
    // A tab that was opened for a file alone would stay blank: the download is its opener's and goes on without it.
    const opener = emptyPopups.get(page);
    if (opener) setImmediate(() => page.isDestroyed() || page.close());
    for (const take of takers) {
      try {
        if (take(item, opener ?? page)) return;
      } catch (error) {
        log('warn', `[browser] 下载处理失败：${(error as Error).message}`);
      }
    }
    // Nobody took it: the runtime asks the user where it goes.
  });

  return {
    /** Hears of the requests of all browsed pages until the returned function is called. */
    observeRequests(observer: RequestObserver) {
      observers.add(observer);
      if (observers.size === 1) listen(true);
      return () => {
        if (observers.delete(observer) && observers.size === 0) listen(false);
      };
    },
    /** Asked after those who came before. */
    takeDownloads(take: DownloadTaker) {
      takers.add(take);
      return () => void takers.delete(take);
    },
  };
}
export type BrowserSession = ReturnType<typeof createBrowserSession>;
