import type { BrowserWindow } from 'electron';

interface Options {
  isQuitting(): boolean;
  /** Only where a hidden window also leaves the taskbar. */
  onHidden(): void;
  platform?: string;
}

/** The window goes out of sight when it is closed, and the application stays on line; only quitting closes it. */
export function hideInsteadOfClosing(window: BrowserWindow, { isQuitting, onHidden, platform = process.platform }: Options) {
  window.on('close', event => {
    if (isQuitting()) return;
    event.preventDefault();
    if (platform === 'darwin') return minimizeToDock(window);
    window.hide();
    if (platform !== 'win32') return;
    window.setSkipTaskbar(true);
    onHidden();
  });
}

// A window in full screen must leave it first, and the system does not always say when it has.
function minimizeToDock(window: BrowserWindow) {
  if (!window.isFullScreen()) return window.minimize();
  let waiting = true;
  const minimize = () => {
    if (waiting && !window.isDestroyed()) window.minimize();
    waiting = false;
  };
  window.once('leave-full-screen', minimize);
  setTimeout(minimize, 350);
  window.setFullScreen(false);
}
