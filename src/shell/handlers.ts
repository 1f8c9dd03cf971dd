/*
 * Connects the bridge methods that pages call to the parts of the shell that do the work: device,
 * telemetry, window, tray, engine and store. Most handlers only pass a request on; the rules kept
 * here concern who may change security settings, which addresses may be opened and what a page may
 * put in a notification. `handle` registers methods that return an answer, `listen` messages that
 * get none. Window and tray are looked up at each request, since either may not exist at that
 * moment.
 */
import { app, shell } from 'electron';
import {
  type BindingRecord,
  type DeviceStatus,
  qiwuBridge,
  type SecurityRecord,
  type StartedBinding,
  type SyncAuthResult,
} from '../../common/bridge/index';
import type { Engine } from '../engine';
import { ENV, httpBase } from '../env';
import type { Ipc } from '../ipc';
import type { IssueTelemetry } from './issueTelemetry';
import type { Log } from './log';
import type { MainWindow } from './mainWindow';
import type { Notice } from './notifications';
import { getPermissions, openPermission } from './permissions';
import type { Store } from './store';
import type { AppTray } from './tray';

/** The computer's binding to an account and its connection to the server. */
interface Device {
  getStatus(): DeviceStatus;
  fetchMe(): Promise<void>;
  syncAuth(userToken: unknown): Promise<SyncAuthResult>;
  startBinding(): Promise<StartedBinding>;
  pollBinding(bindId: string): Promise<BindingRecord>;
  unbind(): void;
  connect(): void;
  /**
   * The returned boolean is not used by the handlers here.
   */
  publishReadyContext(): boolean;
}

interface Options {
  ipc: Ipc;
  log: Log;
  openLogs(): void;
  store: Store;
  telemetry: Pick<IssueTelemetry, 'syncAuth'>;
  device: Device;
  engine: Pick<Engine, 'getSecuritySettings' | 'saveSecuritySettings'>;
  mainWindow: MainWindow;
  /** Undefined until the tray has been created. */
  tray(): AppTray | undefined;
  notifyUser(notice: Notice): void;
  stopAnyBrowserTask(taskId?: string): boolean;
  restart(): void;
}

/** Registers the bridge methods that the shell handles itself. */
export function registerShellHandlers(options: Options) {
  handleBinding(options);
  handleDiagnostics(options);
  handleWindow(options);
  handleSecurity(options);
}

function handleBinding({ ipc, telemetry, device, stopAnyBrowserTask }: Options) {
  ipc.handle(qiwuBridge.getStatus, () => {
    void device.fetchMe(); // its result is delivered with the next status
    // Returns what is known now, without waiting for the request above.
    return device.getStatus();
  });
  ipc.handle(qiwuBridge.syncAuth, token => {
    // Telemetry learns of the token first, so events queued under a previous account are dropped
    // before the device begins its own sign-in.
    telemetry.syncAuth(token);
    return device.syncAuth(token);
  });
  ipc.handle(qiwuBridge.startBinding, () => device.startBinding());
  ipc.handle(qiwuBridge.pollBinding, bindingId => device.pollBinding(bindingId));
  ipc.handle(qiwuBridge.unbind, () => {
    device.unbind();
    // Says only that `unbind` didn't throw.
    return { ok: true };
  });
  ipc.handle(qiwuBridge.reconnect, () => {
    device.connect();
    return { ok: true };
  });
  // Passes no task id, which means everything that works in a browser and not one task.
  ipc.handle(qiwuBridge.stopTask, () => ({ stopped: stopAnyBrowserTask() }));
}

function handleDiagnostics({ ipc, log, openLogs, mainWindow, notifyUser }: Options) {
  // Every level but “error” is logged as info, and the prefix tells page messages from those of
  // the main process.
  ipc.listen(qiwuBridge.log, (level, message) => log(level === 'error' ? 'error' : 'info', `[renderer] ${message}`));
  ipc.handle(qiwuBridge.openDevTools, () => mainWindow.openDevTools());
  ipc.handle(qiwuBridge.openLogs, openLogs);
  // `echoToRenderer` comes after the spread, so a page can't switch it on through its own notice.
  ipc.handle(qiwuBridge.systemNotify, notice => notifyUser({ ...notice, echoToRenderer: false }));
  ipc.handle(qiwuBridge.openExternal, url => {
    // The address comes from a page, and the system would open other schemes with whatever program
    // is registered for them. Anything but http and https is ignored without an error.
    if (typeof url === 'string' && /^https?:\/\//i.test(url)) void shell.openExternal(url);
  });
  ipc.handle(qiwuBridge.resolveServerUrl, resolveServerUrl);
  ipc.handle(qiwuBridge.getAppInfo, () => ({
    version: app.getVersion(),
    buildEnv: ENV.BUILD_ENV,
    platform: process.platform,
    arch: process.arch,
  }));
}

/** Resolves a server path to an absolute address; other values are returned unchanged. */
export function resolveServerUrl(url: unknown): string {
  const address = typeof url === 'string' ? url.trim() : '';
  return address.startsWith('/') ? httpBase() + address : address;
}

function handleWindow({ ipc, mainWindow, tray }: Options) {
  ipc.handle(qiwuBridge.windowMinimize, () => mainWindow.get()?.minimize());
  ipc.handle(qiwuBridge.windowMaximizeToggle, () => mainWindow.toggleMaximized());
  ipc.handle(qiwuBridge.windowClose, () => mainWindow.get()?.close());
  ipc.handle(qiwuBridge.windowIsMaximized, () => mainWindow.isMaximized());
  ipc.handle(qiwuBridge.windowIsFocused, () => mainWindow.isFocused());
  // Before the tray has been created, this and the two messages below do nothing.
  ipc.handle(qiwuBridge.trayAction, action => tray()?.handleAction(String(action ?? '')));
  ipc.listen(qiwuBridge.trayReady, prepareId => tray()?.popover.ready(prepareId));
  ipc.listen(qiwuBridge.trayResize, height => tray()?.popover.resize(height));
}

function handleSecurity({ ipc, store, engine, device, restart }: Options) {
  // A function, so that each answer reads the engine and the store afresh. `warning` is present
  // only while the store's state isn't on disk.
  const securityRecord = (): SecurityRecord => ({
    ...engine.getSecuritySettings(),
    securityUserId: store.getState().securityUserId ?? '',
    ...(!store.isStored() && { warning: '设置已生效，但没能写入磁盘，重启后会恢复原来的设置' }),
  });
  ipc.handle(qiwuBridge.getSecurity, securityRecord);
  // Synchronous, so that the user can't change between the check and the save.
  ipc.handle(qiwuBridge.setSecurity, patch => {
    const owner = store.getState().securityUserId;
    // With nobody signed in, every change is refused. Otherwise the patch must name the current
    // user, so a page still showing an earlier account's settings can't apply them to the new one;
    // a missing patch fails the same way.
    if (!owner || patch?.securityUserId !== owner) throw new Error('登录用户已变化，请刷新后重新设置');
    engine.saveSecuritySettings(patch);
    // Follows the save, so that what is published can't predate the new settings; if the save
    // throws, nothing is published.
    device.publishReadyContext();
    return securityRecord();
  });
  ipc.handle(qiwuBridge.getPermissions, getPermissions);
  ipc.handle(qiwuBridge.openPermission, openPermission);
  ipc.handle(qiwuBridge.restartApp, restart);
}
