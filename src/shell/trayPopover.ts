import type { BrowserWindow } from 'electron';
import { qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import { resizeTrayPopoverWindow } from './trayPopoverSizing';

interface Options {
  ipc: Pick<Ipc, 'push'>;
  isQuitting(): boolean;
  /** Creates the hidden window and loads its page. */
  createWindow(): BrowserWindow;
  /** Moves the window next to the tray icon. */
  place(window: BrowserWindow): void;
  reportFailure(error: unknown, kind: string): void;
}

const readyWithinMs = 1_500;
/** A window manager that insists on its own place for the window isn't fought for longer than this. */
const maxMovesBack = 3;

/** The small window beside the tray icon. It is shown once its page has fresh data, or after a short wait. */
export function createTrayPopover({ ipc, isQuitting, createWindow, place, reportFailure }: Options) {
  let window: BrowserWindow | undefined;
  // Id of the latest show request; hiding also invalidates it.
  let prepareId = 0;
  let preparing = false;
  let timer: NodeJS.Timeout | undefined;
  let movedBack = 0;

  function get() {
    if (window && !window.isDestroyed()) return window;
    const created = createWindow();
    created.on('blur', hide);
    // Some window managers put a window that has just appeared into a corner of the screen.
    created.on('move', () => {
      if (!created.isVisible() || movedBack >= maxMovesBack) return;
      movedBack += 1;
      place(created);
    });
    created.on('close', event => {
      if (isQuitting()) return;
      event.preventDefault();
      hide();
    });
    created.webContents.on('render-process-gone', () => created.destroy()); // the next request creates it anew
    window = created;
    return created;
  }

  function show() {
    const shown = get();
    prepareId += 1;
    const id = prepareId;
    const prepare = () => {
      if (shown.isDestroyed()) return;
      preparing = true;
      ipc.push(shown.webContents, qiwuBridge.onTrayPrepare, id);
      clearTimeout(timer);
      timer = setTimeout(() => ready(id), readyWithinMs);
    };
    if (shown.webContents.isLoading()) shown.webContents.once('did-stop-loading', prepare);
    else prepare();
  }

  /** The page has refreshed what it shows. */
  function ready(id: unknown) {
    if (!window || window.isDestroyed() || !preparing || Number(id) !== prepareId) return;
    preparing = false;
    clearTimeout(timer);
    movedBack = 0;
    place(window);
    window.show();
    window.focus();
  }

  function hide() {
    prepareId += 1;
    preparing = false;
    clearTimeout(timer);
    if (window && !window.isDestroyed() && window.isVisible()) window.hide();
  }

  return {
    get,
    show,
    hide,
    ready,
    resize(height: unknown) {
      if (!window || window.isDestroyed()) return;
      try {
        if (resizeTrayPopoverWindow(window, height) && window.isVisible()) place(window);
      } catch (error) {
        reportFailure(error, 'tray_resize');
      }
    },
  };
}
