import { screen } from 'electron';

const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value));

/** Default size of a work window: most of the screen, capped on large screens. */
export function workWindowSize({ width, height } = screen.getPrimaryDisplay().workAreaSize) {
  const size = { width: between(960, width - 48, 1560), height: between(680, height - 48, 960) };
  return { ...size, minWidth: Math.min(1080, size.width), minHeight: Math.min(720, size.height) };
}
