/** The main window's size for the work area of the primary display, in logical pixels. */
export function mainWindowSize({ width: areaWidth, height: areaHeight }: { width: number; height: number }) {
  const width = Math.min(1500, areaWidth, Math.max(1280, areaWidth - 80));
  const height = Math.min(1000, areaHeight, Math.max(560, areaHeight - 80));
  return { width, height, minWidth: Math.min(1280, width), minHeight: Math.min(600, height) };
}
