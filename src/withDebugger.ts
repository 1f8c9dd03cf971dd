import type { Debugger, WebContents } from 'electron';

/** Who uses a debugger that was attached here. One that something else has attached is never detached. */
const users = new WeakMap<Debugger, Set<object>>();

/** Attaches a page's debugger, and returns the function that gives it back. It is detached when nobody uses it any more. */
export function attachDebugger(page: WebContents): () => void {
  const port = page.debugger;
  if (!port.isAttached()) {
    port.attach('1.3');
    users.set(port, new Set());
  }
  const own = users.get(port);
  const user = {};
  own?.add(user);
  return () => {
    const isLast = own?.delete(user) === true && own.size === 0;
    if (!isLast || own !== users.get(port)) return;
    users.delete(port);
    if (!page.isDestroyed() && port.isAttached()) port.detach();
  };
}

/** Runs `work` with the page's debugger attached. */
export async function withDebugger<Result>(page: WebContents, work: (port: Debugger) => Promise<Result>): Promise<Result> {
  const release = attachDebugger(page);
  try {
    return await work(page.debugger);
  } finally {
    release();
  }
}

/** Runs a script in each document that a page opens from now on, before its own scripts, until the returned function is called. */
export async function addDocumentScript(page: WebContents, source: string): Promise<() => Promise<void>> {
  const release = attachDebugger(page);
  try {
    await page.debugger.sendCommand('Page.enable');
    const { identifier } = await page.debugger.sendCommand('Page.addScriptToEvaluateOnNewDocument', { source });
    return async () => {
      try {
        // Others may still use the debugger, and the script would stay with it.
        await page.debugger.sendCommand('Page.removeScriptToEvaluateOnNewDocument', { identifier });
      } catch {
        // the page has closed, or the script is removed already
      } finally {
        release();
      }
    };
  } catch (error) {
    release();
    throw error;
  }
}
