import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import type { Display, Point, Rectangle, Size } from 'electron';

/** The part of the native screen library that the stand-in uses. */
interface ScreenLibrary {
  getScreenSize(): Size;
  screen: { capture(): { width: number; height: number; image: Buffer } };
}

/**
 * The X display of this process, where there is one. It is looked for before the library is asked, which ends the
 * process when nobody listens there.
 */
export const realDisplay: ScreenLibrary | undefined = (() => {
  const [, number] = /^(?:unix)?:(\d+)/.exec(process.env.DISPLAY ?? '') ?? [];
  try {
    if (!number || !new RegExp(`X11-unix/X${number}$`, 'm').test(readFileSync('/proc/net/unix', 'utf8'))) return undefined;
    return require('@nut-tree-fork/libnut-linux') as ScreenLibrary;
  } catch {
    return undefined;
  }
})();

/** Height of the strip with the tray at the drawn desktop's lower edge. */
export const trayHeight = 40;
const iconWidth = 36;

const least = { width: 1280, height: 720 };
let drawn: Size = { width: 1440, height: 900 };
export const screenSize = (): Size => realDisplay?.getScreenSize() ?? drawn;

const listeners = new Set<(before: Size) => void>();
/** Hears when the drawn desktop has got another size. */
export const onScreenChange = (listener: (before: Size) => void) => void listeners.add(listener);
/** The drawn desktop is as large as the place where a person sees it, within reason. */
export function setScreenSize({ width, height }: Size) {
  const size = { width: Math.max(least.width, Math.round(width)), height: Math.max(least.height, Math.round(height)) };
  if (realDisplay || (size.width === drawn.width && size.height === drawn.height)) return;
  const before = drawn;
  drawn = size;
  screen.emit('display-metrics-changed', {}, display(), ['bounds', 'workArea']);
  for (const listener of listeners) listener(before);
}

/** The screen without the tray's strip, or all of it. */
export function workArea(whole = false): Rectangle {
  const { width, height } = screenSize();
  return { x: 0, y: 0, width, height: height - (whole ? 0 : trayHeight) };
}

/** Icons stand at the right end of the strip, the first outermost, and are as high as it. */
export function trayIconBounds(place: number): Rectangle {
  const { width, height } = screenSize();
  return { x: width - (place + 1) * iconWidth - 8, y: height - trayHeight, width: iconWidth, height: trayHeight };
}

function display(): Display {
  const bounds = workArea(true);
  const size = { width: bounds.width, height: bounds.height };
  const area = workArea();
  return {
    id: 1,
    label: '',
    bounds,
    size,
    workArea: area,
    workAreaSize: { width: area.width, height: area.height },
    scaleFactor: 1,
    rotation: 0,
    internal: false,
    touchSupport: 'unavailable',
  } as Display;
}

let cursor: Point = { x: 0, y: 0 };
/** The cursor is followed only where the application asks for it: at the tray. */
export const moveCursor = (to: Point) => void (cursor = to);

/** One display: the real one, or the drawn desktop. */
export const screen = Object.assign(new EventEmitter(), {
  getCursorScreenPoint: () => cursor,
  getPrimaryDisplay: display,
  getDisplayNearestPoint: display,
  getDisplayMatching: display,
});
