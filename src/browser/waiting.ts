import type { WebContents } from 'electron';
import { nextLoadEnd } from '../callInPage';

/** The value, or undefined when it fails or takes too long. */
export async function within<Value>(limitMs: number, value: Promise<Value>): Promise<Value | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<undefined>(done => {
    timer = setTimeout(done, limitMs, undefined);
  });
  try {
    return await Promise.race([value, late]);
  } catch {
    return undefined; // callers treat a failure as a missing value
  } finally {
    clearTimeout(timer);
  }
}

/** Loads an address and waits until loading has stopped or failed, but no longer than the limit. */
export async function loadWithin(limitMs: number, contents: WebContents, address: string): Promise<void> {
  const loaded = contents
    .loadURL(address)
    .catch(() => {}) // the page displays the load error
    .then(() => stopped(contents));
  await within(limitMs, loaded);
}

/** Resolves when loading has stopped, including any redirects. */
async function stopped(contents: WebContents): Promise<void> {
  if (!contents.isDestroyed() && contents.isLoading()) await nextLoadEnd(contents);
}

/** Calls `report` once, shortly after one or more calls. After `cancel` it is never called again. */
export function batched(report: () => void, delayMs = 30) {
  let timer: NodeJS.Timeout | undefined;
  let isCancelled = false;
  const request = () => {
    if (isCancelled) return;
    timer ??= setTimeout(() => {
      timer = undefined;
      report();
    }, delayMs);
  };
  const cancel = () => {
    isCancelled = true;
    clearTimeout(timer);
  };
  return Object.assign(request, { cancel });
}
