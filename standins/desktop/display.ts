import type { Rectangle } from 'electron';

/** Height of the strip with the tray at the drawn desktop's lower edge. */
export const trayHeight = 40;
const size = { width: 1440, height: 900 };

export function workArea(whole = false): Rectangle {
  return { x: 0, y: 0, width: size.width, height: size.height - (whole ? 0 : trayHeight) };
}
