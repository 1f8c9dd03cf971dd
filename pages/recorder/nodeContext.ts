import { clamp } from '../../common/clamp';
import type { ElementLocator, LoadingBaseline, RegionRatios, UiSnapshot } from '../../common/locator';
import type { LoopBoundary, PointRatios } from '../../common/recording';
import { clip } from '../locator';
import { toOwnWindow } from '../tab/blankFrames';
import type { Identity } from './distinction';

/** What the user is asked about: a held-back click, or selected text. */
export interface NodeContext {
  kind: 'click' | 'selection';
  el: Element;
  /** Where the menu opens. */
  x: number;
  y: number;
  point?: PointRatios;
  /** The click was inside the tree that `el` draws for itself. */
  isInComponent?: boolean;
  identity?: Identity;
  selectionText?: string;
  region?: RegionRatios;
  locator?: ElementLocator | null;
  ui?: UiSnapshot | null;
  loadingBaseline?: LoadingBaseline;
  iterationCapture?: LoopBoundary;
}

export function pointIn(element: Element, x: number, y: number): PointRatios {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { xRatio: width ? (x - left) / width : 0, yRatio: height ? (y - top) / height : 0 };
}

export function clickContext(el: Element, { clientX, clientY }: MouseEvent): NodeContext {
  const { left, bottom } = el.getBoundingClientRect();
  const x = clientX || left;
  const y = clientY || bottom;
  return { kind: 'click', el, ...toOwnWindow(el, x, y), point: pointIn(el, x, y) };
}

/** The selected text, with its position inside the element that contains all of it. */
export function selectionContext(): NodeContext | undefined {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !selection.rangeCount) return undefined;
  const selectionText = clip(selection.toString(), 500);
  const range = selection.getRangeAt(0);
  const node = range.commonAncestorContainer;
  const el = node instanceof Element ? node : node.parentElement;
  if (!selectionText || !el) return undefined;
  const box = range.getBoundingClientRect();
  const outer = el.getBoundingClientRect();
  if (!box.width || !box.height || !outer.width || !outer.height) return undefined;
  const region = {
    xRatio: clamp((box.left - outer.left) / outer.width, 0, 1),
    yRatio: clamp((box.top - outer.top) / outer.height, 0, 1),
    widthRatio: clamp(box.width / outer.width, 0.001, 1),
    heightRatio: clamp(box.height / outer.height, 0.001, 1),
  };
  return { kind: 'selection', el, x: box.right, y: box.bottom, selectionText, region };
}

/** Removes a selection, but not the caret of a field in which the user is typing. */
export function clearTextSelection() {
  const selection = getSelection();
  if (!selection?.isCollapsed) selection?.removeAllRanges();
}
