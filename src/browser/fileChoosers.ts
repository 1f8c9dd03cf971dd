import type { WebContents } from 'electron';
import { pageBridge } from '../../common/browser/pageBridge';
import { callInAllFrames } from '../callInPage';
import type { Ipc } from '../ipc';
import { pageScript } from '../pageScript';
import type { Log } from '../shell';
import type { RecorderHooks } from './recorderHooks';

/** A script for a page's main world that blocks or unblocks the system's file choosers. */
const aiFileChooserGuardScript = (isBlocked: boolean) =>
  `window.__qiwuAiFileChooserBlocked = ${isBlocked};\n${pageScript('fileChooserGuard')}`;

interface Options {
  ipc: Ipc;
  log: Log;
  activePage(): WebContents | null;
  /** Tabs and hosted applications of the main window. */
  isOwnPage(page: WebContents): boolean;
  /** The page that a browser task works on, in its own window. */
  isRoutedPage(page: WebContents): boolean;
  recorder(): RecorderHooks | undefined;
}

/** Blocks file choosers while the AI or the recorder is working, and records that a page tried to open one. */
export function createFileChooserGuard({ ipc, log, activePage, isOwnPage, isRoutedPage, recorder }: Options) {
  let isBlocked = false;
  let wasBlocked = false;
  const guarded = new Set<WebContents>();
  const watched = new WeakSet<WebContents>();

  async function guard(page: WebContents) {
    if (page.isDestroyed()) return;
    if (isBlocked) guarded.add(page);
    await callInAllFrames(page, aiFileChooserGuardScript(isBlocked)); // a frame that is unloaded meanwhile needs no guard
  }

  ipc.listenFrom(pageBridge.fileChooserBlocked, (caller, chooser) => {
    const isOwn = isOwnPage(caller);
    if (isOwn && recorder()?.isRecording()) {
      try {
        recorder()?.onFileChooserTriggered(caller.id, typeof chooser === 'object' && chooser ? chooser : {});
      } catch (error) {
        log('warn', `录制阶段识别上传文件入口失败：${(error as Error).message}`);
      }
    }
    if (isBlocked && (isOwn || isRoutedPage(caller))) wasBlocked = true;
  });

  return {
    /** Call for every page that automation may act on later. */
    watch(page: WebContents) {
      if (watched.has(page)) return;
      watched.add(page);
      page.on('did-frame-finish-load', () => {
        if (isBlocked) void guard(page);
      });
      page.once('destroyed', () => guarded.delete(page));
    },
    /** Called when the page becomes the one that automation acts on. */
    activated(page: WebContents | null) {
      if (isBlocked && page) void guard(page);
    },
    async setAiFileChooserBlocked(blocked: boolean) {
      isBlocked = blocked === true;
      const page = activePage();
      // Unblocking also covers the pages that were active earlier.
      const pages = new Set(isBlocked ? [] : guarded);
      if (page) pages.add(page);
      if (!isBlocked) guarded.clear();
      await Promise.all(Array.from(pages, guard));
    },
    resetAiFileChooserBlockedResult() {
      wasBlocked = false;
    },
    consumeAiFileChooserBlockedResult() {
      const result = wasBlocked;
      wasBlocked = false;
      return result;
    },
  };
}
