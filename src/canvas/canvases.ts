/*
 * Keeps one canvas per application and directs each request to the right one: by folder, by the
 * page that sent it or, for log entries without a folder, to the one used last. Opening and
 * reopening pass through a queue per application, so neither meets a canvas that the other is
 * still building. A canvas stays in the map until it calls `forget`. The model's requests, the
 * window pages and the rest of the main process all work on this same map.
 */
import { resolve } from 'node:path';
import type { Clipboard, WebContents } from 'electron';
import { codeBridge } from '../../common/bridge/code';
import type { OpenCanvasRequest, ReopenCanvasRequest } from '../../common/canvas';
import { assertProjectDirectory } from '../code';
import type { CaptureTarget } from '../tools';
import type { CanvasDeps } from './canvas';
import { canvasContextKey, canvasPartition, openWindow } from './canvasContext';
import { handleCanvasPages } from './canvasPages';
import { resolvePreviewCaptureTarget } from './captureTarget';
import { createOpenCanvas, type OpenCanvas } from './openCanvas';
import type { OpenOptions } from './opening';
import { createPreviewControl, type PreviewControlDeps } from './previewControl';
import { createProcessEnder } from './processTree';

/**
 * The two omitted members are supplied by `createCanvases`, because all canvases must share them.
 */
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

/** Opens of the same application are serialized; otherwise the second would find it half built and build it again. */
function createTurns() {
  const turns = new Map<string, Promise<unknown>>();
  return async <Answer>(key: string, open: () => Promise<Answer>): Promise<Answer> => {
    const before = turns.get(key);
    // Runs up to its first `await` at once, so no other call can come between the `get` above and
    // the `set` below. With calls A, B and C, B waits for A and C for B.
    const turn = (async () => {
      await before?.catch(() => {}); // the earlier caller gets that error
      return open();
    })();
    turns.set(key, turn);
    try {
      return await turn;
    } finally {
      // If A ends while B waits, the entry is already B's and must stay; without it, C would start
      // alongside B.
      if (turns.get(key) === turn) turns.delete(key);
    }
  };
}

/** The previews of the applications that are being written, each in a window of its own. */
export function createCanvases(options: CanvasesOptions) {
  const { ipc, clipboard, interactionBridge } = options;
  const canvases = new Map<string, OpenCanvas>();
  const inTurn = createTurns();
  // Shared by all canvases, so an id such as `canvas-tab-3` is never given out twice, even in
  // different windows.
  const counters = { tab: 0, terminal: 0, log: 0 };
  const processes = createProcessEnder();
  const deps: CanvasDeps = {
    ...options,
    terminateProcessTree: processes.terminateProcessTree,
    nextId: kind => `canvas-${kind}-${++counters[kind]}`,
  };
  /** The one that was last opened or used. */
  let latest: OpenCanvas | undefined;

  // A new canvas has '' as its folder, which `resolve` would turn into the working directory, so
  // it is skipped. If two canvases have the same folder, the one added first is found.
  const canvasForProject = (folder: string) =>
    [...canvases.values()].find(({ context }) => context.projectCwd && resolve(context.projectCwd) === resolve(folder));
  const canvasForPage = (page: WebContents) => [...canvases.values()].find(({ context }) => openWindow(context)?.webContents === page);

  async function openCanvas(request: OpenCanvasRequest, openOptions?: OpenOptions) {
    const folder = assertProjectDirectory(request?.cwd);
    const key = canvasContextKey(folder, request.runtimeAppId);
    return inTurn(key, async () => {
      // Looked up only when the turn comes, because the canvas may have been created or forgotten
      // during the wait.
      const canvas = canvases.get(key) ?? createOpenCanvas(key, deps, () => forget(key));
      // Registered before it opens, so requests from its window are answered while it is still
      // starting.
      canvases.set(key, canvas);
      latest = canvas;
      return canvas.openCanvasInContext(folder, request, openOptions);
    });
  }

  async function reopenCanvas(request: ReopenCanvasRequest) {
    const canvas = canvasForProject(assertProjectDirectory(request?.cwd));
    // Never creates a canvas. The caller has to open one instead.
    if (!canvas) return { reopened: false };
    latest = canvas;
    // Uses the canvas's own key, and so the same queue as its opens.
    return { reopened: await inTurn(canvas.context.key, () => canvas.reopenCanvas(request)) };
  }

  function forget(key: string) {
    const closed = canvases.get(key);
    canvases.delete(key);
    // Falls back to the canvas added last among those left, or to none.
    if (latest === closed) latest = [...canvases.values()].pop();
  }

  handleCanvasPages({
    ipc,
    clipboard,
    canvasOf(page) {
      const canvas = canvasForPage(page);
      // Any request from a window's page makes its canvas the one that receives log entries
      // without a folder.
      if (canvas) latest = canvas;
      return canvas;
    },
  });
  ipc.handle(codeBridge.openCanvas, request => openCanvas(request));
  ipc.handle(codeBridge.reopenCanvas, reopenCanvas);
  ipc.handle(codeBridge.appendCanvasLog, ({ projectCwd, ...entry } = { level: 'error', message: '' }) => {
    const canvas = projectCwd ? canvasForProject(projectCwd) : latest;
    // `source` comes after the spread, so the sender can't choose it.
    canvas?.appendLog({ ...entry, source: 'app' });
    // Tells whether a canvas was found, not whether the entry was kept: one with an empty message
    // is not created.
    return { appended: Boolean(canvas) };
  });
  ipc.handleFrom(codeBridge.stopPreview, (page, sent) => {
    // A folder takes precedence over the window that sent the request.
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
        // Searches the tabs again when called, since they may have changed after the target was
        // found. If the tab is gone, nothing happens.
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
      // Goes through a copy, so `forget` may change the map while the windows close.
      for (const canvas of [...canvases.values()]) {
        canvas.stopAll();
        openWindow(canvas.context)?.destroy();
      }
    },

    /** Called on quit. Ends every shell and server, by force if it ignores the termination signal. */
    stopPreview() {
      for (const canvas of canvases.values()) canvas.stopAll();
      // The canvases end their processes through this same `processes`, so it comes after each of
      // them has been stopped.
      processes.finishAfterQuit();
    },
  };
}
export type Canvases = ReturnType<typeof createCanvases>;
