/*
 * Keeps one preview's context, window and page in step. Operations change the shared context
 * first, then lay out the views where needed and push the result to the canvas's own page. The
 * context holds the truth: without an open window the pushes and the layout are skipped, but the
 * changes remain and go out with the next full state. Tabs are native views above that page, so
 * their position, zoom and visibility are set from here.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { WebContents } from 'electron';
import { codeBridge } from '../../common/bridge/code';
import { pageArea, phoneScreen, terminalHeights } from '../../common/canvas';
import { addStyle } from '../callInPage';
import type { Ipc } from '../ipc';
import { activeTab, type CanvasContext, livePage, openWindow, previewableServices, serviceById } from './canvasContext';
import { appendEntry, createLogEntry, type LogInput } from './canvasLog';
import type { ProcessEnder } from './processTree';
import { publicStateOf } from './publicState';

/** The dependencies of every canvas. */
export interface CanvasDeps {
  ipc: Ipc;
  iconPath: string;
  log(level: string, message: string): void;
  /** Origin of the server. */
  httpBase(): string;
  loginShellEnvironment(): Record<string, string | undefined>;
  openExternal(url: string): unknown;
  terminateProcessTree: ProcessEnder['terminateProcessTree'];
  reportFailure(failure: unknown, kind: string): void;
  /** Returns an id that is unique across all canvases of this process. */
  nextId(kind: 'tab' | 'terminal' | 'log'): string;
}

const hintMs = 2400;
/**
 * Becomes one string of declarations such as `top: 18px !important;`. The text has quotes of its
 * own because CSS `content` needs a string.
 */
const escapeHint = Object.entries({
  content: "'已进入全屏预览，按 Esc 退出'",
  position: 'fixed',
  'z-index': '2147483647',
  top: '18px',
  left: '50%',
  transform: 'translateX(-50%)',
  padding: '8px 16px',
  'border-radius': '9px',
  background: '#26251fee',
  color: '#fff',
  'pointer-events': 'none',
  font: '13px/1.5 -apple-system, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif',
  'white-space': 'nowrap',
})
  .map(([name, value]) => `${name}: ${value} !important;`)
  .join(' ');

/** Shows the Escape hint inside the preview, which covers the canvas's own page in full-window mode. */
async function showEscapeHint(contents: WebContents) {
  // Not as a style of the user, which the runtime never removes.
  const removeHint = await addStyle(contents, `html::after { ${escapeHint} }`);
  // With `ref: false` the timer doesn't keep the process alive.
  await wait(hintMs, undefined, { ref: false });
  await removeHint();
}

export type Canvas = ReturnType<typeof createCanvas>;

/** One application's preview: its state and the basic operations that its parts share. */
export function createCanvas(context: CanvasContext, deps: CanvasDeps) {
  const { ipc, nextId } = deps;
  const toPage = (push: (page: WebContents) => void) => {
    const window = openWindow(context);
    if (window) push(window.webContents);
  };

  const publicState = () => publicStateOf(context);

  // Methods call each other through this constant and not through `this`, so they also work when
  // taken out of the object, as `startInBackground` does with `appendLog` and `pushState`.
  const canvas = {
    context,
    deps,
    publicState,
    pushState: () => toPage(page => ipc.push(page, codeBridge.onCanvasState, publicState())),
    pushTerminalData: (id: string, data: string) => toPage(page => ipc.push(page, codeBridge.onCanvasTerminalData, { id, data })),

    appendLog(input: LogInput) {
      const entry = createLogEntry(() => nextId('log'), input, context.token);
      // An input that yields no entry is neither kept nor pushed.
      if (!entry) return;
      context.logs = appendEntry(context.logs, entry);
      toPage(page => ipc.push(page, codeBridge.onCanvasLog, entry));
    },
    clearLogs() {
      context.logs = [];
      toPage(page => ipc.push(page, codeBridge.onCanvasLogsCleared, undefined));
      return { cleared: true };
    },

    /** Positions the active tab's page and hides the others. */
    layout() {
      const window = openWindow(context);
      if (!window) return;
      const [width, height] = window.getContentSize();
      const area = pageArea({ width, height }, context);
      const shown = activeTab(context);
      for (const tab of context.tabs) {
        const contents = livePage(tab);
        if (!contents) continue;
        tab.view.setVisible(tab === shown);
        // Hidden tabs keep their old bounds and zoom, so `layout` has to run again whenever
        // another tab becomes active.
        if (tab !== shown) continue;
        // A mobile tab gets the bounds, zoom and rounded corners of a phone screen that suits the
        // area; any other fills the area at scale 1 with square corners.
        const { bounds, scale, radius } = tab.viewport === 'mobile' ? phoneScreen(area) : { bounds: area, scale: 1, radius: 0 };
        contents.setZoomFactor(scale);
        tab.view.setBorderRadius(radius);
        tab.view.setBounds(bounds);
      }
    },

    setCanvasTerminalLayout({ collapsed, height }: { collapsed?: unknown; height?: unknown } = {}) {
      // A missing value or one of the wrong type leaves the current setting, so either can be sent
      // alone.
      if (typeof collapsed === 'boolean') context.terminalCollapsed = collapsed;
      // NaN would pass through `Math.min` and `Math.max` unchanged, so it is turned away first. A
      // height of 240.6 is rounded to 241 and then held within the limits.
      if (typeof height === 'number' && Number.isFinite(height))
        context.terminalHeight = Math.min(terminalHeights.max, Math.max(terminalHeights.min, Math.round(height)));
      canvas.layout();
      canvas.pushState();
      return publicState();
    },

    setFocusMode(enabled: boolean) {
      // Without this, a repeated request would lay out and push again, and show the hint a second
      // time.
      if (Boolean(enabled) === context.focusMode) return publicState();
      // Must be set before `layout`, which hands the context to `pageArea`.
      context.focusMode = Boolean(enabled);
      const window = openWindow(context);
      if (window && window.isFullScreen() !== context.focusMode) window.setFullScreen(context.focusMode);
      canvas.layout();
      canvas.pushState();
      const shown = activeTab(context);
      // False or undefined when leaving the mode, without an active tab, or when its page is gone;
      // the hint then stays away.
      const contents = context.focusMode && shown && livePage(shown);
      if (contents) showEscapeHint(contents).catch(() => {}); // the page has been closed
      return publicState();
    },
    /** Escape leaves the full-window preview, wherever the keyboard's focus is; the page gets the key too. */
    watchEscape(contents: WebContents) {
      contents.on('before-input-event', (_event, { type, key }) => {
        // The mode is read at each key press, so a page can be watched long before the mode
        // begins. Other keys, and Escape outside the mode, change nothing here.
        if (type === 'keyDown' && key === 'Escape' && context.focusMode) canvas.setFocusMode(false);
      });
    },
    /** The default service for a new tab. */
    defaultService: () => serviceById(context, activeTab(context)?.serviceId ?? '') ?? previewableServices(context)[0],
  };
  return canvas;
}
