/** The part of a window that its sizing needs. */
export interface SizedWindow {
  getSize(): number[];
  setSize(width: number, height: number, animate?: boolean): void;
  getContentSize(): number[];
  setContentSize(width: number, height: number, animate?: boolean): void;
  isResizable(): boolean;
  setResizable(resizable: boolean): void;
  isDestroyed(): boolean;
}

/** Resizes the popover to its content's height. Returns true if the size changed. */
export function resizeTrayPopoverWindow(window: SizedWindow, measuredHeight: unknown, platform: string = process.platform): boolean {
  const measured = Number(measuredHeight);
  if (!Number.isFinite(measured) || measured <= 0) return false;
  const height = Math.min(720, Math.max(120, Math.ceil(measured)));

  const isWindows = platform === 'win32';
  const [width, current] = isWindows ? window.getContentSize() : window.getSize();
  if (current === height) return false;
  // Except on macOS, a window that is not resizable keeps its size.
  const fixed = platform !== 'darwin' && !window.isResizable();
  if (fixed) window.setResizable(true);
  try {
    if (isWindows) window.setContentSize(width, height, false);
    else window.setSize(width, height, false);
  } finally {
    if (fixed && !window.isDestroyed()) window.setResizable(false);
  }
  return true;
}
