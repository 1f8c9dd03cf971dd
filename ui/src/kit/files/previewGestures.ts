import { clamp } from '../../../../common/clamp';

/** Scale 1 is 100 %; x and y are pixels, rotation degrees. */
export interface PreviewTransform {
  scale: number;
  x: number;
  y: number;
  rotation: number;
}
export const startTransform: PreviewTransform = { scale: 1, x: 0, y: 0, rotation: 0 };

interface Size {
  width: number;
  height: number;
}

const zoomStep = 0.25;
const limits = { min: 0.25, max: 5 };
const swipePx = 60;
const wheelStepPx = 80;
const wheelPauseMs = 250;

/** One step larger or smaller; an image that fits again is centred again. */
export function zoomed(transform: PreviewTransform, step: 1 | -1): PreviewTransform {
  const scale = clamp(transform.scale + step * zoomStep, limits.min, limits.max);
  return scale > 1 ? { ...transform, scale } : { ...transform, scale, x: 0, y: 0 };
}

/** Limits a drag so that part of the image stays visible. */
export function movedTo(transform: PreviewTransform, x: number, y: number, stage: Size): PreviewTransform {
  const reach = (length: number) => (length * Math.max(1, transform.scale)) / 2;
  return { ...transform, x: clamp(x, -reach(stage.width), reach(stage.width)), y: clamp(y, -reach(stage.height), reach(stage.height)) };
}

/** Which way a swipe pages: pulling the image to the left brings the next one. */
export function swipeStep(dx: number, dy: number): 1 | -1 | 0 {
  if (Math.abs(dx) < swipePx || Math.abs(dx) < Math.abs(dy) * 1.5) return 0;
  return dx < 0 ? 1 : -1;
}

/** Accumulates a trackpad's small steps, so that one gesture pages only once, however long its inertia lasts. */
export function createWheelTracker() {
  let travelled = 0;
  let last = Number.NEGATIVE_INFINITY;
  let paged = false;
  return (amount: number, at: number): 1 | -1 | 0 => {
    if (at - last > wheelPauseMs) {
      travelled = 0;
      paged = false;
    }
    last = at;
    travelled += amount;
    if (paged || Math.abs(travelled) < wheelStepPx) return 0;
    paged = true;
    return travelled > 0 ? 1 : -1;
  };
}
