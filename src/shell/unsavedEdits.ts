import type { BrowserWindow, WebContents } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import { showMessageBox } from '../showMessageBox';

interface Options {
  ipc: Pick<Ipc, 'listen'>;
  mainWindow: { get(): BrowserWindow | undefined; show(): void };
  quit(): void;
  /** Resolves to true if the edits may be discarded. */
  ask?(window: BrowserWindow | undefined): Promise<boolean>;
}

async function askUser(window: BrowserWindow | undefined): Promise<boolean> {
  const question = {
    type: 'warning' as const,
    message: '放弃未保存的修改？',
    detail: '填写的内容还没有保存，离开后会丢失。',
    buttons: ['放弃修改', '取消'],
    defaultId: 1,
    cancelId: 1,
  };
  const { response } = await showMessageBox(question, window);
  return response === 0;
}

/** Asks before quitting, or reloading the main window's page, discards what was typed there. */
export function createUnsavedEdits({ ipc, mainWindow, quit, ask = askUser }: Options) {
  let unsaved = false;
  let asking = false;
  ipc.listen(qiwuBridge.setUnsavedEdits, value => {
    unsaved = value;
  });

  async function askAndLeave(leave: () => void) {
    if (asking) return;
    asking = true;
    mainWindow.show();
    const discards = await ask(mainWindow.get());
    asking = false;
    if (!discards) return;
    unsaved = false;
    leave();
  }

  return {
    /** For the event `before-quit`. Returns false if the user is asked first; quitting then starts again. */
    mayQuit(event: { preventDefault(): void }): boolean {
      if (!unsaved) return true;
      event.preventDefault();
      void askAndLeave(quit);
      return false;
    },

    guardReload(page: WebContents) {
      page.on('did-navigate', () => {
        unsaved = false;
      });
      page.on('will-prevent-unload', event => {
        if (unsaved) void askAndLeave(() => page.reload());
        else event.preventDefault(); // lets the page go
      });
    },
  };
}
