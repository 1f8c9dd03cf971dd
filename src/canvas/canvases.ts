import { resolve } from 'node:path';
import type { Clipboard, WebContents } from 'electron';
import { codeBridge } from '../../common/bridge/code';
import type { OpenCanvasRequest, ReopenCanvasRequest } from '../../common/canvas';
import { assertProjectDirectory } from '../code';
import type { CaptureTarget } from '../tools';
import { type CanvasDeps, createCanvas } from './canvas';
import { canvasContextKey, canvasPartition, createCanvasContext, openWindow } from './canvasContext';
import { resolvePreviewCaptureTarget } from './captureTarget';
import { createFederatedLogin } from './federatedLogin';
import { createOpening, type OpenOptions } from './opening';
import { createPreviewControl, type PreviewControlDeps } from './previewControl';
import { createProcessEnder } from './processTree';
import { createRefresh } from './refresh';
import { createServiceRuns } from './serviceRuns';
import { createTabs } from './tabs';
import { createTerminals } from './terminals';

interface CanvasesOptions
  extends Omit<CanvasDeps, 'nextId' | 'terminateProcessTree'>,
    Pick<PreviewControlDeps, 'activeCodeTasks' | 'getDeviceToken'> {
  clipboard: Pick<Clipboard, 'readText' | 'writeText'>;
  /** Delivers the model's requests about its preview. */
  interactionBridge: {
    setPreviewDiagnosticsHandler(handler: (asked: Record<string, unknown>) => unknown): void;
    setPreviewControlHandler(handler: (asked: Record<string, unknown>) => unknown): void;
  };
}

function createOpenCanvas(key: string, deps: CanvasDeps, onClosed: () => void) {
  const canvas = createCanvas(createCanvasContext(key), deps);
  const runs = createServiceRuns(canvas);
  const login = createFederatedLogin(canvas);
  const refresh = createRefresh(canvas, { runs, login });
  const tabs = createTabs(canvas, refresh);
  const terminals = createTerminals(canvas);
  const opening = createOpening(canvas, { tabs, terminals, runs, login, refresh, onClosed });
  return {
    ...canvas,
    ...tabs,
    ...terminals,
    ...opening,
    refreshCanvasTab: refresh.refreshCanvasTab,
    stopPreview: runs.stopPreview,
    /** Also ends the shells: they may be running servers that the user started. */
    stopAll() {
      terminals.destroyCanvasTerminals();
      runs.stopPreview();
      canvas.pushState();
    },
  };
}
type OpenCanvas = ReturnType<typeof createOpenCanvas>;

/** Opens of the same application are serialized; otherwise the second would find it half built and build it again. */
function createTurns() {
  const turns = new Map<string, Promise<unknown>>();
  return async <Answer>(key: string, open: () => Promise<Answer>): Promise<Answer> => {
    const before = turns.get(key);
    const turn = (async () => {
      await before?.catch(() => {}); // the earlier caller gets that error
      return open();
    })();
    turns.set(key, turn);
    try {
      return await turn;
    } finally {
      if (turns.get(key) === turn) turns.delete(key);
    }
  };
}

