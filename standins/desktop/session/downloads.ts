import { EventEmitter } from 'node:events';
import { copyFileSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { SaveDialogOptions } from 'electron';
import { app } from '../app/app';
import { createEvent } from '../app/event';
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';
import { WebContents } from '../page/webContents';
import { dialog } from '../system/dialogs';

type State = 'progressing' | 'completed' | 'cancelled' | 'interrupted';

/**
 * One download. Chromium writes it under a temporary name, and it is moved to the application's save path at the end. Chromium can't pause
 * a download, so pausing only delays its completion.
 */
export class DownloadItem extends EventEmitter {
  saveDialogOptions: SaveDialogOptions = {};
  #state: State = 'progressing';
  #savePath = '';
  #received = 0;
  #total: number;
  #paused = false;
  #finished = false;

  constructor(
    private readonly begun: Protocol.Browser.downloadWillBeginPayload,
    private readonly file: string,
    private readonly response: { mimeType?: string; disposition?: string },
    total: number,
    private readonly stop: () => void,
  ) {
    super();
    this.#total = total;
  }

  getURL = () => this.begun.url;
  /** Chromium's protocol doesn't tell. */
  hasUserGesture = () => true;
  getFilename = () => this.begun.suggestedFilename;
  getMimeType = () => this.response.mimeType ?? '';
  getContentDisposition = () => this.response.disposition ?? '';
  getTotalBytes = () => this.#total;
  getReceivedBytes = () => this.#received;
  getState = () => this.#state;
  getSavePath = () => this.#savePath;
  setSavePath(path: string) {
    this.#savePath = path;
  }
  setSaveDialogOptions(options: SaveDialogOptions) {
    this.saveDialogOptions = options;
  }
  canResume = () => this.#paused;
  pause() {
    this.#paused = true;
    this.emit('updated', createEvent(), 'progressing');
  }
  resume() {
    this.#paused = false;
    if (this.#finished) this.#complete();
  }
  cancel() {
    if (this.#state !== 'progressing') return;
    this.stop();
    this.#end('cancelled');
  }

  progress({ totalBytes, receivedBytes, state }: Protocol.Browser.downloadProgressPayload) {
    if (this.#state !== 'progressing') return;
    this.#total = totalBytes || this.#total;
    this.#received = receivedBytes;
    if (state === 'canceled') return this.#end('interrupted');
    if (!this.#paused) this.emit('updated', createEvent(), 'progressing');
    if (state !== 'completed') return;
    this.#finished = true;
    this.#complete();
  }

  /** Moves the file to its save path, once the download has finished and the path is known. */
  #complete() {
    if (this.#paused || !this.#savePath || this.#state !== 'progressing') return;
    try {
      mkdirSync(dirname(this.#savePath), { recursive: true });
      move(this.file, this.#savePath);
      this.#end('completed');
    } catch (error) {
      console.error(error);
      this.#end('interrupted');
    }
  }
  chosen(path: string | undefined) {
    if (!path) return this.cancel();
    this.#savePath = path;
    if (this.#finished) this.#complete();
  }
  #end(state: State) {
    this.#state = state;
    if (state !== 'completed') rmSync(this.file, { force: true });
    // a caller that cancels immediately may add its listener only afterwards
    setImmediate(() => this.emit('done', createEvent(), state));
  }
}

/**
 * Tracks the downloads of one session and emits `will-download` for each. Returns the function that claims them again: other clients of the same
 * Chromium take them over while they are attached, and nobody gets them afterwards.
 */
export function followDownloads(
  session: EventEmitter,
  { browser, browserContextId, folder }: { browser: DevtoolsSession; browserContextId?: string; folder: string },
) {
  mkdirSync(folder, { recursive: true });
  const behavior = { behavior: 'allowAndName', browserContextId, downloadPath: folder, eventsEnabled: true } as const;
  const claim = () => void browser.trySend('Browser.setDownloadBehavior', behavior);
  claim();
  const begun = new Map<string, Protocol.Browser.downloadWillBeginPayload>();
  const items = new Map<string, DownloadItem>();

  browser.on('Browser.downloadWillBegin', event => {
    const page = WebContents.ofFrame(event.frameId);
    // skip other sessions of the same Chromium; a download without a page belongs to the default context
    if (page ? (page.session as unknown) !== session : browserContextId !== undefined) return;
    begun.set(event.guid, event);
  });
  // wait for the first progress event, which has the size that listeners need
  browser.on('Browser.downloadProgress', progress => {
    const { guid } = progress;
    const start = begun.get(guid);
    begun.delete(guid);
    if (start) items.set(guid, offer(start, progress));
    items.get(guid)?.progress(progress);
    if (progress.state !== 'inProgress') items.delete(guid);
  });

  return claim;

  function offer(start: Protocol.Browser.downloadWillBeginPayload, { totalBytes }: Protocol.Browser.downloadProgressPayload) {
    const page = WebContents.ofFrame(start.frameId);
    const cancel = () => browser.trySend('Browser.cancelDownload', { guid: start.guid, browserContextId });
    const item = new DownloadItem(start, join(folder, start.guid), page?.requests.documentResponse(start.url) ?? {}, totalBytes, cancel);
    const event = createEvent();
    session.emit('will-download', event, item, page);
    if (event.defaultPrevented) item.cancel();
    else if (!item.getSavePath() && item.getState() === 'progressing') {
      const defaultPath = join(app.getPath('downloads'), item.getFilename());
      // For downloads the application gives the properties as Electron's internal number.
      void dialog
        .showSaveDialog({ title: item.getURL(), defaultPath, ...item.saveDialogOptions, properties: undefined })
        .then(({ filePath }) => item.chosen(filePath));
    }
    return item;
  }
}

function move(from: string, to: string) {
  try {
    renameSync(from, to);
  } catch {
    copyFileSync(from, to); // the target is on another disk
    rmSync(from);
  }
}
