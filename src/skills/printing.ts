import type { WebContents } from 'electron';
import { hearAlerts } from '../browser';
import { callInAllFrames } from '../callInPage';
import { attachDebugger } from '../withDebugger';

/** What a page says in place of printing. */
export const printed = '网页要求打印，任务执行时没有打印';

/** Pages may go on only when they hear of the end. */
const replace = `(() => {
  const { print: own, alert } = window;
  if (own.own) return;
  window.print = Object.assign(() => {
    alert('${printed}');
    for (const name of ['beforeprint', 'afterprint']) dispatchEvent(new Event(name));
  }, { own });
})()`;
const restore = 'if (window.print.own) window.print = window.print.own';

/** Lets pages go on at once when they print: the runtime would wait for somebody to answer its dialog. */
export function holdBackPrinting(onPrint: () => void) {
  const releases = new Map<WebContents, () => void>();
  return {
    /** Holds for this page, until the end of the run. */
    follow(page: WebContents) {
      if (releases.has(page)) return;
      const release = attachDebugger(page);
      const stopHearing = hearAlerts(page, text => text === printed && onPrint());
      releases.set(page, () => {
        stopHearing();
        void callInAllFrames(page, restore).finally(release);
      });
      const prepared = [
        page.debugger.sendCommand('Page.enable'),
        page.debugger.sendCommand('Page.addScriptToEvaluateOnNewDocument', { source: replace }),
        callInAllFrames(page, replace),
      ];
      void Promise.allSettled(prepared); // the page may go meanwhile
    },
    end() {
      for (const release of releases.values()) release();
      releases.clear();
    },
  };
}
