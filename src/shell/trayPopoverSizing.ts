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

  if (platform !== 'win32') {
    const [width, current] = window.getSize();
    if (current === height) return false;
    window.setSize(width, height, false);
    return true;
  }

  const [width, current] = window.getContentSize();
  if (current === height) return false;
  // A window that is not resizable keeps its size on Windows.
  const fixed = !window.isResizable();
  if (fixed) window.setResizable(true);
  try {
    window.setContentSize(width, height, false);
  } finally {
    if (fixed && !window.isDestroyed()) window.setResizable(false);
  }
  return true;
}
