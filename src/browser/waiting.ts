import type { WebContents } from 'electron';

/** The value, or undefined when it fails or takes too long. */
export async function within<Value>(limitMs: number, value: Promise<Value>): Promise<Value | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<undefined>(done => {
    timer = setTimeout(done, limitMs, undefined);
  });
  try {
    return await Promise.race([value, late]);
  } catch {
    return undefined; // for those who ask this way a failure is an absence
  } finally {
    clearTimeout(timer);
  }
}

/** Loads an address and waits until loading has stopped or failed, but no longer than the limit. */
export async function loadWithin(limitMs: number, contents: WebContents, address: string): Promise<void> {
  const loaded = contents
    .loadURL(address)
    .catch(() => {}) // the page itself shows what went wrong
    .then(() => stopped(contents));
  await within(limitMs, loaded);
}

/** Settles when nothing loads any more: a page may send its visitors on. */
export function stopped(contents: WebContents): Promise<void> {
  if (contents.isDestroyed() || !contents.isLoading()) return Promise.resolve();
  return new Promise(done => {
    const end = () => {
      contents.off('did-stop-loading', end);
      contents.off('destroyed', end);
      done();
    };
    contents.on('did-stop-loading', end);
    contents.on('destroyed', end);
  });
}

/** Tells soon, and once for all that happens until then. */
export function toldSoon(tell: () => void, delayMs = 30) {
  let timer: NodeJS.Timeout | undefined;
  const soon = () => {
    timer ??= setTimeout(() => {
      timer = undefined;
      tell();
    }, delayMs);
  };
  return Object.assign(soon, { cancel: () => clearTimeout(timer) });
}
