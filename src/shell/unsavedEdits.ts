import type { BrowserWindow, WebContents } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import { mayLose } from '../../common/browser/unsavedPages';
import type { Ipc } from '../ipc';
import { showMessageBox } from '../showMessageBox';

interface Options {
  ipc: Pick<Ipc, 'listen'>;
  mainWindow: { get(): BrowserWindow | undefined; show(): void };
  /** What quitting would stop, by name. */
  workToStop(): string[];
  /** The titles of the web pages that want to keep something unsaved; undefined if there is no page to ask. */
  unsavedPages(): Promise<string[]> | undefined;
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

/**
 * Asks before quitting stops running work or discards what was typed, in the main window's page or in web pages, and before that page is
 * reloaded.
 */
export function createUnsavedEdits({ ipc, mainWindow, workToStop, unsavedPages, ask = askUser }: Options) {
  let unsaved = false;
  let asking = false;
  /** Quitting starts again after the answer, while the work may still be running and the pages are still open. */
  let hasAgreed = false;
  /** While an update is prepared that quits at its end: a refusal would come too late. */
  let isLeaving = false;
  ipc.listen(qiwuBridge.setUnsavedEdits, value => {
    unsaved = value;
  });

  async function agrees(question: Question): Promise<boolean> {
    if (asking) return false;
    asking = true;
    mainWindow.show();
    const discards = await ask(mainWindow.get(), question);
    asking = false;
    if (discards) unsaved = false;
    return discards;
  }
  /** Returns true without a question if nothing would be lost. */
  function agreesToQuit(): true | Promise<boolean> {
    if (isLeaving || (hasAgreed && !unsaved)) return true;
    const work = hasAgreed ? [] : workToStop();
    const pages = hasAgreed ? undefined : unsavedPages();
    if (pages) return pages.then(titles => agreesToLose(work, titles));
    return work.length === 0 && !unsaved ? true : agreesToLose(work, []);
  }
  async function agreesToLose(work: string[], pages: string[]): Promise<boolean> {
    if (work.length > 0) return agrees(stopWork(work, unsaved || pages.length > 0));
    if (unsaved) return agrees(discardEdits);
    return pages.length === 0 || agrees({ ...discardEdits, detail: mayLose(pages, '退出') });
  }

  return {
    /** Returns false if the user is asked first; `quit` is then called once they agree. */
    mayQuit(quit: () => void): boolean {
      const answer = agreesToQuit();
      if (answer === true) {
        unsaved = false; // the page is about to close, and another question would keep it open
        return true;
      }
      void answer.then(agreed => {
        if (!agreed) return;
        hasAgreed = true;
        quit();
      });
      return false;
    },

    /** Runs `prepare`, which quits at its end, only if the user agrees to that first. Should it fail, the next quit asks again. */
    async quitAfter<Result>(prepare: () => Promise<Result>): Promise<Result | undefined> {
      if (!(await agreesToQuit())) return undefined;
      isLeaving = true;
      try {
        return await prepare();
      } catch (error) {
        isLeaving = false;
        throw error;
      }
    },

    guardReload(page: WebContents) {
      page.on('did-navigate', () => {
        unsaved = false;
      });
      page.on('will-prevent-unload', event => {
        if (unsaved) void agrees(discardEdits).then(agreed => agreed && page.reload());
        else event.preventDefault(); // lets the page go
      });
    },
  };
}
