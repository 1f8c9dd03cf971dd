import { app, ClipboardItem, clipboard, desktopCapturer, screen, shell } from 'electron';
import { type Canvases, createCanvases } from '../canvas';
import { type CodeRunner, createCodeRunner, createPublishing } from '../code';
import { createEngine } from '../engine';
import { apiBase, codeMediaLlmProxyBaseUrl, httpBase } from '../env';
import { createTools } from '../tools';
import type { Base } from './base';

/** The engine, its tools, and AI programming. */
export function createEngineModules(base: Base, confirmUrl: () => string) {
  const { ipc, log, iconPath, reportFailure, store, accounts, userDataDir, getDeviceToken, pickPaths } = base;
  const tools = createTools({
    captureTargetForProject: (folder, url, path) => canvases.captureTargetForProject(folder, url, path),
    isTaskFolder: folder => code.isTaskFolder(folder),
    ipc,
    log,
    userDataDir,
    userId: () => accounts.current()?.userId,
    desktop: { desktopCapturer, screen, clipboard, ClipboardItem },
    apiBase,
    getDeviceToken,
    async pickZip() {
      const filters = [{ name: '技能包', extensions: ['zip'] }];
      return (await pickPaths({ title: '选择技能包（.zip）', filters, properties: ['openFile'] }))[0] ?? '';
    },
    reportFailure,
  });
  const engine = createEngine({ store, log, ...tools });
  const code: CodeRunner = createCodeRunner({
    ipc,
    log,
    engine,
    userDataDir,
    account: accounts.current,
    confirmUrl,
    getDeviceToken,
    getDeviceId: () => store.getState().deviceId ?? '',
    codeMediaLlmProxyBaseUrl,
    openPath: shell.openPath,
    reportFailure,
  });
  createPublishing({ ...code, ipc, httpBase, getDeviceToken, isPackaged: app.isPackaged });
  const canvases: Canvases = createCanvases({
    ...code,
    ipc,
    iconPath,
    log,
    httpBase,
    clipboard,
    openExternal: shell.openExternal,
    getDeviceToken,
    reportFailure,
  });
  return { tools, engine, code, canvases };
}

export type EngineModules = ReturnType<typeof createEngineModules>;
