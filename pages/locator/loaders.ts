/*
 * Finds the loading indicators that are drawn on the page and describes them by a signature and a
 * box. captureLoadingBaseline combines the document's ready state, the first 24 visible indicators
 * and the target's own selector and box. All of it is read from the live document at the moment of
 * the call, and nothing is kept between calls.
 */
import type { LoaderDescription, LoadingBaseline } from '../../common/locator';
import { clip } from './dialect';
import { cssPath, idOf, isElement, queryAll, roundedBox, tagOf } from './paths';

const loadingElements = [
  '[aria-busy="true"]',
  '[role="progressbar"]',
  ...['loading', 'spinner', 'skeleton'].map(word => `[class*="${word}" i]`),
  ...['ant-spin-spinning', 'el-loading-mask', 'van-loading'].map(word => `[class*="${word}"]`),
].join(', ');
/** The recorder's own layers, whose spinners are not the page's. */
const ownLayers = ['__qiwu_rec_hud', '__qiwu_rec_node_menu', '__qiwu_rec_duplicate_review'];

/** The identity of a loading indicator, the same while recording and while replaying. */
function loaderSignature(element: Element): string {
  // Other classes, such as one for a size or a theme, are left out, since a change in them would
  // give the same indicator another signature.
  const classes = Array.from(element.classList).filter(name => /load|spin|skeleton|progress|mask|busy/i.test(name));
  const parent = element.parentElement;
  const parentHint = parent ? `${tagOf(parent)}#${clip(idOf(parent), 48)}.${Array.from(parent.classList).slice(0, 2).join('.')}` : '';
  return [tagOf(element), element.getAttribute('role') ?? '', clip(idOf(element), 64), classes.slice(0, 4).join('.'), parentHint].join('|');
}

/** The visible loading indicators of a page, in document order. */
export function visibleLoaders(): Element[] {
  return queryAll(document, loadingElements).filter(element => {
    if (ownLayers.some(id => element.closest(`#${id}`))) return false;
    // Inside an ancestor with `display: none` an element measures zero by zero. The style check
    // below would miss that, as it reads the element's own `display`.
    const { width, height } = element.getBoundingClientRect();
    if (!width || !height) return false;
    const { display, visibility, opacity } = getComputedStyle(element);
    return display !== 'none' && visibility !== 'hidden' && opacity !== '0';
  });
}

export function describeLoader(element: Element): LoaderDescription {
  const { x, y, w, h } = roundedBox(element);
  return { signature: loaderSignature(element), rect: { x, y, width: w, height: h } };
}

export function captureLoadingBaseline(target: unknown): LoadingBaseline {
  return {
    readyState: document.readyState,
    loaders: visibleLoaders().slice(0, 24).map(describeLoader),
    target: isElement(target) ? { css: cssPath(target), rect: roundedBox(target) } : null,
  };
}
