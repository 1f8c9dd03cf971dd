import type { WebContents } from 'electron';
import type { OverlayFrozen } from '../../common/bridge/browser';
import { pictureOf } from '../pagePicture';
import { within } from './waiting';

interface Options {
  /** The page that is on the screen, or would be without the freeze. */
  shown(): { contents: WebContents; owner: string | null } | undefined;
  /** Repositions the views after `isDetached` has changed. */
  arrange(): void;
  focusHost(): void;
  push(state: OverlayFrozen): void;
}

const captureMs = 800;
const paintMs = 600;
const closingAnimationMs = 220;
const withdrawMs = 90;
/** Overlays for which the view is removed even if no screenshot of the page could be taken. */
const mustCoverPage = (reason: string) => /^(host-dom-overlay|shell|browser-dialog(:.*)?)$/.test(reason);

/** Native views cover all HTML, so a screenshot of the page replaces the view while a dialog is open. */
export function createOverlayFreeze({ shown, arrange, focusHost, push }: Options) {
  const reasons = new Set<string>();
  let detached = false;
  let lastRequest = 0;
  let confirmPaint: (() => void) | undefined;
  let underWay: { done: Promise<void>; cancel(): void } | undefined;
  let release: ReturnType<typeof setTimeout> | undefined;

  function start(): Promise<void> {
    let cancel!: () => void;
    let isCurrent = true;
    const cancelled = new Promise<void>(done => {
      cancel = done;
    });
    const attempt = {
      cancel() {
        isCurrent = false;
        if (underWay === attempt) underWay = undefined;
        cancel();
      },
      done: Promise.race([cancelled, replaceView(() => isCurrent)]),
    };
    underWay = attempt;
    void attempt.done.then(() => {
      if (underWay === attempt) underWay = undefined;
    });
    return attempt.done;
  }

  async function replaceView(isCurrent: () => boolean) {
    const page = shown();
    const image = page && (await within(captureMs, pictureOf(page.contents)));
    if (!isCurrent()) return;
    if (page && image && !image.isEmpty() && shown()?.contents === page.contents) {
      const requestId = ++lastRequest;
      const painted = new Promise<true>(done => {
        confirmPaint = () => done(true);
      });
      push({ frozen: true, image: `data:image/jpeg;base64,${image.toJPEG(85).toString('base64')}`, requestId, owner: page.owner });
      const isPainted = await within(paintMs, painted);
      confirmPaint = undefined;
      if (!isCurrent()) return;
      if (!isPainted) push({ frozen: false });
    } else if (detached)
      push({ frozen: false }); // the screenshot shows a different page
    else if (page && ![...reasons].some(mustCoverPage)) return;
    detached = true;
    arrange();
    focusHost();
  }

  function thaw() {
    underWay?.cancel();
    clearTimeout(release);
    release = setTimeout(() => {
      detached = false;
      arrange();
      release = setTimeout(() => push({ frozen: false }), withdrawMs);
    }, closingAnimationMs);
  }

  return {
    isDetached: () => detached,

    /** Resolves when the dialog can be shown. */
    async setFrozen(frozen: boolean, reason = '') {
      const name = String(reason || 'default');
      if (!frozen) {
        if (reasons.delete(name) && reasons.size === 0) thaw();
        return;
      }
      const isNew = !reasons.has(name);
      reasons.add(name);
      clearTimeout(release);
      if (underWay) await underWay.done;
      else if (isNew && !detached) await start();
    },

    /** The screenshot is on the screen, so the view can be removed without flicker. */
    painted(requestId: unknown) {
      if (!confirmPaint || Number(requestId) !== lastRequest) return false;
      confirmPaint();
      return true;
    },

    /** A different page is now shown and needs its own screenshot. */
    pageChanged() {
      if (reasons.size === 0) return;
      underWay?.cancel();
      void start();
    },

    /** Releases all freezes. */
    reset() {
      reasons.clear();
      underWay?.cancel();
      clearTimeout(release);
      detached = false;
    },
  };
}
