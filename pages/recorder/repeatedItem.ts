import type { ItemSelectorHint, IterationEvidence, LocatorAnchor } from '../../common/locator';
import {
  applyAnchors,
  deriveItemSelector,
  fixedPartOf,
  isVisible,
  iterationEvidence,
  queryAll,
  readOnce,
  recorderDialect,
  stableIterationClasses,
  tagOf,
} from '../locator';
import { distinctionOf, positionOf } from './distinction';
import type { RecorderSession } from './session';

/** The record that is repeated around an element and its duplicates, such as a table's row; null if it has no duplicates. */
export const repeatedItemOf = (element: Element, { rivalsOf, locate }: RecorderSession): ItemSelectorHint | null =>
  readOnce(() => {
    const rivals = rivalsOf(element);
    const hint = rivals.length ? deriveItemSelector(element, rivals) : null;
    if (!hint) return null;
    const matchedIndex = positionOf(element, rivals, locate(element));
    return { sel: narrowestRange(hint.sel, rivals), count: rivals.length, matchedIndex };
  });

/** The decision to keep an element by its position, among the duplicates that the anchors leave. */
export function keepByPosition(
  element: Element,
  item: ItemSelectorHint,
  given: LocatorAnchor[],
  { rivalsOf, locate }: RecorderSession,
): IterationEvidence {
  const rivals = rivalsOf(element);
  const anchors = given.length || !isInScrolledList(element) ? given : (distinctionOf(element, rivals, locate).anchors ?? []);
  const matchedIndex = anchors.length
    ? applyAnchors(rivals, anchors, recorderDialect).indexOf(element)
    : positionOf(element, rivals, locate(element));
  return iterationEvidence({ ...item, matchedIndex }, false, anchors, true);
}

/** Whether one of an element's containers has been scrolled, so that another record is in its place when the page is opened again. */
function isInScrolledList({ parentElement, ownerDocument }: Element): boolean {
  for (let node = parentElement; node && node !== ownerDocument.body; node = node.parentElement)
    if (node.scrollTop > 0 && node !== ownerDocument.scrollingElement) return true;
  return false;
}

/**
 * The narrowest selector for the records that hold the repeated element. Headers match too, and so do records that lack the element because
 * they are done already.
 */
function narrowestRange(sel: string, twins: Element[]): string {
  const [first] = twins;
  const kindOf = (element: Element) => [tagOf(element), ...stableIterationClasses(element).map(name => CSS.escape(name))].join('.');
  const part = fixedPartOf(first);
  const row = part ? `${kindOf(part)} tbody ${sel || 'tr'}` : sel;
  if (!row) return '';
  const wide = sel ? [sel, `tbody ${sel}`] : [];
  const ranges = [...wide, `${row}:has(td)`, `${row}:has(${tagOf(first)})`, `${row}:has(${kindOf(first)})`];
  const sizes = ranges.map(css => {
    const items = new Set(queryAll(document, css).filter(isVisible));
    return twins.every(twin => items.has(twin.closest(css) as Element)) ? items.size : Number.POSITIVE_INFINITY;
  });
  const smallest = Math.min(...sizes);
  return Number.isFinite(smallest) ? ranges[sizes.indexOf(smallest)] : sel;
}
