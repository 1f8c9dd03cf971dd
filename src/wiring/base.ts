import { join } from 'node:path';
import { app, type BrowserWindow, dialog, ipcMain, type OpenDialogOptions, safeStorage, shell } from 'electron';
import { ENV } from '../env';
import { createIpc } from '../ipc';
import { appRoot } from '../paths';
import { createAccounts, type createLog, createNotifier, createStore, type Log } from '../shell';

interface Options extends Pick<ReturnType<typeof createLog>, 'initLog'> {
  log: Log;
  reportFailure(failure: unknown, kind?: string): void;
  openLink(url: string): void;
  mainWindow: {
    get(): BrowserWindow | undefined;
    show(): void;
    create(): void;
  };
}

const label = ENV.DEVICE_LABEL;
const iconPath = join(appRoot, 'assets/icon-128.png');

/** Services that every module needs: IPC, notifications and the local state. */
export function createBase({ log, initLog, reportFailure, openLink, mainWindow }: Options) {
  const userDataDir = app.getPath('userData');
  initLog(userDataDir, `${label}（${ENV.BUILD_ENV}）`);
  const ipc = createIpc({ ipcMain, log, openLink, openMail: url => void shell.openExternal(url) });
  const notifyUser = createNotifier({ ipc, log, label, iconPath, showMainWindow: mainWindow.show });
  function onDataFailure(sentence: string, details = sentence) {
    log('error', details);
    notifyUser({ title: '本地数据出错', body: sentence });
  }
  const store = createStore({ userDataDir, protection: safeStorage, onFailure: onDataFailure });
  /** Returns the chosen paths, or an empty list if the user cancels. */
  async function pickPaths(options: OpenDialogOptions): Promise<string[]> {
    const window = mainWindow.get();
    const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options));
    return canceled ? [] : filePaths;
  }
  const getDeviceToken = () => store.getState().deviceToken ?? '';
  const accounts = createAccounts(store);
  return {
    log,
    label,
    iconPath,
    reportFailure,
    userDataDir,
    ipc,
    notifyUser,
    store,
    accounts,
    getDeviceToken,
    onDataFailure,
    pickPaths,
    mainWindow,
  };
}

export type Base = ReturnType<typeof createBase>;
