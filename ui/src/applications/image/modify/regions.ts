/** A marked part of an image, in fractions of the image's width and height. */
export interface RegionBox {
  x: number;
  y: number;
  w: number;
  h: number;
}

interface Point {
  x: number;
  y: number;
}

export interface RegionDrag {
  mode: 'create' | 'move' | 'resize';
  index: number;
  start: Point;
  /** The region at the start of the drag. */
  box: RegionBox;
}

export const regionColor = '#FF6B1A';
const handleReach = 0.025;
const fraction = (value: number) => Math.min(1, Math.max(0, value));

/** A place on screen as fractions of the rectangle in which the image is shown. */
export const pointIn = (shown: { left: number; top: number; width: number; height: number }, clientX: number, clientY: number): Point => ({
  x: fraction((clientX - shown.left) / shown.width),
  y: fraction((clientY - shown.top) / shown.height),
});

/** A corner takes precedence over the inside of any box, and a later box over an earlier one. Elsewhere the drag starts a new box. */
export function startDrag(boxes: RegionBox[], start: Point): RegionDrag {
  const resized = boxes.findLastIndex(
    ({ x, y, w, h }) => Math.abs(x + w - start.x) < handleReach && Math.abs(y + h - start.y) < handleReach,
  );
  if (resized >= 0) return { mode: 'resize', index: resized, start, box: boxes[resized] };
  const moved = boxes.findLastIndex(({ x, y, w, h }) => start.x >= x && start.x <= x + w && start.y >= y && start.y <= y + h);
  if (moved >= 0) return { mode: 'move', index: moved, start, box: boxes[moved] };
  return { mode: 'create', index: boxes.length, start, box: { ...start, w: 0, h: 0 } };
}

export function draggedBox({ mode, start, box }: RegionDrag, to: Point): RegionBox {
  switch (mode) {
    case 'create':
      return { x: Math.min(start.x, to.x), y: Math.min(start.y, to.y), w: Math.abs(to.x - start.x), h: Math.abs(to.y - start.y) };
    case 'move':
      return { ...box, x: fraction(box.x + to.x - start.x), y: fraction(box.y + to.y - start.y) };
    case 'resize':
      return { ...box, w: fraction(to.x - box.x), h: fraction(to.y - box.y) };
  }
}

export const hasArea = ({ x, y, w, h }: RegionBox): boolean => w > 0 && h > 0 && x < 1 && y < 1;
