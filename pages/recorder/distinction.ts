import type { ElementLocator, LocatorAnchor } from '../../common/locator';
import {
  anchorFor,
  applyAnchors,
  attributeSelector,
  isHitTestVisible,
  queryAll,
  recorderDialect,
  roleOf,
  semanticCandidates,
} from '../locator';

type Distinction = Pick<ElementLocator, 'anchors' | 'matchPolicy' | 'matchIndex'>;
const mostTries = 6;
const labels = 'a, td, th, h1, h2, h3, h4, h5, h6, strong, b, span, label, p, div';

/** The elements that a locator can't tell apart by what they are. */
export function twinsOf(element: Element, locator: ElementLocator | null): Element[] {
  if (!locator) return [];
  // Fields that tell nothing of themselves are no duplicates of each other where each has a name of its own.
  const { domText, text, ariaLabel, placeholder, labelText } = locator;
  if (![domText, text, ariaLabel, placeholder, labelText].some(Boolean) && attributeSelector(element)) return [];
  // Nor is a check box one of a text field.
  const twins = semanticCandidates({ ...locator, role: roleOf(element) }, recorderDialect);
  return twins.length > 1 && twins.includes(element) ? twins : [];
}

/**
 * What tells an element from its duplicates when nobody was asked: a text beside it that stays with it when the page is
 * sorted anew, else its position.
 */
export function distinctionOf(element: Element, locator: ElementLocator, locate: (element: Element) => ElementLocator | null): Distinction {
  const twins = twinsOf(element, locator);
  if (!twins.length) return {};
  let own: Element = element;
  while (own.parentElement && !twins.some(twin => twin !== element && own.parentElement?.contains(twin))) own = own.parentElement;
  const repeated = new Set(twins.map(twin => twin.textContent));
  const neighbours = queryAll(own, labels).filter(
    one =>
      !one.childElementCount &&
      !element.contains(one) &&
      isName(one.textContent) &&
      !repeated.has(one.textContent) &&
      isHitTestVisible(one),
  );
  for (const neighbour of neighbours.slice(0, mostTries)) {
    const anchor = anchorOf(element, neighbour, twins, locate(neighbour));
    if (anchor) return { anchors: [anchor] };
  }
  return { matchPolicy: 'nth', matchIndex: twins.indexOf(element) + 1 };
}

/** A text that names a record, not its state, price or time. */
const isName = (text: string | null) => /\p{L}{2}|\d{5}/u.test(text ?? '') && (text ?? '').trim().length <= 60;

function anchorOf(element: Element, neighbour: Element, twins: Element[], locator: ElementLocator | null): LocatorAnchor | undefined {
  if (!locator) return undefined;
  const leavesOnlyIt = (anchor: LocatorAnchor) => {
    const left = applyAnchors(twins, [anchor], recorderDialect);
    return left.length === 1 && left[0] === element;
  };
  const usual = anchorFor(element, neighbour, locator);
  if (leavesOnlyIt(usual)) return usual;
  // Among cards the next one's button can be near too: half way to it is near enough.
  const distances = twins.map(twin => ({ isOwn: twin === element, distance: distanceBetween(twin, neighbour) }));
  const toOwn = distances.find(({ isOwn }) => isOwn)?.distance ?? 0;
  const toOthers = Math.min(...distances.filter(({ isOwn }) => !isOwn).map(({ distance }) => distance));
  const near: LocatorAnchor = { relation: 'near', maxDistance: Math.round((toOwn + toOthers) / 2), locator };
  return toOthers > toOwn * 1.4 && leavesOnlyIt(near) ? near : undefined;
}

function distanceBetween(one: Element, other: Element): number {
  const [from, to] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  return Math.hypot(from.left + from.width / 2 - to.left - to.width / 2, from.top + from.height / 2 - to.top - to.height / 2);
}
