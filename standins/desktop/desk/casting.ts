import type { DevtoolsSession } from '../chromium/devtools';
import type { WebContents } from '../page/webContents';

/** A viewer that draws pages and confirms each picture once it is on the screen. */
export interface Watcher {
  picture(page: number, jpeg: Buffer): void;
}

const stream = { format: 'jpeg', quality: 85 } as const;
const settledMs = 150;

/** Streams live pictures of the visible pages while a viewer is connected. */
export class Casting {
  readonly #watchers = new Set<Watcher>();
  readonly #running = new Map<WebContents, () => void>();
  readonly #latest = new Map<number, Buffer>();

  watch(watcher: Watcher): () => void {
    this.#watchers.add(watcher);
    for (const [page, jpeg] of this.#latest) watcher.picture(page, jpeg);
    return () => this.#watchers.delete(watcher);
  }

  /** Starts and stops streams so that exactly these pages have one. */
  show(pages: Set<WebContents>) {
    const wanted = this.#watchers.size > 0 ? pages : new Set<WebContents>();
    for (const [page, stop] of this.#running) if (!wanted.has(page)) stop();
    for (const page of wanted) if (!this.#running.has(page)) this.#start(page);
  }

  #start(page: WebContents) {
    let session: DevtoolsSession | undefined;
    let lookAgain: NodeJS.Timeout | undefined;
    let isSecondLook = false;
    const onFrame: (frame: { data: string; sessionId: number }) => void = ({ data, sessionId }) => {
      session!.trySend('Page.screencastFrameAck', { sessionId });
      // Chromium drops frames while two are unacknowledged, and the last change may be among them, so request a final one.
      clearTimeout(lookAgain);
      if (!isSecondLook)
        lookAgain = setTimeout(() => {
          isSecondLook = true;
          session!.trySend('Page.stopScreencast'); // starting a stream that is already running sends no frame
          session!.trySend('Page.startScreencast', stream);
        }, settledMs);
      isSecondLook = false;
      const jpeg = Buffer.from(data, 'base64');
      if (this.#latest.get(page.id)?.equals(jpeg)) return;
      this.#latest.set(page.id, jpeg);
      for (const watcher of this.#watchers) watcher.picture(page.id, jpeg);
    };
    const stop = () => {
      clearTimeout(lookAgain);
      this.#running.delete(page);
      this.#latest.delete(page.id);
      page.off('destroyed', stop);
      session?.off('Page.screencastFrame', onFrame);
      session?.trySend('Page.stopScreencast');
    };
    this.#running.set(page, stop);
    page.once('destroyed', stop);
    page.opened().then(
      opened => {
        if (this.#running.get(page) !== stop) return;
        session = opened;
        session.on('Page.screencastFrame', onFrame);
        session.trySend('Page.startScreencast', stream);
      },
      () => {}, // closed before it opened
    );
  }
}
