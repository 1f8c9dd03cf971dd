import type { WebContents } from 'electron';
import { codeBridge } from '../../common/bridge/code';
import type { CodeTaskProgressEvent, CodeTaskSnapshot } from '../../common/codeTask';
import type { Ipc } from '../ipc';

export type TaskAudience = ReturnType<typeof createTaskAudience>;

/** The pages that receive code task events. Each gets the events of all tasks and filters them by session and execution. */
export function createTaskAudience({ push }: Pick<Ipc, 'push'>) {
  const pages = new Set<WebContents>();

  function subscribe(page?: WebContents) {
    if (!page || page.isDestroyed() || pages.has(page)) return;
    pages.add(page);
    page.once('destroyed', () => pages.delete(page));
  }

  function broadcast(send: (page: WebContents) => void) {
    for (const page of [...pages]) {
      try {
        if (page.isDestroyed()) pages.delete(page);
        else send(page);
      } catch {
        pages.delete(page); // the page is closing
      }
    }
  }

  return {
    subscribe,
    /** An event that was not recorded (null) is not sent. */
    progress(event: CodeTaskProgressEvent | null, origin?: WebContents) {
      subscribe(origin);
      if (event) broadcast(page => push(page, codeBridge.onProgress, event));
    },
    taskState(snapshot: CodeTaskSnapshot | null, origin?: WebContents) {
      subscribe(origin);
      if (snapshot) broadcast(page => push(page, codeBridge.onTaskState, snapshot));
    },
  };
}
