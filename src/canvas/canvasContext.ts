import { createHash } from 'node:crypto';
import { resolve } from 'node:path';
import type { IPty } from '@lydell/node-pty';
import type { BrowserWindow, WebContentsView } from 'electron';
import { type CanvasLogEntry, emptyCanvas, type PanelState, type Viewport } from '../../common/canvas';
import type { PreviewService } from './previewServices';

export interface CanvasTab {
  id: string;
  serviceId: string;
  title: string;
  favicon: string;
  /** Path, query and fragment within its service. */
  path: string;
  viewport: Viewport;
  loading: boolean;
  view: WebContentsView;
}
export interface CanvasTerminal {
  id: string;
  name: string;
  process: IPty;
  output: string;
  running: boolean;
}

/** The state of one application's preview. */
export interface CanvasContext extends PanelState {
  key: string;
  window?: BrowserWindow;
  tabs: CanvasTab[];
  activeTabId: string;
  terminals: CanvasTerminal[];
  activeTerminalId: string;
  logs: CanvasLogEntry[];
  projectCwd: string;
  /** `projectCwd` first. */
  projectRoots: string[];
  requestPolicyConfigured: boolean;
  services: PreviewService[];
  /** The development session that the services run with. */
  token: string;
  appId: string;
  credentialConfigured: boolean;
  /** Incremented by every stop; a start that sees a different number aborts. */
  startupGeneration: number;
  startupActive: boolean;
  heartbeatTimer?: NodeJS.Timeout;
  /** `full` lets pages reach any address. */
  codeMode: 'standard' | 'full';
}

export const createCanvasContext = (key: string): CanvasContext => ({
  key,
  ...emptyCanvas(),
  projectCwd: '',
  projectRoots: [],
  requestPolicyConfigured: false,
  services: [],
  token: '',
  appId: '',
  credentialConfigured: false,
  startupGeneration: 0,
  startupActive: false,
  codeMode: 'standard',
});

/** An application registered on the platform has one canvas, whichever folder it is opened from. */
export function canvasContextKey(folder: string, runtimeAppId = '') {
  const id = String(runtimeAppId ?? '').trim();
  return id ? `app:${id}` : `path:${resolve(folder)}`;
}

/** The session of an application's pages, in memory only. */
export const canvasPartition = (key: string) => `qiwu-code-canvas-${createHash('sha256').update(key).digest('hex').slice(0, 24)}`;

/** The window while it is open. */
export const openWindow = ({ window }: CanvasContext) => (window && !window.isDestroyed() ? window : undefined);
export const livePage = ({ view }: CanvasTab) => (view.webContents && !view.webContents.isDestroyed() ? view.webContents : undefined);
export const activeTab = ({ tabs, activeTabId }: CanvasContext) => tabs.find(({ id }) => id === activeTabId);
/** The tab with this id, else the active tab. */
export const tabOrActive = (context: CanvasContext, tabId: unknown) => context.tabs.find(({ id }) => id === tabId) ?? activeTab(context);
export const serviceById = ({ services }: CanvasContext, id: string) => services.find(service => service.id === id);
export const previewableServices = ({ services }: CanvasContext) => services.filter(({ previewable }) => previewable);
export const runningPreviewServices = (context: CanvasContext) => previewableServices(context).filter(({ url }) => url);
