import {
  type DownloadItem,
  type OnCompletedListenerDetails,
  type OnErrorOccurredListenerDetails,
  type SaveDialogOptions,
  session,
  type WebContents,
} from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import type { Log, Notice } from '../shell';
import { openBrowserSession, prepareBrowserSession } from './pages';
import { emptyPopups } from './tabs';

interface RequestObserver {
  onCompleted?(request: OnCompletedListenerDetails): void;
  onErrorOccurred?(request: OnErrorOccurredListenerDetails): void;
}
/** Returns true if it has handled the download by cancelling it or setting its save path. It must do so synchronously. */
export type DownloadTaker = (item: DownloadItem, page: WebContents) => boolean;

/** `showOverwriteConfirmation`. For downloads the runtime reads only the number that it uses inside, and ignores the names. */
const askBeforeReplacing = 8 as unknown as SaveDialogOptions['properties'];

/**
 * Requests and downloads of all browsed pages. The runtime allows one request observer per session and one decision per download; this
 * module notifies any number of observers, and gives a download to the first handler that takes it.
 */
export function createBrowserSession({ ipc, log, notifyUser }: { ipc: Pick<Ipc, 'push'>; log: Log; notifyUser(notice: Notice): void }) {
  const observers = new Set<RequestObserver>();
  const takers = new Set<DownloadTaker>();
  const flood = createFloodGate(site =>
    notifyUser({ title: '已阻止网页连续下载', body: `${site} 自动下载了多个文件，后面的已取消。需要时请在网页上点击下载` }),
  );

  const notify = <Name extends keyof RequestObserver>(name: Name, request: Parameters<NonNullable<RequestObserver[Name]>>[0]) => {
    for (const observer of observers) observer[name]?.(request as never);
  };
  /** Listen to requests only while there is an observer. */
  const listen = (isWanted: boolean) => {
    const { webRequest } = openBrowserSession();
    webRequest.onCompleted(isWanted ? request => notify('onCompleted', request) : null);
    webRequest.onErrorOccurred(isWanted ? request => notify('onErrorOccurred', request) : null);
  };

  const prepareDownload = (_event: unknown, item: DownloadItem) => {
    // Without a title of its own, the dialog shows the file's address. On Linux it replaces existing files without asking unless told to.
    item.setSaveDialogOptions({ title: '保存文件', properties: askBeforeReplacing });
    // The runtime keeps a download that has broken off, in case it is resumed, and never reports its end.
    item.on('updated', (event, state) => {
      if (state !== 'interrupted') return;
      item.emit('done', event, state);
      item.cancel();
    });
  };
  session.defaultSession.on('will-download', prepareDownload);
  // The application's own pages report a saved file only once it is there. A download may have lost its page.
  session.defaultSession.on('will-download', (_event, item, page?: WebContents) =>
    item.once('done', (_done, state) => page && ipc.push(page, qiwuBridge.onDownloadEnd, { url: item.getURL(), state })),
  );
  prepareBrowserSession(pages => pages.on('will-download', prepareDownload).on('will-download', handleDownload));

  function handleDownload(_event: unknown, item: DownloadItem, page: WebContents) {
    // A tab opened only for a download would stay blank, so close it and attribute the download to its opener.
    const opener = emptyPopups.get(page);
    if (opener) setImmediate(() => page.isDestroyed() || page.close());
    for (const take of takers) {
      try {
        if (take(item, opener ?? page)) return;
      } catch (error) {
        log('warn', `[browser] 下载处理失败：${(error as Error).message}`);
      }
    }
    if (page && !flood.mayAsk(item, opener ?? page)) return item.cancel();
    // No handler took it, so the runtime asks the user where to save it, but removes the file without a word if the download fails.
    const name = item.getFilename();
    item.once('done', (_done, state) => {
      if (state === 'interrupted') notifyUser({ title: '下载失败', body: `“${name}”没有下载成功，请重新下载` });
    });
  }

  return {
    /** Observes the requests of all browsed pages until the returned function is called. */
    observeRequests(observer: RequestObserver) {
      observers.add(observer);
      if (observers.size === 1) listen(true);
      return () => {
        if (observers.delete(observer) && observers.size === 0) listen(false);
      };
    },
    /** Handlers are called in the order of registration. */
    takeDownloads(take: DownloadTaker) {
      takers.add(take);
      return () => void takers.delete(take);
    },
  };
}

const gestureMs = 60_000;
/** Downloads that nobody has asked for: this many of a site within this time may ask where to save them. */
const unasked = { count: 2, everyMs: 10_000 };

/** Keeps sites from burying the screen under save dialogs. `onFlood` is called once for each series of downloads. */
function createFloodGate(onFlood: (site: string) => void) {
  const askedFor = new WeakMap<WebContents, { site: string; at: number }>();
  const sites = new Map<string, { times: number[]; cancelledAt: number }>();
  return {
    mayAsk(item: DownloadItem, page: WebContents): boolean {
      const now = Date.now();
      const site = URL.parse(page.isDestroyed() ? item.getURL() : page.getURL())?.host ?? '';
      if (item.hasUserGesture()) askedFor.set(page, { site, at: now });
      const asked = askedFor.get(page);
      if (asked?.site === site && now - asked.at < gestureMs) return true;
      const isRecent = (time: number) => now - time < unasked.everyMs;
      const { times, cancelledAt } = sites.get(site) ?? { times: [], cancelledAt: 0 };
      const recent = times.filter(isRecent);
      const mayAsk = recent.length < unasked.count;
      if (!mayAsk && !isRecent(cancelledAt)) onFlood(site);
      sites.set(site, mayAsk ? { times: [...recent, now], cancelledAt } : { times, cancelledAt: now });
      return mayAsk;
    },
  };
}
export type BrowserSession = ReturnType<typeof createBrowserSession>;
