// Entry point of the main process: start-up, wiring of the modules, and shutdown.
import { join } from 'node:path';
import {
  app,
  type BrowserWindow,
  ClipboardItem,
  clipboard,
  desktopCapturer,
  dialog,
  ipcMain,
  nativeImage,
  type OpenDialogOptions,
  safeStorage,
  screen,
  session,
  shell,
} from 'electron';
import { applicationId } from './common/applicationId';
import { qiwuBridge } from './common/bridge/index';
import type { BrowserSkillSpec } from './common/skill/spec';
import { createAgentModule } from './src/agent';
import { createBrowser, guardPermissions } from './src/browser';
import { type Canvases, createCanvases } from './src/canvas';
import { type CodeRunner, createCodeRunner, createPublishing } from './src/code';
import { createDeviceBridge } from './src/device';
import { createEngine, type UserWait } from './src/engine';
import { apiBase, codeMediaLlmProxyBaseUrl, ENV, httpBase, llmProxyBaseUrl } from './src/env';
import { createIpc } from './src/ipc';
import { afterPictures } from './src/pagePicture';
import { appRoot } from './src/paths';
import { createBrowserElementPicker, createBrowserRecorder } from './src/recorder';
import {
  browserExecutionDetails,
  createAccounts,
  createIssueTelemetry,
  createLog,
  createNotifier,
  createStopAnyBrowserTask,
  createStore,
  createUnsavedEdits,
  createUpdates,
  createWindows,
  enableApiCors,
  guardLaunch,
  handleAccounts,
  openDevToolsPort,
  prepareWebEngine,
  registerFileHandlers,
  registerSchemes,
  registerShellHandlers,
  reportConsoleErrors,
  setApplicationMenu,
  startConfirmServer,
  toAsciiUserAgent,
} from './src/shell';
import { createRunRecords, createSkills, createStepServices, interruptedNotice, missedNotice, type Skills } from './src/skills';
import { installSystemNetwork } from './src/systemNetwork';
import { createTools } from './src/tools';

installSystemNetwork();
const label = ENV.DEVICE_LABEL;
const iconPath = join(appRoot, 'assets/icon-128.png');
const { appendLog: log, initLog, openLogs } = createLog({ console, shell });
const telemetry = createIssueTelemetry({ baseUrl: httpBase(), version: app.getVersion(), environment: ENV.BUILD_ENV });
const reportFailure = telemetry.report;

let quitting = false;
/** Returns false if the user is asked first whether running work and edits may be given up; `quit` then starts again. */
let mayQuit = (_quit: () => void) => true;
/** Shutdown steps, in the order in which they run. */
const stops: [what: string, stop: () => unknown][] = [];

// The following must be set up before the runtime is ready.
app.on('child-process-gone', (_event, { type, ...end }) => reportChildProcess(type, end));
app.on('render-process-gone', (_event, _page, end) => reportChildProcess('Renderer', end));
function reportChildProcess(type: string, { reason, exitCode }: { reason: string; exitCode: number }) {
  if (reason !== 'clean-exit') telemetry.report(`Electron ${type} process ${reason}; exitCode=${exitCode}`, 'child_process');
}
reportConsoleErrors(console, failure => telemetry.report(failure));
// The terminal that started the application may have been closed. Logging a failed write to it would fail again, in a loop.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
process.on('uncaughtException', error => log('error', `主进程未捕获异常：${error?.stack ?? error}`));
process.on('unhandledRejection', reason => log('error', `主进程未处理的 Promise 拒绝：${(reason as Error)?.stack ?? reason}`));

// macOS shows this name when it asks the user for a permission.
app.setName(ENV.BUILD_ENV === 'dev' ? '栖梧AI-dev' : '栖梧AI');
app.userAgentFallback = toAsciiUserAgent(app.userAgentFallback);
// Windows only shows notifications from an application whose id matches its shortcut.
if (process.platform === 'win32' && app.isPackaged) app.setAppUserModelId(applicationId(ENV.BUILD_ENV));
prepareWebEngine(log);
registerSchemes();

if (!guardLaunch() && app.requestSingleInstanceLock()) {
  openDevToolsPort(); // a second process would replace the running one's port file before it quits
  app.on('window-all-closed', () => {}); // the application keeps running in the tray
  app.on('before-quit', event => {
    if (mayQuit(() => app.quit())) stopEverything();
    else event.preventDefault();
  });
  app.on('will-quit', event => {
    if (afterPictures(() => app.quit())) event.preventDefault();
  });
  app.whenReady().then(start).catch(giveUp);
} else {
  app.quit(); // the running instance shows its window instead
}

