import type { WebContents } from 'electron';
import { attachDebugger } from '../withDebugger';

/** How many tasks work on each page. */
const tasks = new WeakMap<WebContents, number>();
const listeners = new WeakMap<WebContents, () => void>();

export const isTaskPage = (page: WebContents) => Boolean(tasks.get(page));

const acted = 'qiwu-task-acted';

/** Call when a task clicks or types in a page, which may then open windows as it does for its user. */
export const reportAct = (page: WebContents) => void (page as NodeJS.EventEmitter).emit(acted);
export const hearActs = (page: WebContents, hear: () => void) => void (page as NodeJS.EventEmitter).on(acted, hear);

/** Calls `onChange` when a task begins or ends to work on the page. */
export const watchTasks = (page: WebContents, onChange: () => void) => void listeners.set(page, onChange);

/**
 * Makes a page behave as if it had the focus, until the returned function is called. The keyboard stays where it is. Without the focus, a page gets no
 * events when its own scripts go from field to field.
 */
function pretendFocus(page: WebContents): () => void {
  const release = attachDebugger(page);
  const port = page.debugger;
  const focus = (sessionId?: string) => {
    // After a change of the page's process the setting is still on, but has no effect until it changes.
    for (const enabled of [false, true]) port.sendCommand('Emulation.setFocusEmulationEnabled', { enabled }, sessionId).catch(() => {}); // the page has gone
  };
  const onNavigate = () => focus();
  // On a busy computer, the setting can be without effect again once the document is there.
  const onReady = async () => {
    const focused = await port.sendCommand('Runtime.evaluate', { expression: 'document.hasFocus()' }).catch(() => undefined); // the page has gone
    if (focused?.result.value === false) focus();
  };
  const onMessage = (_event: unknown, method: string, { sessionId }: { sessionId?: string }) => {
    if (method === 'Target.attachedToTarget') focus(sessionId); // a frame of another site, which a run has the debugger report
  };
  focus();
  page.on('did-navigate', onNavigate);
  page.on('dom-ready', onReady);
  port.on('message', onMessage);
  return () => {
    page.off('did-navigate', onNavigate);
    page.off('dom-ready', onReady);
    port.off('message', onMessage);
    release();
  };
}

/**
 * Follows a task from page to page. The page that it works on is drawn at the usual speed, also while the user looks elsewhere: an invisible one
 * gets one frame a second, in which animations take many times as long. It also behaves as if it had the focus.
 */
export function createTaskPage() {
  let current: WebContents | undefined;
  let endFocus = () => {};
  function change(page: WebContents, by: 1 | -1) {
    tasks.set(page, (tasks.get(page) ?? 0) + by);
    listeners.get(page)?.();
  }
  return {
    /** Without a page, the task is over. */
    follow(page?: WebContents | null) {
      if (page === current) return;
      if (current) change(current, -1);
      endFocus();
      current = page ?? undefined;
      if (current) change(current, 1);
      endFocus = current && !current.isDestroyed() ? pretendFocus(current) : () => {};
    },
  };
}
