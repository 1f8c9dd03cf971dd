import type { Debugger, WebContents } from 'electron';

/** Runs `work` with the page's debugger attached, then restores the debugger's previous state. */
export async function withDebugger<Result>({ debugger: port }: WebContents, work: (port: Debugger) => Promise<Result>): Promise<Result> {
  const isOurs = !port.isAttached();
  if (isOurs) port.attach('1.3');
  try {
    return await work(port);
  } finally {
    if (isOurs && port.isAttached()) port.detach();
  }
}
