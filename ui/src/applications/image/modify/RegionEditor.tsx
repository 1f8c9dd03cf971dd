/*
 * Lets the user draw, move and resize rectangles over a displayed image, while the parent owns the
 * list of boxes. A press stores the drag in a ref, and each move or release recomputes the box
 * from that stored start rather than from the previous position. Results go to the parent as a new
 * array through onChange, and come back as the boxes prop. Coordinates are fractions of the shown
 * picture, so a box stays on the same part of the image at any display size.
 */
import { type PointerEvent, useRef, useState } from 'react';
import { Box, Button, FitIcon, useElementSize } from '../../../kit';
import { contained, fitContainSize, mediaBox, noSize, note, row } from '../../../shared/media/creation';
import { draggedBox, hasArea, pointIn, type RegionBox, type RegionDrag, regionColor, startDrag } from './regions';

const percent = (fraction: number) => `${fraction * 100}%`;

/** One image with the regions that are drawn on it. Remount it for another image. */
export function RegionEditor({ url, boxes, onChange }: { url: string; boxes: RegionBox[]; onChange(boxes: RegionBox[]): void }) {
  const [frameRef, frameSize] = useElementSize();
  const [naturalSize, setNaturalSize] = useState(noSize);
  // Index into boxes; -1 means that no box is selected, which disables the delete button.
  const [selected, setSelected] = useState(-1);
  const picture = useRef<HTMLDivElement>(null);
  // A ref, so that a move right after the press sees the drag without waiting for a render. It is
  // undefined between drags, and mere hovering then changes nothing.
  const drag = useRef<RegionDrag>(undefined);
  // While this is missing, the picture is rendered with noSize and a press is ignored.
  const shownSize = fitContainSize(frameSize, naturalSize);
  // Measures the picture, not the frame, because the frame may be larger than the image. pointIn
  // limits the result to 0..1, so a pointer beyond the picture counts as being on its edge.
  const pointOf = ({ clientX, clientY }: PointerEvent) => pointIn(picture.current!.getBoundingClientRect(), clientX, clientY);
  // For a new box the index equals boxes.length, where toSpliced removes nothing and appends; once
  // the parent has stored that box, the same call replaces it.
  const withBox = (index: number, box: RegionBox) => boxes.toSpliced(index, 1, box);

  function press(event: PointerEvent) {
    if (!shownSize || event.button !== 0) return;
    // Capture keeps the move and release events coming to the frame when the pointer leaves it.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = startDrag(boxes, pointOf(event));
    setSelected(drag.current.index);
    // A new box enters the list with zero size at once; release takes it out again if it never
    // gains an area.
    onChange(withBox(drag.current.index, drag.current.box));
  }

  function move(event: PointerEvent) {
    if (drag.current) onChange(withBox(drag.current.index, draggedBox(drag.current, pointOf(event))));
  }

  /** A box without an area would mark nothing, so it is dropped. */
  function release(event: PointerEvent) {
    const ended = drag.current;
    drag.current = undefined;
    if (!ended) return;
    // A cancelled drag restores the box from its start. For a new box that one has no area, so it
    // is removed below.
    const box = event.type === 'pointercancel' ? ended.box : draggedBox(ended, pointOf(event));
    if (hasArea(box)) onChange(withBox(ended.index, box));
    else keepOnly(boxes.toSpliced(ended.index, 1));
  }

  function keepOnly(kept: RegionBox[]) {
    // Removing a box shifts the indexes after it, so the old selection could point at another box.
    setSelected(-1);
    onChange(kept);
  }

  return (
    <div>
      <Box
        ref={frameRef}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        sx={{ ...mediaBox, height: 360, cursor: 'crosshair', touchAction: 'none', userSelect: 'none' }}
      >
        <Box ref={picture} style={shownSize ?? noSize} sx={{ position: 'relative', flexShrink: 0, overflow: 'hidden' }}>
          <Box
            component="img"
            src={url}
            alt="待修改图片"
            draggable={false}
            onLoad={({ currentTarget }) => setNaturalSize({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })}
            sx={{ ...contained, objectFit: 'fill' }}
          />
          {boxes.map(({ x, y, w, h }, index) => (
            <Box
              key={index}
              style={{ left: percent(x), top: percent(y), width: percent(w), height: percent(h) }}
              sx={{ ...regionLook, color: index === selected ? '#D94C00' : regionColor }}
            />
          ))}
        </Box>
      </Box>
      <Box sx={{ ...row, mt: 0.5 }}>
        <FitIcon sx={{ ...note, fontSize: 16 }} />
        <Box sx={{ ...note, flex: 1 }}>空白处拖动新建框；拖动框移动；拖右下角控制点调整大小</Box>
        <Button size="small" disabled={selected < 0} onClick={() => keepOnly(boxes.toSpliced(selected, 1))}>
          删除当前框
        </Button>
        <Button size="small" disabled={boxes.length === 0} onClick={() => keepOnly([])}>
          清除全部
        </Button>
      </Box>
    </div>
  );
}

/**
 * The ::after square is the resize handle. At 12px wide and 8px out, its centre lies 2px outside
 * the padding edge, within the 3px border, and currentColor lets it follow the selection colour.
 */
const regionLook = {
  position: 'absolute',
  boxSizing: 'border-box',
  border: '3px solid',
  backgroundColor: 'rgba(255,107,26,.15)',
  '&::after': { content: '""', position: 'absolute', right: -8, bottom: -8, width: 12, height: 12, backgroundColor: 'currentColor' },
} as const;
