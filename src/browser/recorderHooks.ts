import type { WebContents } from 'electron';
import type { BlockedFileChooser } from '../../common/browser/pageBridge';

/** What the browser tells the recorder. Its failures are its own: the browser goes on. */
export interface RecorderHooks {
  isRecording(): boolean;
  onTabCreated(pageId: number, address: string): void;
  onNavigate(address: string, title: string, pageId: number): void;
  onActiveWebContentsChanged(page: WebContents | null): void;
  onDownloadTriggered(pageId: number, address: string): void;
  onFileChooserTriggered(pageId: number, chooser: Partial<BlockedFileChooser>): void;
}
