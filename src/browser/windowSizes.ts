import { screen } from 'electron';
import { clamp } from '../../common/clamp';

/** Default size of a work window: most of the screen, capped on large screens. */
export function workWindowSize({ width, height } = screen.getPrimaryDisplay().workAreaSize) {
  const size = { width: clamp(width - 48, 960, 1560), height: clamp(height - 48, 680, 960) };
  return { ...size, minWidth: Math.min(1080, size.width), minHeight: Math.min(720, size.height) };
}
