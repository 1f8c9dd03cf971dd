import { safeStorage } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import type { BrowserSkillSpec } from '../../common/skill/spec';
import { createAgentModule } from '../agent';
import { createBrowser } from '../browser';
import { ENV, httpBase, llmProxyBaseUrl } from '../env';
import { createBrowserElementPicker, createBrowserRecorder } from '../recorder';
import { createRunRecords, createSkills, createStepServices, missedNotice, type Skills } from '../skills';
import type { Base } from './base';
import type { EngineModules } from './engineModules';

/** The built-in browser and the modules that use it: recorder, element picker, web agent and skills. */
export function createWebModules(base: Base, { engine }: EngineModules, stopAnyBrowserTask: (taskId: string) => boolean) {
  const { ipc, log, iconPath, reportFailure, notifyUser, store, accounts, onDataFailure, userDataDir, getDeviceToken, mainWindow } = base;
  const browser = createBrowser({
    ipc,
    log,
    store,
    account: accounts.current,
    iconPath,
    isDevelopment: ENV.BUILD_ENV === 'dev',
    serverBase: httpBase,
    mainWindow,
    notifyUser,
    recorder: () => browserRecorder,
    runSkill: (spec, options) => runner().run(spec as BrowserSkillSpec, options),
    controls: {
      pause: taskId => runner().pause(taskId),
      resume: taskId => runner().resume(taskId),
      stop: stopAnyBrowserTask,
      onTabActivated: (taskId, page, tab) => runner().migrateTendril(taskId, page, tab),
      inspectDebugSession: () => runner().inspectDebugSession(),
      setDebugVariables: values => runner().setDebugVariables(values),
      stepDebugSession: () => runner().stepDebugSession(),
      continueDebugSession: () => runner().continueDebugSession(),
      stopDebugSession: () => runner().stopDebugSession(),
    },
  });
  const browserRecorder = createBrowserRecorder({ ipc, log, browser: browser.browserView });
  const browserElementPicker = createBrowserElementPicker({
    ipc,
    log,
    iconPath,
    browser: browser.browserView,
    mainWindow: mainWindow.get,
  });
  const runRecords = createRunRecords({
    userDataDir,
    workspaceRoot: () => engine.workspaceRoot(userDataDir),
    account: accounts.current,
    log: message => log('info', `[skill-runner] ${message}`),
  });
  const agent = createAgentModule({
    ipc,
    log,
    browser: browser.browserView,
    userDataDir,
    llmProxyBaseUrl,
    getDeviceToken,
    reportFailure,
  });
  const skills = createSkills({
    ipc,
    log,
    store,
    browser: browser.browserView,
    observeRequests: browser.browserSession.observeRequests,
    windows: browser.browserExecutionWindow,
    createAgent: agent.createAgent,
    userDataDir,
    protection: safeStorage,
    account: accounts.current,
    records: runRecords,
    onScheduleDue: due => ipc.push('main', qiwuBridge.browser.onScheduleDue, due),
    onSchedulesMissed: missed => notifyUser(missedNotice(missed)),
    onDataFailure,
    llmProxyBaseUrl,
    broadcast: event => ipc.push('main', qiwuBridge.browser.onSkillProgress, event),
    steps: createStepServices({
      mainWindow: mainWindow.get,
      takeDownloads: browser.browserSession.takeDownloads,
      scrape: (payload, options) => agent.scrapeRunner.run(payload, { ...options, userDataDir }),
    }),
  });
  const runner = (): Skills['browserSkillRunner'] => skills.browserSkillRunner;
  return { browser, recorder: browserRecorder, browserElementPicker, agent, skills, runRecords };
}

export type WebModules = ReturnType<typeof createWebModules>;