/** The previews of the applications that are being written, each in a window of its own. */
export function createCanvases(options: CanvasesOptions) {
  const { ipc, clipboard, interactionBridge } = options;
  const canvases = new Map<string, OpenCanvas>();
  const inTurn = createTurns();
  const counters = { tab: 0, terminal: 0, log: 0 };
  const processes = createProcessEnder();
  const deps: CanvasDeps = {
    ...options,
    terminateProcessTree: processes.terminateProcessTree,
    nextId: kind => `canvas-${kind}-${++counters[kind]}`,
  };
  /** The one that was last opened or used. */
  let latest: OpenCanvas | undefined;

  const canvasForProject = (folder: string) =>
    [...canvases.values()].find(({ context }) => context.projectCwd && resolve(context.projectCwd) === resolve(folder));
  const canvasForPage = (page: WebContents) => [...canvases.values()].find(({ context }) => openWindow(context)?.webContents === page);

  async function openCanvas(request: OpenCanvasRequest, openOptions?: OpenOptions) {
    const folder = assertProjectDirectory(request?.cwd);
    const key = canvasContextKey(folder, request.runtimeAppId);
    return inTurn(key, async () => {
      const canvas = canvases.get(key) ?? createOpenCanvas(key, deps, () => forget(key));
      canvases.set(key, canvas);
      latest = canvas;
      return canvas.openCanvasInContext(folder, request, openOptions);
    });
  }

  async function reopenCanvas(request: ReopenCanvasRequest) {
    const canvas = canvasForProject(assertProjectDirectory(request?.cwd));
    if (!canvas) return { reopened: false };
    latest = canvas;
    return { reopened: await inTurn(canvas.context.key, () => canvas.reopenCanvas(request)) };
  }

  function forget(key: string) {
    const closed = canvases.get(key);
    canvases.delete(key);
    if (latest === closed) latest = [...canvases.values()].pop();
  }

  /** Handles a request from a canvas page with the canvas that the page belongs to. */
  function handle<Method extends Parameters<typeof ipc.handleFrom>[0]>(
    method: Method,
    answer: (canvas: OpenCanvas, sent: never) => unknown,
  ) {
    ipc.handleFrom(method, ((page: WebContents, sent: never) => {
      const canvas = canvasForPage(page);
      if (!canvas) throw new Error('该操作只能在 AI编程预览窗口中执行');
      latest = canvas;
      return answer(canvas, sent);
    }) as never);
  }
  const id = (value: unknown) => String(value ?? '');

  ipc.handle(codeBridge.openCanvas, request => openCanvas(request));
  ipc.handle(codeBridge.reopenCanvas, reopenCanvas);
  handle(codeBridge.getCanvasState, canvas => canvas.publicState());
  handle(codeBridge.newCanvasTab, (canvas, tab?: object) => canvas.createCanvasTab(tab ?? {}));
  handle(codeBridge.closeCanvasTab, (canvas, tabId) => canvas.closeCanvasTab(id(tabId)));
  handle(codeBridge.activateCanvasTab, (canvas, tabId) => canvas.activateCanvasTab(id(tabId)));
  handle(codeBridge.navigateCanvas, (canvas, sent?: { tabId?: string; path?: string }) =>
    canvas.navigateCanvasTab(id(sent?.tabId), id(sent?.path)),
  );
  handle(codeBridge.goBackCanvas, (canvas, tabId) => canvas.goBack(id(tabId)));
  handle(codeBridge.goForwardCanvas, (canvas, tabId) => canvas.goForward(id(tabId)));
  handle(codeBridge.refreshCanvas, (canvas, tabId) => canvas.refreshCanvasTab(id(tabId)));
  handle(codeBridge.setCanvasViewport, (canvas, sent?: { tabId?: string; viewport?: string }) =>
    canvas.setCanvasViewport(id(sent?.tabId), id(sent?.viewport)),
  );
  handle(codeBridge.newCanvasTerminal, canvas => canvas.createCanvasTerminal());
  handle(codeBridge.closeCanvasTerminal, (canvas, terminalId) => canvas.closeCanvasTerminal(id(terminalId)));
  handle(codeBridge.activateCanvasTerminal, (canvas, terminalId) => canvas.activateCanvasTerminal(id(terminalId)));
  handle(codeBridge.clearCanvasTerminal, (canvas, terminalId) => canvas.clearCanvasTerminal(id(terminalId)));
  handle(codeBridge.writeCanvasTerminal, (canvas, sent?: { terminalId?: string; data?: string }) =>
    canvas.writeCanvasTerminal(id(sent?.terminalId), sent?.data),
  );
  handle(codeBridge.resizeCanvasTerminal, (canvas, sent?: { terminalId?: string; columns?: number; rows?: number }) =>
    canvas.resizeCanvasTerminal(id(sent?.terminalId), sent?.columns, sent?.rows),
  );
  handle(codeBridge.readClipboardText, () => clipboard.readText());
  handle(codeBridge.writeClipboardText, async (_canvas, text) => {
    await clipboard.writeText(id(text));
    return { written: true };
  });
  handle(codeBridge.clearCanvasLogs, canvas => canvas.clearLogs());
  handle(codeBridge.setCanvasTerminalLayout, (canvas, layout?: object) => canvas.setCanvasTerminalLayout(layout ?? {}));
  handle(codeBridge.setCanvasFocusMode, (canvas, enabled) => canvas.setFocusMode(Boolean(enabled)));

  ipc.handle(codeBridge.appendCanvasLog, ({ projectCwd, ...entry } = { level: 'error', message: '' }) => {
    const canvas = projectCwd ? canvasForProject(projectCwd) : latest;
    canvas?.appendLog({ ...entry, source: 'app' });
    return { appended: Boolean(canvas) };
  });
  ipc.handleFrom(codeBridge.stopPreview, (page, sent) => {
    const canvas = sent?.projectCwd ? canvasForProject(sent.projectCwd) : canvasForPage(page);
    canvas?.stopAll();
    return { stopped: Boolean(canvas) };
  });

  const control = createPreviewControl({ ...options, canvasForProject, openCanvas });
  interactionBridge.setPreviewDiagnosticsHandler(control.currentPreviewDiagnostics);
  interactionBridge.setPreviewControlHandler(control.controlCurrentPreview);

  return {
    openCanvas,
    /** The session in which an application's pages are signed in. */
    capturePartitionForProject: (folder: string) => canvasPartition(canvasForProject(folder)?.context.key ?? canvasContextKey(folder)),

    /** The preview page that shows an address or path. Its window is not shown or focused. */
    captureTargetForProject(folder: string, url: string, pagePath: string): CaptureTarget | undefined {
      const all = [...canvases.values()];
      const target = resolvePreviewCaptureTarget(
        all.map(({ context }) => context),
        folder,
        url,
        pagePath,
      );
      if (!target) return undefined;
      return {
        ...target,
        activate() {
          for (const canvas of all) {
            const tab = canvas.context.tabs.find(({ view }) => view.webContents === target.contents);
            if (tab) return void canvas.activateCanvasTab(tab.id);
          }
        },
      };
    },

    isOpen: () => canvases.size > 0,
    /** Ends every shell and server, and closes the windows. */
    closeAll() {
      for (const canvas of [...canvases.values()]) {
        canvas.stopAll();
        openWindow(canvas.context)?.destroy();
      }
    },

    /** Called on quit. Ends every shell and server, by force if it ignores the termination signal. */
    stopPreview() {
      for (const canvas of canvases.values()) canvas.stopAll();
      processes.finishAfterQuit();
    },
  };
}
export type Canvases = ReturnType<typeof createCanvases>;
