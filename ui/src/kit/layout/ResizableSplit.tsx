/*
 * Lays out two panes side by side and lets the user shift the border between them. The width last
 * asked for and the measured width of the container are separate states, and the drawn width is
 * computed from both on each render. A shrinking container thus narrows the left pane without
 * forgetting what was chosen. Pointer and key handlers start from the drawn width and store a
 * clamped one.
 */
import Box from '@mui/material/Box';
import { type KeyboardEvent, type PointerEvent, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import { uiColors } from './tokens';

const separatorWidth = 9;
const keyStep = 16;

interface ResizableSplitProps {
  left: ReactNode;
  right: ReactNode;
  label?: string;
  initialLeftWidth?: number;
  minLeftWidth?: number;
  minRightWidth?: number;
}

/** Two panes with a separator that is dragged or moved with the arrow keys. */
export function ResizableSplit({
  left,
  right,
  label = '调整左右栏宽度',
  initialLeftWidth = 250,
  minLeftWidth = 180,
  minRightWidth = 280,
}: ResizableSplitProps) {
  const id = useId();
  const split = useRef<HTMLDivElement>(null);
  // 0 until the layout effect has measured the container, which it does before the first paint.
  const [width, setWidth] = useState(0);
  const [chosen, setChosen] = useState(initialLeftWidth);
  const [drag, setDrag] = useState<{ pointer: number; x: number; width: number }>();

  useLayoutEffect(() => {
    const element = split.current;
    if (!element) return;
    setWidth(element.clientWidth);
    const observer = new ResizeObserver(() => setWidth(element.clientWidth));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  // What remains for the left pane once the right one has its minimum: 800 - 280 - 9 = 511, or 0
  // where the container is too narrow.
  const max = Math.max(0, width - minRightWidth - separatorWidth);
  // If both minimums don't fit, the right pane's wins: at a width of 400, `max` is 111 and `min`
  // falls from 180 to 111, so the range never turns over.
  const min = Math.min(minLeftWidth, max);
  const clamp = (value: number) => Math.min(max, Math.max(min, value));
  const shown = clamp(chosen);

  const press = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || max <= minLeftWidth) return;
    event.preventDefault();
    event.currentTarget.focus();
    // Capture keeps the moves coming here when the pointer leaves the narrow strip.
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ pointer: event.pointerId, x: event.clientX, width: shown });
  };
  const move = (event: PointerEvent) => {
    // Measured from where the drag began, not from the last move, so overshooting a limit adds no
    // offset.
    if (drag?.pointer === event.pointerId) setChosen(clamp(drag.width + event.clientX - drag.x));
  };
  const end = (event: PointerEvent) => {
    if (drag?.pointer === event.pointerId) setDrag(undefined);
  };
  const handleKey = (event: KeyboardEvent) => {
    const next = { ArrowLeft: shown - keyStep, ArrowRight: shown + keyStep, Home: min, End: max }[event.key];
    // Compared with `undefined`, since 0 is a valid width; other keys such as Tab keep their
    // effect.
    if (next === undefined) return;
    event.preventDefault();
    setChosen(clamp(next));
  };

  return (
    <Box
      ref={split}
      sx={{
        display: 'flex',
        flex: 1,
        width: '100%',
        minHeight: 0,
        overflow: 'hidden',
        ...(drag && { cursor: 'col-resize', userSelect: 'none' }),
      }}
    >
      <Box id={`${id}-left`} sx={{ width: shown, flexShrink: 0, minWidth: 0, overflow: 'hidden' }}>
        {left}
      </Box>
      <Box
        role="separator"
        aria-orientation="vertical"
        aria-label={label}
        aria-controls={`${id}-left ${id}-right`}
        aria-valuemin={Math.round(min)}
        aria-valuemax={Math.round(max)}
        aria-valuenow={Math.round(shown)}
        tabIndex={0}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
        onLostPointerCapture={end}
        onKeyDown={handleKey}
        sx={{
          position: 'relative',
          width: separatorWidth,
          flexShrink: 0,
          cursor: 'col-resize',
          touchAction: 'none',
          outline: 'none',
          '&::after': {
            content: '""',
            position: 'absolute',
            inset: '0 auto',
            left: '50%',
            width: '1px',
            transform: 'translateX(-50%)',
            backgroundColor: drag ? 'primary.main' : uiColors.border,
          },
          '&:hover::after, &:focus-visible::after': { width: '2px', backgroundColor: 'primary.main' },
        }}
      />
      <Box id={`${id}-right`} sx={{ flex: 1, minWidth: 0, overflow: 'hidden' }}>
        {right}
      </Box>
    </Box>
  );
}
