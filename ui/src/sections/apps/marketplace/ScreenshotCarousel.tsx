/*
 * Shows screenshots in a horizontal snapping strip that moves by native scrolling, by arrow
 * buttons or by dragging with the mouse. One scroll element is shared by all of these: the edge
 * hook reports whether it can move left or right, which decides if the arrows appear and are
 * enabled, the arrows scroll it by one item, and the drag handlers write its scroll position
 * directly. Clicking a screenshot passes its index to the caller, unless that click ends a drag.
 */
import { type HTMLAttributes, useRef, useState } from 'react';
import type { IntroductionImage } from '../../../../../common/api/apps';
import { Box, ButtonBase, ChevronLeftIcon, ChevronRightIcon, cardTokens, fontSizes, IconButton, panelRadius, uiColors } from '../../../kit';
import { hiddenScrollbar, scrollBehavior, useScrollEdges } from '../useScrollEdges';
import { screenshotLook } from './listingParts';

const gap = 16;
/**
 * Distance in pixels that separates a click from a drag. Moving 5 across and 3 down is about 5.8
 * and still a click; 6 across starts a drag.
 */
const dragThreshold = 6;
/** As a share of the strip's width, which is the unit `cqw`. */
const itemWidth = { xs: '88cqw', sm: '72cqw', md: `(50cqw - ${gap / 2}px)` };
/**
 * Builds one CSS value per breakpoint, so `calc(${width} * 9 / 32)` becomes `calc(88cqw * 9 / 32)`
 * for xs. The md width carries its own parentheses so that such a multiplication applies to the
 * whole subtraction. For a 16 to 9 frame, 9/32 of the width is half the height, which centres the
 * arrows on the picture and not on the caption below it.
 */
const byWidth = (size: (width: string) => string) =>
  Object.fromEntries(Object.entries(itemWidth).map(([from, width]) => [from, size(width)]));

interface ScreenshotCarouselProps {
  images: (IntroductionImage & { title: string })[];
  onPreview(index: number): void;
}

export function ScreenshotCarousel({ images, onPreview }: ScreenshotCarouselProps) {
  const strip = useRef<HTMLDivElement>(null);
  const edges = useScrollEdges(strip, images.map(({ url }) => url).join());
  const { dragging, dragProps } = useDragScroll();

  const arrow = (side: 'left' | 'right', label: string, Icon: typeof ChevronLeftIcon) => (
    <IconButton
      aria-label={label}
      disabled={!edges[side]}
      onClick={() => {
        // Measured at click time because the item width depends on the breakpoint. An item of 300
        // pixels gives a step of 316, which lands on the start of the next one.
        const step = strip.current!.firstElementChild!.clientWidth + gap;
        strip.current!.scrollBy({ left: side === 'left' ? -step : step, behavior: scrollBehavior() });
      }}
      sx={{
        position: 'absolute',
        top: byWidth(width => `calc(${width} * 9 / 32)`),
        [side]: 8,
        transform: 'translateY(-50%)',
        border: cardTokens.border,
        '&, &:hover, &.Mui-disabled': { backgroundColor: uiColors.surface },
      }}
    >
      <Icon />
    </IconButton>
  );

  return (
    <Box sx={{ position: 'relative', containerType: 'inline-size' }}>
      <Box
        ref={strip}
        {...dragProps}
        sx={{
          display: 'flex',
          gap: `${gap}px`,
          overflowX: 'auto',
          ...hiddenScrollbar,
          userSelect: 'none',
          scrollSnapType: dragging ? 'none' : 'x mandatory',
          cursor: dragging ? 'grabbing' : undefined,
        }}
      >
        {images.map(({ url, caption, title }, index) => (
          <Box
            component="figure"
            key={`${index}:${url}`}
            sx={{ flexShrink: 0, width: byWidth(width => `calc(${width})`), m: 0, scrollSnapAlign: 'start' }}
          >
            <ButtonBase
              aria-label={`放大查看${title}`}
              onClick={() => onPreview(index)}
              sx={{ display: 'block', width: '100%', overflow: 'hidden', border: cardTokens.border, borderRadius: panelRadius }}
            >
              <Box component="img" src={url} alt={title} loading="lazy" draggable={false} sx={screenshotLook} />
            </ButtonBase>
            {caption && (
              <Box component="figcaption" sx={{ mt: 0.75, fontSize: fontSizes.caption, color: uiColors.subtle }}>
                {caption}
              </Box>
            )}
          </Box>
        ))}
      </Box>
      {(edges.left || edges.right) && (
        <>
          {arrow('left', '查看上一张产品截图', ChevronLeftIcon)}
          {arrow('right', '查看下一张产品截图', ChevronRightIcon)}
        </>
      )}
    </Box>
  );
}

/** Scrolls a strip by dragging it with the mouse. The click that ends a drag reaches nothing inside. */
function useDragScroll() {
  // Pointer and scroll position at the start of a press. It is set only while that press may still
  // become, or already is, a drag.
  const press = useRef<{ x: number; y: number; scrollLeft: number }>(undefined);
  // Outlives the press, because the browser sends the click after the pointer is released. The
  // click handler still needs it then, so `end` leaves it alone and the next press resets it.
  const dragged = useRef(false);
  const [dragging, setDragging] = useState(false);
  const end = () => {
    press.current = undefined;
    setDragging(false);
  };

  const dragProps: HTMLAttributes<HTMLElement> = {
    onPointerDown({ pointerType, button, clientX, clientY, currentTarget: strip }) {
      dragged.current = false;
      // Touch and pen are left to the browser's own scrolling, and a strip without overflow has
      // nothing to drag.
      if (pointerType === 'mouse' && button === 0 && strip.scrollWidth > strip.clientWidth)
        press.current = { x: clientX, y: clientY, scrollLeft: strip.scrollLeft };
    },
    onPointerMove({ buttons, clientX, clientY, pointerId, currentTarget: strip }) {
      if (!press.current) return;
      // Before capture, the button can be released outside the strip without an event arriving
      // here. The next move without the primary button then ends the stale press.
      if (!(buttons & 1)) return end();
      const [across, down] = [clientX - press.current.x, clientY - press.current.y];
      if (!dragged.current) {
        if (Math.hypot(across, down) < dragThreshold) return;
        // A mainly vertical move, such as 3 across and 8 down, gives up this press for good; only
        // a new press can start a drag.
        if (Math.abs(down) > Math.abs(across)) return end();
        dragged.current = true;
        // Capture keeps the moves coming to the strip when the pointer leaves it during the drag.
        strip.setPointerCapture(pointerId);
        setDragging(true);
      }
      // Worked out from the start of the press, so small steps add no rounding drift. Pressed at x
      // 500 with the strip at 200, a pointer now at 420 gives 200 + 80 = 280.
      strip.scrollLeft = press.current.scrollLeft - across;
    },
    onPointerUp: end,
    onPointerCancel: end,
    onLostPointerCapture: end,
    onClickCapture(event) {
      // A click from the keyboard has a detail of 0. It must get through even if an earlier mouse
      // drag left `dragged` set.
      const byKeyboard = event.detail === 0;
      if (dragged.current && !byKeyboard) event.stopPropagation();
    },
  };
  return { dragging, dragProps };
}
