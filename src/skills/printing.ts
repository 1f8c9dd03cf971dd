import type { WebContents } from 'electron';
import { hearOpened } from '../browser';
import { callInAllFrames } from '../callInPage';
import { attachDebugger } from '../withDebugger';

/** What a page writes to its console in place of printing. */
const printed = '网页要求打印，任务执行时没有打印';

/**
 * Pages may go on only when they hear of the end. They also print windows and frames that they have just written, which no script from outside
 * reaches in time.
 */
const replace = `(() => {
  const { open, console: { info } } = window;
  if (open.own) return;
  const holdBack = page => {
    try {
      const own = page.print;
      if (own.own) return;
      page.print = Object.assign(() => {
        info('${printed}');
        for (const name of ['beforeprint', 'afterprint']) page.dispatchEvent(new Event(name));
      }, { own });
    } catch {
      // none was opened, or it shows another site
    }
  };
  holdBack(window);
  window.open = Object.assign((...given) => {
    const page = open.apply(window, given);
    holdBack(page);
    return page;
  }, { own: open });
  const holdBackFrames = () => {
    for (let at = 0; window.open.own && at < window.length; at++) holdBack(window[at]);
  };
  document.addEventListener('load', holdBackFrames, true);
  // A frame's first document may print while it loads, and this script doesn't run there. It keeps what is set in the empty frame.
  new MutationObserver(holdBackFrames).observe(document, { childList: true, subtree: true });
})()`;
const restore = `for (const name of ['print', 'open']) if (window[name].own) window[name] = window[name].own`;

/** Lets pages go on at once when they print: the runtime would wait for somebody to answer its dialog. */
export function holdBackPrinting({ onPrint, onWindow }: { onPrint(remark: string): void; onWindow(page: WebContents): void }) {
  const releases = new Map<WebContents, () => void>();
  const onMessage = ({ message }: Electron.WebContentsConsoleMessageEventParams) => message === printed && onPrint(printed);
  /** Holds for this page and the windows that it opens, until the end of the run. Such a window may print after that: its document stays as it is. */
  function follow(page: WebContents, isOpened = false) {
    if (releases.has(page) || page.isDestroyed()) return;
    const release = attachDebugger(page);
    const hold = () => callInAllFrames(page, replace);
    const stopHearing = hearOpened(page, opened);
    page.on('console-message', onMessage);
    page.on('did-frame-navigate', hold); // the script below reaches neither frames of other sites nor a new window without an opener
    releases.set(page, () => {
      page.off('did-frame-navigate', hold);
      page.off('console-message', onMessage);
      stopHearing();
      void (isOpened ? release() : callInAllFrames(page, restore).finally(release));
    });
    const prepared = [
      page.debugger.sendCommand('Page.enable'),
      page.debugger.sendCommand('Page.addScriptToEvaluateOnNewDocument', { source: replace }),
      hold(),
    ];
    void Promise.allSettled(prepared); // the page may go meanwhile
  }
  function opened(page: WebContents) {
    onWindow(page);
    follow(page, true);
  }
  return {
    follow: (page: WebContents) => follow(page),
    end() {
      for (const release of releases.values()) release();
      releases.clear();
    },
  };
}
