/*
 * Turns a pointer drag into a locator for a rectangular part of the page. While the pointer moves,
 * the two closure variables hold the starting point and the drawn box. At the end the drag becomes
 * a viewport rectangle, the nearest element around it is located, and the rectangle is stored as
 * fractions of that element together with a sample of its text.
 */
import { clamp } from '../../common/clamp';
import type { ElementLocator, RegionRatios } from '../../common/locator';
import { compactText, controlValue, partsWithin, queryAll, renderedTextOf } from '../locator';
import { createLayer, draw, type Layer } from '../overlay/layers';

const smallest = 8;
const maxElements = 6000;
const sampleLimit = 1000;

interface Rect {
  left: number;
  top: number;
  right: number;
  bottom: number;
  width: number;
  height: number;
}

/**
 * A drag may run in any direction: from (300, 200) to (100, 50) it gives left 100, top 50, width
 * 200 and height 150.
 */
const normalizedRect = (startX: number, startY: number, endX: number, endY: number): Rect => ({
  left: Math.min(startX, endX),
  top: Math.min(startY, endY),
  right: Math.max(startX, endX),
  bottom: Math.max(startY, endY),
  width: Math.abs(endX - startX),
  height: Math.abs(endY - startY),
});

/** The nearest element that contains the whole box. */
function regionContainer({ left, top, right, bottom }: Rect): Element {
  // elementFromPoint finds nothing outside the viewport, so a centre beyond the edge is pulled
  // back inside before the lookup.
  const x = clamp((left + right) / 2, 0, innerWidth - 1);
  const y = clamp((top + bottom) / 2, 0, innerHeight - 1);
  for (let node = document.elementFromPoint(x, y) ?? document.body; node; node = node.parentElement as HTMLElement) {
    const box = node.getBoundingClientRect();
    // Two pixels of overhang are tolerated on each side: a box starting at 99 still fits a
    // container starting at 100.
    if (box.left <= left + 2 && box.top <= top + 2 && box.right >= right - 2 && box.bottom >= bottom - 2) return node;
  }
  return document.documentElement;
}

/** The visible text inside the box, line by line, excluding the content of secret fields. */
function regionSelectionText(rect: Rect, isSecret: (element: Element) => boolean): string {
  const inside = partsWithin(rect, queryAll(document, 'body *').slice(0, maxElements));
  // A secret element yields an empty string before its text or value is read. A control's value is
  // used only when no text is rendered.
  const texts = inside.map(({ element, text }) => (isSecret(element) ? '' : (text ?? (renderedTextOf(element) || controlValue(element)))));
  return compactText(texts.join(' '), sampleLimit);
}

function ratiosIn(container: Element, rect: Rect): RegionRatios {
  const box = container.getBoundingClientRect();
  // At least 1, so that a container without width or height doesn't cause a division by zero.
  const width = Math.max(1, box.width);
  const height = Math.max(1, box.height);
  // In a container 400 wide starting at 100, a box 100 wide starting at 200 gives xRatio 0.25 and
  // widthRatio 0.25. Clamping turns a tolerated overhang into 0 instead of a negative ratio.
  return {
    xRatio: clamp((rect.left - box.left) / width, 0, 1),
    yRatio: clamp((rect.top - box.top) / height, 0, 1),
    widthRatio: clamp(rect.width / width, 0, 1),
    heightRatio: clamp(rect.height / height, 0, 1),
  };
}

interface Options {
  locate(element: Element): ElementLocator;
  isSecret(element: Element): boolean;
}

/** Dragging a box around the data to collect. */
export function createRegionDrag({ locate, isSecret }: Options) {
  let drag: { x: number; y: number; pointerId: number } | undefined;
  let overlay: { layer: Layer; box: HTMLElement } | undefined;

  function createOverlay() {
    const box = draw('div', { ariaHidden: 'true' });
    const layer = createLayer({
      id: '__qiwu_element_picker_region__',
      css: 'div { position: absolute; border: 2px solid #ff6b00; background: rgb(255 107 0 / .1); }',
      closed: true,
      isPicture: true,
      place: { inset: '0' },
    });
    layer.root.append(box);
    return { layer, box };
  }
  function updateRegionOverlay(rect: Rect) {
    overlay ??= createOverlay();
    for (const name of ['left', 'top', 'width', 'height'] as const) overlay.box.style.setProperty(name, `${rect[name]}px`);
  }
  // Without a drag the event is its own starting point, which gives an empty rectangle.
  const rectTo = ({ clientX, clientY }: PointerEvent) => normalizedRect(drag?.x ?? clientX, drag?.y ?? clientY, clientX, clientY);

  const region = {
    start(event: PointerEvent) {
      drag = { x: event.clientX, y: event.clientY, pointerId: event.pointerId };
      updateRegionOverlay(rectTo(event));
    },
    move(event: PointerEvent) {
      if (drag) updateRegionOverlay(rectTo(event));
    },
    drop() {
      drag = undefined;
      overlay?.layer.remove();
      overlay = undefined;
    },
    isDraggedBy: ({ pointerId }: PointerEvent) => drag?.pointerId === pointerId,
    /** Ends the drag. Returns the region's locator and container, or undefined if the box is too small to be intentional. */
    end(event: PointerEvent): { locator: ElementLocator; container: Element } | undefined {
      // Must be computed before drop() clears the starting point. Dropping then removes the
      // overlay before the page is hit-tested, so the drawn box can't be found as the container.
      const rect = rectTo(event);
      region.drop();
      if (rect.width < smallest || rect.height < smallest) return undefined;
      const container = regionContainer(rect);
      // The region's fields come after the spread, so its text replaces any sampleText of the
      // container.
      const locator: ElementLocator = {
        ...locate(container),
        sampleText: regionSelectionText(rect, isSecret),
        selectionMode: 'region',
        region: ratiosIn(container, rect),
      };
      return { locator, container };
    },
  };
  return region;
}
