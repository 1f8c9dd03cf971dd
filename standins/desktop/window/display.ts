import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import type { Display, Rectangle, Size } from 'electron';

/** The part of the native screen library that the stand-in uses. */
interface ScreenLibrary {
  getScreenSize(): Size;
  screen: { capture(): { width: number; height: number; image: Buffer } };
}

/**
 * This process's X display, if any. It is checked before the library is used, because the library kills the process if no X server is
 * listening.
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
/** Calls the listener when the drawn desktop is resized. */
export const onScreenChange = (listener: (before: Size) => void) => void listeners.add(listener);
/** Sizes the drawn desktop to the viewer's area, within limits. */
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

/** Icons are placed from the right end of the strip and have its height. */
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

/** One display: the real one, or the drawn desktop. */
export const screen = Object.assign(new EventEmitter(), {
  getPrimaryDisplay: display,
  getDisplayNearestPoint: display,
  getDisplayMatching: display,
});
