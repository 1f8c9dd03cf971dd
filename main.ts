// Entry point of the main process. From top to bottom: what is set up before the runtime is ready, what starts then, and what stops at the end.
import { app, session, shell } from 'electron';
import { applicationId } from './common/applicationId';
import { qiwuBridge } from './common/bridge/index';
import { guardPermissions } from './src/browser';
import { ENV, httpBase } from './src/env';
import {
  createIssueTelemetry,
  createLog,
  createShutdown,
  createStopAnyBrowserTask,
  createUnsavedEdits,
  createUpdates,
  createWindows,
  enableApiCors,
  guardLaunch,
  handleAccounts,
  openDevToolsPort,
  prepareWebEngine,
  recordProcessFailures,
  registerFileHandlers,
  registerSchemes,
  registerShellHandlers,
  setApplicationMenu,
  showDockIcon,
  startConfirmServer,
  toAsciiUserAgent,
} from './src/shell';
import { interruptedNotice } from './src/skills';
import { installSystemNetwork } from './src/systemNetwork';
import { type Base, createBase } from './src/wiring/base';
import { createDevice } from './src/wiring/device';
import { createEngineModules } from './src/wiring/engineModules';
import { createWebModules, type WebModules } from './src/wiring/webModules';

installSystemNetwork();
const { appendLog: log, initLog, openLogs } = createLog({ console, shell });
const telemetry = createIssueTelemetry({ baseUrl: httpBase(), version: app.getVersion(), environment: ENV.BUILD_ENV });
recordProcessFailures(log, telemetry);
const shutdown = createShutdown(log);

// macOS shows this name when it asks the user for a permission.
app.setName(ENV.BUILD_ENV === 'dev' ? '栖梧AI-dev' : '栖梧AI');
app.userAgentFallback = toAsciiUserAgent(app.userAgentFallback);
// Windows only shows notifications from an application whose id matches its shortcut.
if (process.platform === 'win32' && app.isPackaged) app.setAppUserModelId(applicationId(ENV.BUILD_ENV));
prepareWebEngine(log);
registerSchemes();

if (!guardLaunch() && app.requestSingleInstanceLock()) {
  openDevToolsPort(); // a second process would replace the running one's port file before it quits
  shutdown.handleQuit();
  app.whenReady().then(start).catch(shutdown.giveUp);
} else {
  app.quit(); // the running instance shows its window instead
}

async function start() {
  showDockIcon(log);
  setApplicationMenu();

  // Modules created later are accessed through functions, which are not called before the first window opens.
  const base: Base = createBase({
    log,
    initLog,
    reportFailure: telemetry.report,
    openLink: url => web.browser.openLink(url),
    mainWindow: { get: () => windows.mainWindow.get(), show: () => windows.mainWindow.show(), create: () => windows.mainWindow.create() },
  });
  const work = createEngineModules(base, () => confirmation.url);
  const web: WebModules = createWebModules(base, work, taskId => stopAnyBrowserTask(taskId));
  const confirmation = await startConfirmServer({ mainWindow: base.mainWindow.get, log });
  await startListener('电脑操作服务', work.tools.computerUseBridge.start);
  await startListener('网页截图服务', work.tools.mediaCaptureBridge.start);
  const device = createDevice(base, work, web, confirmation);
  const stopAnyBrowserTask = createStopAnyBrowserTask({ device, ...web });
  const { workToStop } = handleAccounts({ ...base, ...work, ...web, device, stopAnyBrowserTask });
  const unsavedEdits = createUnsavedEdits({ ...base, workToStop, unsavedPages: web.browser.unsavedPages });
  const updates = createUpdates({ ...base, ...unsavedEdits });
  const windows = createWindows({
    ...base,
    ...web,
    ...unsavedEdits,
    openLogs,
    isQuitting: shutdown.isQuitting,
    onUsable: updates.confirmLaunch,
    onIdle: () => void work.tools.input.ready().then(() => base.ipc.push('main', qiwuBridge.onStatus, device.getStatus())),
  });
  const { restart } = shutdown;
  registerShellHandlers({ ...base, ...windows, openLogs, telemetry, device, engine: work.engine, stopAnyBrowserTask, restart });
  registerFileHandlers(base);

  shutdown.prepare({
    mayQuit: unsavedEdits.mayQuit,
    stops: [
      ['执行窗口', web.browser.browserExecutionWindow.dispose],
      ['网页窗口', web.browser.closeLink], // it would keep the application open until its page has been asked
      ['内嵌浏览器', web.browser.browserView.dispose],
      ['编程任务', work.code.dispose],
      ['电脑操作服务', work.tools.computerUseBridge.stop],
      ['网页截图服务', work.tools.mediaCaptureBridge.stop],
      ['引擎', work.engine.stopAllZaruProcesses],
      ['预览服务', work.canvases.stopPreview],
      ['确认服务', confirmation.close],
      ['定时执行', web.skills.browserSkillScheduler.dispose],
      ['设备连接', device.dispose],
      ['更新检查', updates.dispose],
    ],
  });

  guardPermissions(session.defaultSession);
  enableApiCors(session.defaultSession, httpBase());
  windows.open();
  device.start();
  updates.start();
  const interrupted = web.runRecords.recoverInterruptedRuns();
  if (interrupted.length > 0) base.notifyUser(interruptedNotice(interrupted));
}

/** Start-up continues if a service can't open its port; its callers get the error later. */
async function startListener(what: string, startIt: () => Promise<unknown>) {
  await startIt().catch(error => log('error', `${what}无法启动：${error.message}`));
}