async function start() {
  if (process.platform === 'darwin') showDockIcon();
  setApplicationMenu();

  // Modules created later are accessed through functions, which are not called before the first window opens.
  const base: Base = createBase({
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
  const unsavedEdits = createUnsavedEdits({ ...base, workToStop });
  const updates = createUpdates({ ...base, ...unsavedEdits, log });
  mayQuit = unsavedEdits.mayQuit;
  const windows = createWindows({
    ...{ ...base, ...web, ...unsavedEdits, log, label, iconPath, openLogs, reportFailure },
    isQuitting: () => quitting,
    onUsable: updates.confirmLaunch,
    onIdle: () => void work.tools.input.ready().then(() => base.ipc.push('main', qiwuBridge.onStatus, device.getStatus())),
  });
  registerShellHandlers({ ...base, ...windows, log, openLogs, telemetry, device, engine: work.engine, stopAnyBrowserTask, restart });
  registerFileHandlers({ ...base, log });

  stops.push(
    ['执行窗口', web.browser.browserExecutionWindow.dispose],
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
  );

  guardPermissions(session.defaultSession);
  enableApiCors(session.defaultSession, httpBase());
  windows.open();
  device.start();
  updates.start();
  const interrupted = web.runRecords.recoverInterruptedRuns();
  if (interrupted.length > 0) base.notifyUser(interruptedNotice(interrupted));
}

type Base = ReturnType<typeof createBase>;
type EngineModules = ReturnType<typeof createEngineModules>;
type WebModules = ReturnType<typeof createWebModules>;
interface MainWindowAccess {
  get(): BrowserWindow | undefined;
  show(): void;
  create(): void;
}

/** Services that every module needs: IPC, notifications and the local state. */
function createBase({ openLink, mainWindow }: { openLink(url: string): void; mainWindow: MainWindowAccess }) {
  const userDataDir = app.getPath('userData');
  initLog(userDataDir, `${label}（${ENV.BUILD_ENV}）`);
  const ipc = createIpc({ ipcMain, log, openLink, openMail: url => void shell.openExternal(url) });
  const notifyUser = createNotifier({ ipc, log, label, iconPath, showMainWindow: mainWindow.show });
  const store = createStore({
    userDataDir,
    protection: safeStorage,
    onFailure(message) {
      log('error', message);
      notifyUser({ title: '本地数据出错', body: message });
    },
  });
  /** Returns the chosen paths, or an empty list if the user cancels. */
  async function pickPaths(options: OpenDialogOptions): Promise<string[]> {
    const window = mainWindow.get();
    const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options));
    return canceled ? [] : filePaths;
  }
  const getDeviceToken = () => store.getState().deviceToken ?? '';
  const accounts = createAccounts(store);
  return { userDataDir, ipc, notifyUser, store, accounts, getDeviceToken, pickPaths, mainWindow };
}

/** The engine, its tools, and AI programming. */
function createEngineModules({ ipc, store, accounts, userDataDir, getDeviceToken, pickPaths }: Base, confirmUrl: () => string) {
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

/** The built-in browser and the modules that use it: recorder, element picker, web agent and skills. */
function createWebModules(
  { ipc, notifyUser, store, accounts, userDataDir, getDeviceToken, mainWindow }: Base,
  { engine }: EngineModules,
  stopAnyBrowserTask: (taskId: string) => boolean,
) {
  const browser = createBrowser({
    ipc,
    log,
    store,
    account: accounts.current,
    iconPath,
    isDevelopment: ENV.BUILD_ENV === 'dev',
    serverBase: httpBase,
    mainWindow,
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

/** The connection to the server, which dispatches the server's tasks to the modules. */
function createDevice(
  { ipc, store, accounts, userDataDir, mainWindow }: Base,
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

function restart() {
  if (!mayQuit(restart)) return;
  app.relaunch();
  stopEverything();
  if (!afterPictures(() => app.exit(0))) app.exit(0);
}

/** Start-up continues if a service can't open its port; its callers get the error later. */
async function startListener(what: string, startIt: () => Promise<unknown>) {
  await startIt().catch(error => log('error', `${what}无法启动：${error.message}`));
}

/** Exits after a failed start-up, which would otherwise leave a process without a window. */
function giveUp(error: Error) {
  log('error', `启动失败：${error?.stack ?? error}`);
  stopEverything();
  dialog.showErrorBox('栖梧AI 无法启动', String(error?.message ?? error));
  app.exit(1);
}

/** Runs the shutdown steps without waiting for them. Called before every exit. */
function stopEverything() {
  quitting = true;
  for (const [what, stop] of stops.splice(0)) {
    try {
      Promise.resolve(stop()).catch(error => log('error', `${what}没有正常停止：${error.message}`));
    } catch (error) {
      log('error', `${what}没有正常停止：${(error as Error).message}`);
    }
  }
}

/** Without this, the Dock shows the runtime's default icon after some starts and updates. */
function showDockIcon() {
  try {
    const icon = nativeImage.createFromPath(join(appRoot, 'assets/icon.icns'));
    void app.dock?.show();
    if (!icon.isEmpty()) app.dock?.setIcon(icon);
  } catch (error) {
    log('error', `设置 Dock 图标失败：${(error as Error).message}`);
  }
}
