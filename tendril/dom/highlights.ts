import { now, repeat } from '../clean';
import type { PageOptions } from '../types';
import { isFilled } from './layout';

declare global {
  interface Window {
    _highlightCleanupFunctions?: (() => void)[];
  }
}

export interface HighlightTarget {
  element: Element;
  /** The frame element that contains the target. */
  frame?: Element;
}

interface Highlight extends HighlightTarget {
  boxes: HTMLElement[];
  label: HTMLElement;
}

export const highlightContainerId = 'playwright-highlight-container';

const palette = '#FF0000 #00FF00 #0000FF #FFA500 #800080 #008080 #FF69B4 #4B0082 #FF4500 #2E8B57 #DC143C #4682B4'.split(' ');
const labelSize = { width: 20, height: 16 };

/** Draws a numbered box over each target; the number is its index in the list. */
export function drawHighlights(targets: HighlightTarget[], { highlightOpacity = 0, highlightLabelOpacity = 0.1 }: PageOptions) {
  if (!targets.length) return;
  const looks = palette.map(colour => createLook(colour + alpha(highlightOpacity), colour + alpha(highlightLabelOpacity)));
  const drawing = document.createDocumentFragment();
  const highlights: Highlight[] = [];
  let index = -1;
  for (const target of targets) {
    index++;
    const rects = target.element.getClientRects();
    const first = rects[0];
    if (!first) continue;
    const look = looks[index % looks.length]!;
    const offset = offsetOf(target.frame);
    const boxes: HTMLElement[] = [];
    for (const rect of rects) {
      if (!isFilled(rect)) continue;
      const box = look.box.cloneNode() as HTMLElement;
      placeBox(box, rect, offset);
      drawing.appendChild(box);
      boxes.push(box);
    }
    const label = look.label.cloneNode() as HTMLElement;
    label.textContent = String(index);
    label.style.fontSize = `${Math.min(12, Math.max(8, first.height / 2))}px`;
    placeLabel(label, first, offset);
    drawing.appendChild(label);
    highlights.push({ ...target, boxes, label });
  }
  const follow = followPage(highlights);
  const cleanups = (window._highlightCleanupFunctions ??= []);
  for (const highlight of highlights) cleanups.push(() => follow.remove(highlight));
  container().appendChild(drawing);
}

/** Removes every highlight from the page, including those drawn by an earlier copy of the script. */
export function cleanUpHighlights() {
  const cleanups = window._highlightCleanupFunctions ?? [];
  window._highlightCleanupFunctions = [];
  for (const cleanUp of cleanups) cleanUp();
}

/** Also removes the empty container from the page. */
export function removeHighlightContainer() {
  const found = document.getElementById(highlightContainerId);
  if (found && !found.firstChild) found.parentNode?.removeChild(found);
}

/** Highlights belong to one state of the page, so they are removed when its address changes. */
export function cleanUpOnNavigation() {
  for (const type of ['popstate', 'hashchange', 'beforeunload']) window.addEventListener(type, cleanUpHighlights);
  if ('navigation' in window) return window.navigation.addEventListener('navigate', cleanUpHighlights);
  let last = location.href;
  repeat(() => {
    if (location.href === last) return;
    last = location.href;
    cleanUpHighlights();
  }, 500);
}

function container(): HTMLElement {
  const found = document.getElementById(highlightContainerId);
  if (found) return found;
  const created = document.createElement('div');
  created.id = highlightContainerId;
  created.style.cssText =
    'position:fixed;top:0;left:0;width:100%;height:100%;pointer-events:none;z-index:2147483640;background-color:transparent';
  document.body.appendChild(created);
  return created;
}

const alpha = (opacity: number) =>
  Math.floor(opacity * 255)
    .toString(16)
    .padStart(2, '0');

/** One box and one label to copy for each colour: cheaper than styling thousands one by one. */
function createLook(fill: string, line: string) {
  const box = document.createElement('div');
  box.style.cssText = `all:initial;position:fixed;border:2px solid ${line};background-color:${fill};pointer-events:none;box-sizing:border-box`;
  const label = document.createElement('div');
  label.className = 'playwright-highlight-label';
  label.style.cssText = `all:initial;position:fixed;background:${line};color:white;font-family:sans-serif;padding:1px 4px;border-radius:4px;pointer-events:none`;
  return { box, label };
}

function offsetOf(frame?: Element) {
  const { left: x, top: y } = frame?.getBoundingClientRect() ?? { left: 0, top: 0 };
  return { x, y };
}

type Offset = ReturnType<typeof offsetOf>;

/** Boxes outside the view are not shown: moving thousands of them on each scroll would slow the page down. */
function isInView(rect: DOMRect, { x, y }: Offset): boolean {
  return rect.bottom + y >= 0 && rect.top + y <= innerHeight && rect.right + x >= 0 && rect.left + x <= innerWidth;
}

function placeBox({ style }: HTMLElement, rect: DOMRect | undefined, offset: Offset) {
  const isShown = !!rect && isFilled(rect) && isInView(rect, offset);
  style.display = isShown ? 'block' : 'none';
  if (!isShown) return;
  const { x, y } = offset;
  style.top = `${rect.top + y}px`;
  style.left = `${rect.left + x}px`;
  style.width = `${rect.width}px`;
  style.height = `${rect.height}px`;
}

/** Keeps the label of an element at the edge of the view inside it. */
function placeLabel({ style }: HTMLElement, rect: DOMRect | undefined, offset: Offset) {
  const isShown = !!rect && isInView(rect, offset);
  style.display = isShown ? 'block' : 'none';
  if (!isShown) return;
  const { x, y } = offset;
  const { width, height } = labelSize;
  let top = rect.top + y + 2;
  let left = rect.right + x - width - 2;
  if (rect.width < width + 4 || rect.height < height + 4) {
    top = rect.top + y - height - 2;
    left = rect.right + x - width;
    if (left < x) left = rect.left + x;
  }
  style.top = `${Math.max(0, Math.min(top, innerHeight - height))}px`;
  style.left = `${Math.max(0, Math.min(left, innerWidth - width))}px`;
}

/** Keeps the drawing over its elements while the page scrolls or is resized, until the last highlight is removed. */
function followPage(highlights: Highlight[]) {
  const left = new Set(highlights);
  let lastRun = 0;
  const reposition = () => {
    if (now() - lastRun < 16) return;
    lastRun = now();
    // Read all positions before writing any, so that the page is laid out only once.
    const places = [...left].map(highlight => ({
      highlight,
      rects: highlight.element.getClientRects(),
      offset: offsetOf(highlight.frame),
    }));
    for (const { highlight, rects, offset } of places) {
      let index = 0;
      for (const box of highlight.boxes) placeBox(box, rects[index++], offset);
      placeLabel(highlight.label, rects[0], offset);
    }
  };
  window.addEventListener('scroll', reposition, true);
  window.addEventListener('resize', reposition);
  return {
    remove(highlight: Highlight) {
      for (const part of [...highlight.boxes, highlight.label]) part.parentNode?.removeChild(part);
      left.delete(highlight);
      if (left.size) return;
      window.removeEventListener('scroll', reposition, true);
      window.removeEventListener('resize', reposition);
    },
  };
}
