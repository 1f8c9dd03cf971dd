import type { WebContents } from 'electron';

/** Runs `work` with the page's debugger attached, then restores the debugger's previous state. */
export async function withDebugger<Result>({ debugger: port }: WebContents, work: () => Promise<Result>): Promise<Result> {
  const isOurs = !port.isAttached();
  if (isOurs) port.attach('1.3');
  try {
    return await work();
  } finally {
    if (isOurs && port.isAttached()) port.detach();
  }
}
