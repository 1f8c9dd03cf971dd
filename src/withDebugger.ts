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
