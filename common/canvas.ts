// Preview definitions shared by the canvas window's page and the main process: the state that the page renders, and the layout calculations
// that leave space for the application's own pages.

export type Viewport = 'pc' | 'mobile';
export type LogLevel = 'error' | 'warning' | 'info' | 'debug';

export interface CanvasLogEntry {
  id: string;
  timestamp: number;
  level: LogLevel;
  source: string;
  message: string;
  detail: string;
  url: string;
  method: string;
  status?: number;
  tabTitle: string;
}

export interface CanvasPublicState {
  services: {
    id: string;
    label: string;
    relativePath: string;
    workingDirectory: string;
    command: string;
    kind: 'frontend' | 'backend';
    previewable: boolean;
    port?: number;
    url: string;
    running: boolean;
    error: string;
  }[];
  tabs: {
    id: string;
    title: string;
    favicon: string;
    path: string;
    serviceId: string;
    serviceLabel: string;
    url: string;
    viewport: Viewport;
    loading: boolean;
    canGoBack: boolean;
    canGoForward: boolean;
  }[];
  activeTabId: string;
  terminals: { id: string; name: string; running: boolean; output: string }[];
  activeTerminalId: string;
  /** The oldest first. */
  logs: CanvasLogEntry[];
  terminalHeight: number;
  terminalCollapsed: boolean;
  focusMode: boolean;
  previewRunning: boolean;
}

export interface OpenCanvasRequest {
  cwd: string;
  viewport?: Viewport;
  /** The application's development session. */
  runtimeToken?: string;
  mode?: 'full' | 'standard';
  workspacePaths?: string[];
  runtimeAppId?: string;
  runtimeKeyConfigured?: boolean;
  introductionPreview?: boolean;
}

/** To return to a preview that is already open. */
export type ReopenCanvasRequest = Pick<OpenCanvasRequest, 'cwd' | 'viewport' | 'mode' | 'introductionPreview'>;

export interface NewCanvasTab {
  serviceId?: string;
  path?: string;
  viewport?: Viewport;
  title?: string;
}

export const maxLogEntries = 500;
export const maxTerminalOutput = 300_000;
export const terminalHeights = { min: 160, max: 520, usual: 250 };

const chromeHeight = 96;
const collapsedHeight = 38;
const phone = { width: 430, height: 932, gutter: 28 };

export interface PanelState {
  focusMode: boolean;
  terminalCollapsed: boolean;
  terminalHeight: number;
}

/** A canvas before it shows anything. */
export const emptyCanvas = () => ({
  tabs: [],
  activeTabId: '',
  terminals: [],
  activeTerminalId: '',
  logs: [],
  terminalHeight: terminalHeights.usual,
  terminalCollapsed: true,
  focusMode: false,
});

interface Size {
  width: number;
  height: number;
}

/** The part of the window that shows the application: below the browser's bars, above the panel. */
export function pageArea({ width, height }: Size, { focusMode, terminalCollapsed, terminalHeight }: PanelState) {
  const top = focusMode ? 0 : chromeHeight;
  const expanded = Math.min(terminalHeight, Math.max(150, height - 280));
  const bottom = focusMode ? 0 : terminalCollapsed ? collapsedHeight : expanded;
  return { x: 0, y: top, width, height: Math.max(80, height - top - bottom) };
}
type Area = ReturnType<typeof pageArea>;

/** The scale at which a phone fits an area, with a margin. */
function fittingScale({ width, height }: Size) {
  const ratio = (room: number, length: number) => Math.max(0, room - 2 * phone.gutter) / length;
  return Math.max(0.1, Math.min(1, ratio(width, phone.width), ratio(height, phone.height)));
}
const centred = (area: Area, { width, height }: Size) => ({
  x: Math.max(0, Math.floor((area.width - width) / 2)),
  y: area.y + Math.max(0, Math.floor((area.height - height) / 2)),
  width,
  height,
});
const cornerRadius = (scale: number) => Math.max(12, Math.round(44 * scale));

/** The bounds of a phone's page. The zoom is derived from the rounded width, so that the page is exactly as wide as the phone. */
export function phoneScreen(area: Area) {
  const width = Math.max(1, Math.floor(phone.width * fittingScale(area)));
  const scale = width / phone.width;
  const height = Math.max(1, Math.round(phone.height * scale));
  return { bounds: centred(area, { width, height }), scale, radius: cornerRadius(scale) };
}

/** The phone's outline around that page. */
export function phoneOutline(area: Area) {
  const scale = fittingScale(area);
  const width = Math.max(1, Math.floor(phone.width * scale));
  const height = Math.max(1, Math.floor(phone.height * scale));
  return { bounds: centred(area, { width, height }), radius: cornerRadius(scale) };
}
