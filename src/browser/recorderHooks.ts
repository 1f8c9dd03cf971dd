import type { WebContents } from 'electron';
import type { BlockedFileChooser } from '../../common/browser/pageBridge';
import type { Log } from '../shell';
import type { BrowserSession } from './session';

/** Events that the browser reports to the recorder. A failure in the recorder doesn't affect the browser. */
export interface RecorderHooks {
  isRecording(): boolean;
  onTabCreated(pageId: number, address: string): void;
  onNavigate(address: string, title: string, pageId: number): void;
  /** The user, not the page itself, is taking it to another address, which `onNavigate` then reports. */
  onUserNavigation(pageId: number): void;
  onActiveWebContentsChanged(page: WebContents | null): void;
  onDownloadTriggered(pageId: number, address: string): void;
  onFileChooserTriggered(pageId: number, chooser: Partial<BlockedFileChooser>): void;
}

type NotifyRecorder = (notify: (hooks: RecorderHooks) => void) => void;

/** Errors thrown by the recorder are logged and don't reach the browser. */
export function createRecorderNotifier(recorder: () => RecorderHooks | undefined, log: Log): NotifyRecorder {
  return notify => {
    try {
      const hooks = recorder();
      if (hooks) notify(hooks);
    } catch (error) {
      log('warn', `[browser] 录制器处理网页事件失败：${(error as Error).message}`);
    }
  };
}

/** A download during a recording becomes a step and is cancelled: no save dialog may cover the page. */
export function recordDownloads(session: BrowserSession, isRecorded: (page: WebContents) => boolean, notifyRecorder: NotifyRecorder) {
  session.takeDownloads((item, page) => {
    if (!page || !isRecorded(page)) return false;
    notifyRecorder(hooks => hooks.onDownloadTriggered(page.id, item.getURL()));
    item.cancel();
    return true;
  });
}
