import { app } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import { createDeviceBridge } from '../device';
import type { UserWait } from '../engine';
import { browserExecutionDetails } from '../shell';
import type { Base } from './base';
import type { EngineModules } from './engineModules';
import type { WebModules } from './webModules';

/** The connection to the server, which dispatches the server's tasks to the modules. */
export function createDevice(
  { ipc, log, store, accounts, userDataDir, mainWindow }: Base,
  { engine, tools, code }: EngineModules,
  { browser, browserElementPicker, skills, agent }: WebModules,
  confirmation: { url: string; userWait: UserWait },
) {
  return createDeviceBridge({
    userDataDir,
    confirmUrl: confirmation.url,
    userWait: confirmation.userWait,
    clientVersion: app.getVersion(),
    log,
    store,
    userId: () => accounts.current()?.userId,
    zaruRunner: engine,
    ...browser,
    browserElementPicker,
    ...skills,
    ...agent,
    input: tools.input,
    onStatus: status => ipc.push('main', qiwuBridge.onStatus, status),
    onPrompt: prompt => ipc.push('main', qiwuBridge.browser.onServerPrompt, prompt),
    onCodeProjectEvent: event => ipc.push('main', qiwuBridge.onCodeProjectEvent, event),
    getCodeTaskState: code.getTaskState,
    stopCodeTask: code.stopTask,
    // A browser task runs in its own window, never in the user's tabs.
    ensureBrowserVisible({ taskId, channel, task, browserExecution }) {
      if (!mainWindow.get()) mainWindow.create();
      return browser.browserExecutionWindow.openForTask({
        ...browserExecutionDetails(task, channel, browser.browserView.getActiveTabUrl(), browserExecution),
        taskId,
        actsThroughBrowser: channel === 'browser',
        returnFocusToConversation: browserExecution?.sourceKind !== 'application',
      });
    },
    onBrowserExecutionProgress: browser.browserExecutionWindow.updateProgress,
    finishBrowserExecution: browser.browserExecutionWindow.finishTask,
  });
}
