import type { ItemSelectorHint, IterationEvidence, LocatorAnchor } from '../../common/locator';
import { applyAnchors, deriveItemSelector, iterationEvidence, narrowestRange, readOnce, recorderDialect } from '../locator';
import { distinctionOf } from './distinction';
import type { RecorderSession } from './session';
import { positionOf } from './twins';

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
  session: RecorderSession,
): IterationEvidence {
  const rivals = session.rivalsOf(element);
  const anchors = given.length || !isInScrolledList(element) ? given : (distinctionOf(element, rivals, session).anchors ?? []);
  const matchedIndex = anchors.length
    ? applyAnchors(rivals, anchors, recorderDialect).indexOf(element)
    : positionOf(element, rivals, session.locate(element));
  return iterationEvidence({ ...item, matchedIndex }, false, anchors, true);
}

/** Whether one of an element's containers has been scrolled, so that another record is in its place when the page is opened again. */
function isInScrolledList({ parentElement, ownerDocument }: Element): boolean {
  for (let node = parentElement; node && node !== ownerDocument.body; node = node.parentElement)
    if (node.scrollTop > 0 && node !== ownerDocument.scrollingElement) return true;
  return false;
}
