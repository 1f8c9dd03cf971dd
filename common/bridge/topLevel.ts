import type { Account } from '../account';
import { invoke, listen, listenAs, listenForGood, pass, passOptional, send, withTaskWindows } from './contract';

export interface DeviceStatus {
  bound: boolean;
  online: boolean;
  deviceId?: string;
  deviceName?: string;
  userDisplayName: string;
  userAvatarUrl: string;
  enterpriseName: string;
  taskRunning: boolean;
  capabilities: { screenshot: boolean; input: boolean };
}
export interface SyncAuthResult {
  ok: boolean;
  bound?: boolean;
  deviceId?: string;
  status?: number;
  superseded?: boolean;
  error?: string;
}
/** A QR binding as returned by the server; the last three fields are set once it is confirmed. */
export interface BindingRecord {
  id?: string;
  expiresAt?: string;
  status?: string;
  deviceToken?: string;
  deviceId?: string;
  deviceName?: string;
}
export interface StartedBinding {
  binding: BindingRecord;
  miniProgramCode?: { imageDataUrl?: string };
}

/** What the user allows the AI to access on this computer; stored for each user. */
export interface SavedSecurity {
  /** The user's safe directories, absolute or beginning with "~". */
  allowedDirs: string[];
  allowShell: boolean;
  allowNetwork: boolean;
  allowSubagents: boolean;
  allowOpenApps: boolean;
  allowComputerUse: boolean;
}
export interface SecuritySettings extends SavedSecurity {
  sandboxBase: 'off' | 'strict';
  denyPaths: string[];
  denyRules: string[];
}
export interface SecurityRecord extends SecuritySettings {
  /** The settings' user; "" while nobody is signed in. */
  securityUserId: string;
  /** Why the settings in effect will be lost, as a sentence for the user. */
  warning?: string;
}
export type SecurityPatch = Partial<SavedSecurity> & { securityUserId?: string };

export interface PermissionRecord {
  platform: string;
  screenRecording: 'granted' | 'denied' | 'not-determined' | 'restricted' | 'unknown';
  accessibility: boolean;
}

export interface PickOptions {
  title?: string;
  multiple?: boolean;
}
export interface PickFileOptions {
  title?: string;
  /** With their leading dot. */
  extensions?: string[];
  maxBytes?: number;
}
export interface PickFolderOptions {
  title?: string;
  extensions?: string[];
  maxFiles?: number;
}
export interface ImagePreview {
  path: string;
  /** Empty when there is no picture to show. */
  dataUrl: string;
}
export interface LocalResourceInput {
  url: string;
  projectRoot?: string;
  deviceId?: string;
  reveal?: boolean;
}
export type LocalResource = { available: false } | { available: true; path: string; previewUrl: string; revealed?: boolean };

/** Where the product UI navigates when a notice is clicked; the main process passes it through unread. */
export type NoticeTarget = Record<string, unknown>;
interface AppNotification {
  title: string;
  body: string;
  target?: NoticeTarget;
  /** Milliseconds since the epoch. */
  at: number;
}
interface SystemNotice {
  title?: string;
  body?: string;
  silent?: boolean;
  target?: NoticeTarget;
}

export interface AppInfo {
  version: string;
  buildEnv: 'dev' | 'prod';
  platform: string;
  arch: string;
}
export interface UpdateInfo {
  current: string;
  hasUpdate: boolean;
  latestVersion?: string;
  downloadUrl?: string;
  fileName?: string;
  fileSize?: number;
  notes?: string;
  forceUpdate?: boolean;
  minimumSupportedVersion?: string;
  /** The server could not be reached. */
  unavailable?: boolean;
}
export interface UpdateState {
  status: 'idle' | 'downloading' | 'downloaded' | 'installing' | 'error';
  platform: string;
  arch: string;
  version: string;
  fileName?: string;
  filePath?: string;
  recoverable: boolean;
  transferred: number;
  total: number;
  percent?: number;
  bytesPerSecond: number;
  error?: string;
  installPhase?: 'verifying' | 'copying' | 'finalizing' | 'restarting';
}

