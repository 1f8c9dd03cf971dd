import type { BrowserWindow, WebContents } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import { showMessageBox } from '../showMessageBox';

interface Options {
  ipc: Pick<Ipc, 'listen'>;
  mainWindow: { get(): BrowserWindow | undefined; show(): void };
  /** What quitting would stop, by name. */
  workToStop(): string[];
  /** Resolves to true if the user agrees. */
  ask?(window: BrowserWindow | undefined, question: Question): Promise<boolean>;
}

interface Question {
  message: string;
  detail: string;
  agree: string;
}

async function askUser(window: BrowserWindow | undefined, { message, detail, agree }: Question): Promise<boolean> {
  const question = { type: 'warning' as const, message, detail, buttons: [agree, '取消'], defaultId: 1, cancelId: 1 };
  const { response } = await showMessageBox(question, window);
  return response === 0;
}

const discardEdits = { message: '放弃未保存的修改？', detail: '填写的内容还没有保存，离开后会丢失。', agree: '放弃修改' };
const stopWork = (names: string[], unsaved: boolean) => ({
  message: '停止正在进行的任务并退出？',
  detail: `正在进行：${names.join('、')}。退出后会停止。${unsaved ? '还没有保存或发送的内容也会丢失。' : ''}`,
  agree: '停止并退出',
});

/** Asks before quitting stops running work, and before quitting or reloading the main window's page discards what was typed there. */
export function createUnsavedEdits({ ipc, mainWindow, workToStop, ask = askUser }: Options) {
  let unsaved = false;
  let asking = false;
  /** Quitting starts again after the answer, while the work may still be running. */
  let mayStopWork = false;
  ipc.listen(qiwuBridge.setUnsavedEdits, value => {
    unsaved = value;
  });

  async function askAndLeave(question: Question, leave: () => void) {
    if (asking) return;
    asking = true;
    mainWindow.show();
    const discards = await ask(mainWindow.get(), question);
    asking = false;
    if (!discards) return;
    unsaved = false;
    leave();
  }

  return {
    /** Returns false if the user is asked first; `quit` is then called once they agree. */
    mayQuit(quit: () => void): boolean {
      const work = mayStopWork ? [] : workToStop();
      if (!unsaved && work.length === 0) return true;
      void askAndLeave(work.length > 0 ? stopWork(work, unsaved) : discardEdits, () => {
        mayStopWork = true;
        quit();
      });
      return false;
    },

    guardReload(page: WebContents) {
      page.on('did-navigate', () => {
        unsaved = false;
      });
      page.on('will-prevent-unload', event => {
        if (unsaved) void askAndLeave(discardEdits, () => page.reload());
        else event.preventDefault(); // lets the page go
      });
    },
  };
}
