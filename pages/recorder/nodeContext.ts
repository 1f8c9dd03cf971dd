import type { ElementLocator, LoadingBaseline, RegionRatios, UiSnapshot } from '../../common/locator';
import type { LoopBoundary, PointRatios } from '../../common/recording';
import { toOwnWindow } from '../tab/blankFrames';
import type { Identity } from './identity';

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
  isDoubleClick?: boolean;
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
