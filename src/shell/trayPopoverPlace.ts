interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Where a window of the given size lies next to the tray icon: below it, or above it where there is no room. */
export function trayPopoverPlace(icon: Box, { width, height }: { width: number; height: number }, area: Box) {
  const left = area.x + 4;
  const right = area.x + area.width - width - 4;
  const x = Math.max(left, Math.min(right, Math.round(icon.x + icon.width / 2 - width / 2)));
  const below = Math.round(icon.y + icon.height + 4);
  const y = below + height > area.y + area.height ? Math.round(icon.y - height - 4) : below;
  return { x, y: Math.max(y, area.y + 4) };
}
