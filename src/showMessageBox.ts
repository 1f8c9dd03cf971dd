import { type BrowserWindow, dialog, type MessageBoxOptions } from 'electron';

/** Shows a question over the window. If that isn't on the screen, the question stands alone: macOS would hide it with the window. */
export function showMessageBox(question: MessageBoxOptions, window?: BrowserWindow) {
  const isOnScreen = window && !window.isDestroyed() && window.isVisible() && !window.isMinimized();
  return isOnScreen ? dialog.showMessageBox(window, question) : dialog.showMessageBox(question);
}
