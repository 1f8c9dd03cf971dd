import type { WebSocket } from 'ws';
import type { CodeProjectEvent, DeviceStatus, ServerPrompt } from '../../common/bridge/index';
import type { AiDownloadHandler, BrowserViewFacade } from '../browser';
import type { UserWait } from '../engine';
import type { Env } from '../env';
import type { Store } from '../shell';

export type DeviceSocket = Pick<WebSocket, 'readyState' | 'bufferedAmount' | 'send' | 'ping' | 'close' | 'terminate' | 'on'>;
export type Log = (level: 'info' | 'warn' | 'error', message: string) => void;
type Progress = (event: Record<string, unknown>) => void;

/** The part of the local state that the binding reads and writes. */
export type DeviceStore = Pick<
  Store,
  'getState' | 'saveState' | 'getClientId' | 'clearState' | 'suspendBinding' | 'activateSecurityUser' | 'migrateLegacySecurity'
>;

interface ZaruRunner {
  runZaruTask(
    task: string,
    options: {
      deviceToken: string;
      userDataDir: string;
      confirmUrl: string;
      conversationId: string;
      signal: AbortSignal;
      userWait?: UserWait;
      onProgress(event: unknown): void;
    },
  ): Promise<unknown>;
  getSecuritySettings(): { allowedDirs: string[]; denyPaths: string[]; allowComputerUse: boolean };
  workspaceRoot(userDataDir: string): string;
  outputRoot(userDataDir: string): string;
}

/** A file that the AI downloaded during a task, in the form sent with the task's result. */
export interface DownloadAttachment {
  type: 'file';
  name: string;
  fileName: string;
  url: string;
  fileUrl: string;
  mimeType: string;
  source: 'public_url' | 'uploaded';
}

interface BrowserView {
  getActiveWebContents(): unknown;
  navigateActiveOrNew(url: string, newTab: boolean): Promise<string>;
  lockFitWidth(width: number): unknown;
  setAiDownloadHandler(handler: AiDownloadHandler): void;
  setAiFileChooserBlocked(blocked: boolean): unknown;
  resetAiFileChooserBlockedResult(): void;
  consumeAiFileChooserBlockedResult(): boolean;
}

interface BrowserSkillRunner {
  run(
    spec: unknown,
    options: { taskId: string; browserViewFacade?: BrowserViewFacade; only: unknown; signal: AbortSignal; onProgress: Progress },
  ): Promise<unknown>;
  stop(taskId?: string): unknown;
  isBusy(taskId?: string): boolean;
  listLocalRuns(query: Record<string, unknown>): unknown;
  /** Whether a path leads to a picture that a run has taken. */
  isSnapshot(path: string): boolean;
  probeLocator(locator: unknown): Promise<unknown>;
  probeWorkflow(spec: unknown, options: { navigatePages: boolean; offlineRunId: string }): Promise<unknown>;
  startDebugSession(spec: unknown, options: Record<string, unknown> & { onProgress: Progress }): Promise<unknown>;
  inspectDebugSession(): unknown;
  setDebugVariables(values: unknown): unknown;
  stepDebugSession(): Promise<unknown>;
  continueDebugSession(): Promise<unknown>;
  stopDebugSession(): unknown;
}

interface BrowserAgent {
  runTask(task: string, options: { deviceToken: string; signal: AbortSignal; onProgress: Progress }): Promise<unknown>;
  stopTask(): unknown;
  isBusy(): boolean;
}

interface ScrapeRunner {
  availabilityInfo(): { available: boolean; source: string };
  run(payload: Record<string, unknown>, options: { userDataDir: string; signal: AbortSignal; onProgress: Progress }): Promise<unknown>;
  stopAll(): unknown;
}

export interface Uploaded {
  url: string;
  fileName: string;
}
export type UploadBuffer = (bytes: Uint8Array, fileName: string, contentType?: string, hint?: string) => Promise<Uploaded>;

interface BrowserFileTransfer {
  uploadFileToActiveBrowserPage(request: { webContents: unknown; fileUrl: string; hint: string }): Promise<string>;
  captureActiveBrowserMedia(request: { webContents: unknown; hint: string; uploadBuffer: UploadBuffer }): Promise<Uploaded>;
}

export interface BrowserOutcome {
  success: boolean;
  status: string;
  message: string;
}

/** The dependencies and listeners of `createDeviceBridge`. */
export interface BridgeContext {
  userDataDir: string;
  /** Address where risky actions are confirmed; empty when they need no confirmation. */
  confirmUrl?: string;
  /** Tells when the user is asked there. */
  userWait?: UserWait;
  clientVersion: string;
  log: Log;

  store: DeviceStore;
  /** The user who uses this computer. */
  userId?(): string | undefined;
  zaruRunner: ZaruRunner;
  browserView: BrowserView;
  browserSkillRunner: BrowserSkillRunner;
  browserAgent: BrowserAgent;
  browserElementPicker: { openPicker(options: Record<string, unknown>): Promise<unknown> };
  browserFileTransfer: BrowserFileTransfer;
  /** Converts a browser task's result or error to the outcome shown in its window. */
  browserExecutionOutcome(result: unknown, aborted: boolean): BrowserOutcome;
  browserExecutionErrorOutcome(error: unknown, aborted: boolean): BrowserOutcome;
  scrapeRunner: ScrapeRunner;
  input: { capabilities(): DeviceStatus['capabilities']; screenshotPng(): Promise<Uint8Array> };

  onStatus?(status: DeviceStatus): void;
  onPrompt?(prompt: ServerPrompt): void;
  onCodeProjectEvent?(event: CodeProjectEvent): void;
  /** Opens the window that a browser task works in. */
  ensureBrowserVisible?(request: {
    taskId: string;
    channel: string;
    task: unknown;
    browserExecution?: Record<string, unknown>;
  }): Promise<unknown>;
  onBrowserExecutionProgress?(event: Record<string, unknown>): void;
  finishBrowserExecution?(outcome: BrowserOutcome & { taskId: string }): void;
  getCodeTaskState?(sessionId: string): unknown;
  stopCodeTask?(request: { sessionId: string; executionId: string }): unknown;

  /** Set only by tests. */
  env?: Env;
  openSocket?(address: string): DeviceSocket;
}
