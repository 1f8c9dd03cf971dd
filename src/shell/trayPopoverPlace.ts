interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Positions a window of the given size below the tray icon, or above it if there is no space. */
export function trayPopoverPlace(icon: Box, { width, height }: { width: number; height: number }, area: Box) {
  const left = area.x + 4;
  const right = area.x + area.width - width - 4;
  const x = Math.max(left, Math.min(right, Math.round(icon.x + icon.width / 2 - width / 2)));
  const below = Math.round(icon.y + icon.height + 4);
  const y = below + height > area.y + area.height ? Math.round(icon.y - height - 4) : below;
  return { x, y: Math.max(y, area.y + 4) };
}

/**
 * Linux reports neither the icon's position nor the cursor's in the icon's menu. Icons are usually at the right end of the panel, which is
 * at the top of the screen or at the bottom.
 */
export function usualTrayPlace({ bounds, workArea }: { bounds: Box; workArea: Box }): Box {
  const isAtTop = workArea.y > bounds.y;
  return { x: bounds.x + bounds.width - 1, y: isAtTop ? workArea.y : workArea.y + workArea.height - 1, width: 0, height: 0 };
}