export interface CacheTotals {
  count: number;
  bytes: number;
  resourceCount: number;
  conversationCount: number;
}

export type CodeProjectEvent = { type: 'sync_required' } | { type: 'deleted'; projectId: string; projectName: string; deletedAt: number };
export type TrayAction = 'open' | 'quit' | 'wubao' | 'library' | 'browser' | 'ledger' | 'notifications' | 'profile';

export interface DownloadEnd {
  url: string;
  /** `cancelled`: the user has chosen no place for the file. `interrupted`: it couldn't be written. */
  state: 'completed' | 'cancelled' | 'interrupted';
}

export const topLevelBridge = {
  getStatus: invoke('getStatus').returns<DeviceStatus>(),
  syncAuth: invoke('syncAuth', pass<string>()).returns<SyncAuthResult>(),
  /**
   * Reports who has signed in, or null after a sign-out. What the account before has running or open ends; resolves once it has. An expired
   * sign-in is not reported, so that it ends nothing.
   */
  enterAccount: invoke('enterAccount', pass<Account | null>(), { from: ['main'] }).returns<void>(),
  /** What a sign-out would end, by name. */
  runningWork: invoke('runningWork', { from: ['main'] }).returns<string[]>(),
  /** The titles of the pages with unsaved text that are closed on leaving the account, or only the team. */
  unsavedPages: invoke('unsavedPages', pass<'account' | 'team'>(), { from: ['main'] }).returns<string[]>(),
  startBinding: invoke('startBinding').returns<StartedBinding>(),
  pollBinding: invoke('pollBinding', pass<string>()).returns<BindingRecord>(),
  unbind: invoke('unbind').returns<{ ok: boolean }>(),
  reconnect: invoke('reconnect').returns<{ ok: boolean }>(),
  stopTask: invoke('stopTask').returns<{ stopped: boolean }>(),
  getSecurity: invoke('getSecurity').returns<SecurityRecord>(),
  setSecurity: invoke('setSecurity', pass<SecurityPatch>()).returns<SecurityRecord>(),
  getDownloadsPath: invoke('getDownloadsPath').returns<string>(),
  pickFolders: invoke('pickFolders').returns<string[]>(),
  pickFiles: invoke('pickFiles', passOptional<PickOptions>()).returns<string[]>(),
  pickTextFile: invoke('pickTextFile', passOptional<PickFileOptions>()).returns<{ path: string; content: string } | null>(),
  pickDataFile: invoke('pickDataFile', passOptional<PickFileOptions>()).returns<{ path: string; contentBase64: string } | null>(),
  pickFolderFiles: invoke('pickFolderFiles', passOptional<PickFolderOptions>()).returns<{ directory: string; files: string[] } | null>(),
  readImagePreviews: invoke('readImagePreviews', pass<string[]>()).returns<ImagePreview[]>(),
  materializeRemoteFiles: invoke('materializeRemoteFiles', pass<{ url: string; name?: string }[]>()).returns<string[]>(),
  writeClipboardText: invoke('writeClipboardText', pass<string>()).returns<{ written: boolean }>(),
  getPermissions: invoke('getPermissions').returns<PermissionRecord>(),
  openPermission: invoke('openPermission', pass<string>()).returns<void>(),
  restartApp: invoke('restartApp').returns<void>(),
  openDevTools: invoke('openDevTools').returns<void>(),
  openLogs: invoke('openLogs').returns<void>(),
  systemNotify: invoke('systemNotify', pass<SystemNotice>()).returns<void>(),
  openExternal: invoke('openExternal', pass<string>()).returns<void>(),
  openInAppBrowser: invoke('external-link-window:open', pass<string>()).returns<unknown>(),
  conversationLocalResource: invoke('conversationLocalResource', pass<LocalResourceInput>()).returns<LocalResource>(),
  revealLocalFile: invoke('revealLocalFile', pass<string>(), withTaskWindows).returns<{ revealed: boolean; error?: string }>(),
  openLocalFile: invoke('openLocalFile', pass<string>(), withTaskWindows).returns<{ opened: boolean; error?: string }>(),
  localArtifactStatus: invoke('localArtifactStatus', pass<string[]>()).returns<{ existing: string[]; checked: string[] }>(),
  copyLocalArtifacts: invoke('copyLocalArtifacts', pass<{ path: string }[]>(), withTaskWindows).returns<{
    copied: boolean;
    count: number;
    copiedAs?: 'files';
    error?: string;
  }>(),
  resolveServerUrl: invoke('resolveServerUrl', pass<string>()).returns<string>(),
  getAppInfo: invoke('getAppInfo').returns<AppInfo>(),
  checkUpdate: invoke('checkUpdate').returns<UpdateInfo>(),
  getUpdateInfo: invoke('getUpdateInfo').returns<UpdateInfo | null>(),
  getForcedUpdate: invoke('getForcedUpdate').returns<UpdateInfo | null>(),
  getUpdateState: invoke('getUpdateState').returns<UpdateState>(),
  downloadUpdate: invoke('downloadUpdate', passOptional<UpdateInfo>()).returns<UpdateState>(),
  installUpdate: invoke('installUpdate').returns<unknown>(),
  manualInstallUpdate: invoke('manualInstallUpdate').returns<{ opened: boolean }>(),
  cacheResolveMany: invoke('cacheResolveMany', pass<string[]>()).returns<Record<string, string>>(),
  conversationCacheRead: invoke('conversationCacheRead', pass<Record<string, unknown>>()).returns<{
    messages: unknown[];
    updatedAt: number;
  } | null>(),
  conversationCacheWrite: invoke('conversationCacheWrite', pass<Record<string, unknown>>()).returns<{ written: boolean }>(),
  conversationCacheRemove: invoke('conversationCacheRemove', pass<Record<string, unknown>>()).returns<{ removed: boolean }>(),
  cacheSize: invoke('cacheSize').returns<CacheTotals>(),
  cacheClear: invoke('cacheClear').returns<CacheTotals>(),
  trayAction: invoke('trayAction', pass<TrayAction>()).returns<void>(),
  windowMinimize: invoke('windowMinimize').returns<void>(),
  windowMaximizeToggle: invoke('windowMaximizeToggle').returns<boolean>(),
  windowClose: invoke('windowClose').returns<void>(),
  windowIsMaximized: invoke('windowIsMaximized').returns<boolean>(),
  windowIsFocused: invoke('windowIsFocused').returns<boolean>(),

  log: send('renderer-log', (message: unknown) => ['info', String(message)] as [level: string, message: string]),
  /** Whether the main window's page holds edits that would be lost with it. */
  setUnsavedEdits: send('unsaved-edits', (unsaved: boolean): [boolean] => [unsaved], ['main']),
  trayResize: send('trayResize', (height: number): [number] => [height], ['tray']),
  trayReady: send('trayReady', (prepareId: number): [number] => [prepareId], ['tray']),

  onStatus: listenForGood<DeviceStatus>('status'),
  onCodeProjectEvent: listen<CodeProjectEvent>('code:project-event'),
  onAppNotification: listen<AppNotification>('app-notification'),
  onNotificationNavigate: listen<NoticeTarget>('notification-navigate'),
  onUpdateAvailable: listenForGood<UpdateInfo>('update-available'),
  onUpdateState: listen<UpdateState>('update-state'),
  onTrayNavigate: listen<TrayAction>('tray-navigate'),
  onTrayShow: listenAs<undefined, []>('tray-show', () => []),
  onTrayPrepare: listen<number>('tray-prepare'),
  /** How the saving of a file that this page has offered as a download has ended. */
  onDownloadEnd: listen<DownloadEnd>('download-end'),
  onWindowMaxState: listenForGood<boolean>('window-max-state'),
  onWindowFocus: listenAs('window-focus', (focused?: boolean): [boolean] => [Boolean(focused)]),
};
