import type { BrowserWindow } from 'electron';

interface Options {
  isQuitting(): boolean;
  /** Called only on systems where a hidden window also disappears from the taskbar. */
  onHidden(): void;
  platform?: string;
}

/** Closing the window only hides it, and the application stays online; it is really closed on quit. */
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

// A full-screen window must leave full screen first, and the system doesn't always report when it has.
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
