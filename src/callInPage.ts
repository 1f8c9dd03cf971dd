// Every call into a page goes through here, because the runtime's own calls never settle if their document is unloaded.
import type { InsertCSSOptions, WebContents, WebFrameMain } from 'electron';

/** The document that was called has been replaced or closed, or its process has crashed. */
export class DocumentGoneError extends Error {
  constructor(readonly reason: 'replaced' | 'failed' | 'closed' | 'crashed') {
    super({ replaced: '网页已跳转', failed: '网页打开失败', closed: '网页已关闭', crashed: '网页已崩溃' }[reason]);
  }
}

/** Error code of a navigation aborted by a newer one, a download or a stop; the current document stays. */
export const ERR_ABORTED = -3;
const frameCheckMs = 250;

/** Runs a script in the page's document once that has loaded. */
export async function callInPage<Result = unknown>(page: WebContents, code: string, userGesture = false): Promise<Result> {
  while (!page.isDestroyed() && (!page.getURL() || page.isLoadingMainFrame())) await nextLoadEnd(page);
  return untilDocumentUnloads(page, () => page.executeJavaScript(code, userGesture));
}

/** Runs a script immediately, even in a document that is still loading. Defaults to the main frame. */
export function callInFrame<Result = unknown>(
  page: WebContents,
  code: string,
  { frame, userGesture = false }: { frame?: WebFrameMain; userGesture?: boolean } = {},
): Promise<Result> {
  return untilDocumentUnloads(page, () => (frame ?? page.mainFrame).executeJavaScript(code, userGesture) as Promise<Result>, frame);
}

/** Runs a script in all frames of the page; the outcomes are in the order of the frames. */
export async function callInAllFrames(page: WebContents, code: string) {
  const frames = page.isDestroyed() ? [] : page.mainFrame.framesInSubtree;
  return Promise.allSettled(frames.map(frame => callInFrame(page, code, { frame })));
}

/** Adds a style to the page's document and returns the function that removes it. */
export async function addStyle(page: WebContents, css: string, options?: InsertCSSOptions) {
  const key = await untilDocumentUnloads(page, () => page.insertCSS(css, options));
  return () => untilDocumentUnloads(page, () => page.removeInsertedCSS(key));
}

/** Settles when the page has stopped loading or is closed. */
export function nextLoadEnd(page: WebContents): Promise<void> {
  return new Promise(done => {
    const end = () => {
      page.off('did-stop-loading', end);
      page.off('destroyed', end);
      done();
    };
    page.on('did-stop-loading', end);
    page.on('destroyed', end);
  });
}

async function untilDocumentUnloads<Result>(page: WebContents, call: () => Promise<Result>, frame?: WebFrameMain): Promise<Result> {
  if (page.isDestroyed()) throw new DocumentGoneError('closed');
  let stopWatching = () => {};
  const gone = new Promise<never>((_, reject) => {
    // A result that arrives together with the navigation that it caused still counts.
    stopWatching = watchDocument(page, frame, reason => setImmediate(() => reject(new DocumentGoneError(reason))));
  });
  gone.catch(() => {}); // ignored once the call has ended
  try {
    return await Promise.race([call(), gone]);
  } finally {
    stopWatching();
  }
}

/** Reports when the document of the main frame, or of the given frame, is unloaded, until the returned function is called. */
function watchDocument(page: WebContents, frame: WebFrameMain | undefined, onGone: (reason: DocumentGoneError['reason']) => void) {
  const subFrame = frame?.parent ? frame : undefined;
  const isRemoved = () => subFrame !== undefined && (subFrame.isDestroyed() || subFrame.detached);
  const listeners = Object.entries({
    'did-navigate': () => onGone('replaced'),
    // An error page replaces the document without `did-navigate`.
    'did-fail-load': (_event: unknown, code: number, _text: string, _url: string, isMainFrame: boolean) => {
      if (isMainFrame && code !== ERR_ABORTED) onGone('failed');
    },
    'did-frame-navigate': (...details: unknown[]) => {
      const [processId, routingId] = details.slice(5);
      if (isRemoved() || (subFrame && subFrame.processId === processId && subFrame.routingId === routingId)) onGone('replaced');
    },
    'render-process-gone': () => onGone('crashed'),
    destroyed: () => onGone('closed'),
  });
  const events: NodeJS.EventEmitter = page;
  for (const [name, listener] of listeners) events.on(name, listener);
  // No event reports that a frame was removed.
  const timer = subFrame && setInterval(() => isRemoved() && onGone('closed'), frameCheckMs);
  return () => {
    clearInterval(timer);
    for (const [name, listener] of listeners) events.off(name, listener);
  };
}
