/*
 * Runs a press and a drag target through startDrag and draggedBox, and checks the chosen index
 * together with the resulting box.
 */
import { expect, test } from 'vitest';
import { draggedBox, startDrag } from './regions';

const boxes = [
  { x: 0, y: 0, w: 0.5, h: 0.5 },
  { x: 0.25, y: 0.25, w: 0.5, h: 0.5 },
];

// Each row gives name, press, target, index and box. The first press is 0.01 from the first box's
// corner, yet also inside the second box.
test.each([
  ['a corner is resized even under a later box', [0.49, 0.51], [0.75, 1], 0, { x: 0, y: 0, w: 0.75, h: 1 }],
  ['a corner dragged past the origin leaves no size', [0.75, 0.75], [0, 0], 1, { x: 0.25, y: 0.25, w: 0, h: 0 }],
  ['of two boxes the later moves, and stops at the left edge', [0.375, 0.375], [0, 0.875], 1, { x: 0, y: 0.75, w: 0.5, h: 0.5 }],
  ['a new box may be drawn up and to the left', [1, 1], [0.875, 0.5], 2, { x: 0.875, y: 0.5, w: 0.125, h: 0.5 }],
])('%s', (_case, [x, y], [toX, toY], index, box) => {
  const drag = startDrag(boxes, { x, y });
  expect([drag.index, draggedBox(drag, { x: toX, y: toY })]).toEqual([index, box]);
});
