import { type ElementLocator, type LocatorAnchor, pathInRecords } from '../../common/locator';
import { captionOf } from './caption';
import { contentOf, labelTextOf, roleOf } from './controls';
import type { Dialect } from './dialect';
import { modalSurfaceOf } from './dialogs';
import { queryAll, queryCounted, tagOf } from './paths';
import { matchesRelation, readDistance } from './relations';
import { isReachable, isShown, shownAmong } from './visibility';

export type PartialLocator = Partial<ElementLocator>;

const genericPool = 'a, button, [role], input, select, textarea, [contenteditable="true"], label, li, td, th, p, span, strong, div';

/**
 * A covered copy doesn't make an element a duplicate. But if there are real duplicates, covered ones count too, as they do for positions.
 */
export function countedAmong(shown: Element[]): Element[] {
  const uncovered: Element[] = [];
  for (const element of shown) {
    if (!isReachable(element)) continue;
    uncovered.push(element);
    if (uncovered.length > 1) return shown;
  }
  return uncovered;
}

/** The elements that contain no other element of the list. */
export function innermost(elements: Element[]): Element[] {
  const containers = new Set<Element>();
  for (const element of elements)
    for (let node = element.parentElement; node && !containers.has(node); node = node.parentElement) containers.add(node);
  return elements.filter(element => !containers.has(element));
}

export function poolFor(tag: unknown): string {
  const name = String(tag ?? '').toLowerCase();
  return /^[a-z][a-z0-9-]*$/.test(name) ? name : genericPool;
}

/** The element that is nearest to where one was recorded; undefined if that isn't known. */
export function nearestTo(rect: PartialLocator['rect'], elements: Element[]): Element | undefined {
  if (!rect) return undefined;
  const distances = elements.map(element => {
    const { left, top } = element.getBoundingClientRect();
    return Math.hypot(left - (rect.x || 0), top - (rect.y || 0));
  });
  return elements[distances.indexOf(Math.min(...distances))];
}

/** Restricts matches to one dialog if the locator was recorded in one. */
function scopeSemanticCandidates(matches: Element[], locator: PartialLocator): Element[] {
  if (locator.scope !== 'dialog') return matches;
  const all = matches.filter(modalSurfaceOf);
  const inDialogs = all.filter(isReachable); // skip dialogs covered by another
  if (inDialogs.length === 0) return [];
  const surface = modalSurfaceOf(nearestTo(locator.rect, inDialogs) ?? inDialogs.at(-1));
  return all.filter(element => modalSurfaceOf(element) === surface);
}

const identifyingTexts = ['domText', 'text', 'sampleText', 'textStable', 'ariaLabel', 'placeholder', 'labelText'] as const;

/**
 * The path that says alone what kind of element a locator means, such as the arrow of a pager, which has no text: its tag fits many. It leaves out
 * places in lists, whose entries come and go. Empty if there is a text or an auxiliary element.
 */
export function pathOfKind(locator: PartialLocator, path = ''): string {
  if (locator.anchors?.length || identifyingTexts.some(name => locator[name])) return '';
  const isField = /^(input|select|textarea)$/i.test(locator.tag ?? ''); // the fields of a form keep their order
  return isField ? pathInRecords(path) : path.replace(/:nth-of-type\(\d+\)/g, '');
}

/** Whether that path fits no other element, so that there are no duplicates. `find` returns what a selector matches. */
export function isToldByPath(locator: PartialLocator, path: string, find: (selector: string) => Element[]): boolean {
  const ofKind = pathOfKind(locator, path);
  return ofKind !== '' && find(path).length === 1 && find(ofKind).length === 1;
}

/**
 * The elements that a path fits alone but for a number with which the page counts them, as in rows[1].price. Fields with names of their own are told
 * by these.
 */
function countedAlike(page: Document, path: string): Element[] {
  const [element] = queryAll(page, path);
  const counted = queryCounted(page, path);
  const caption = captionOf(element);
  return counted.some(one => one !== element && captionOf(one) === caption) ? counted : [element];
}

/** The live elements that match a locator by meaning rather than by path, which reveals duplicates. */
export function semanticCandidates(locator: PartialLocator | null | undefined, dialect: Dialect, page: Document = document): Element[] {
  const { compare, cut, labelLimit } = dialect;
  const wanted = locator && typeof locator === 'object' ? locator : {};
  const attribute = (element: Element, name: string) => compare(element.getAttribute(name));
  const criteria: [expected: string, read: (element: Element) => string][] = [
    [compare(wanted.domText || wanted.text || wanted.sampleText), element => compare(contentOf(element))],
    [compare(wanted.ariaLabel), element => attribute(element, 'aria-label')],
    [compare(wanted.placeholder), element => attribute(element, 'placeholder')],
    [compare(wanted.labelText), element => compare(cut(labelTextOf(element), labelLimit))],
    [compare(wanted.role).toLowerCase(), roleOf],
    [compare(wanted.tag).toLowerCase(), tagOf],
  ];
  const asked = criteria.filter(([expected]) => expected);
  const [firstWord] = criteria[0][0].split(' ');
  const path = dialect.selectorOf(wanted);
  const isTold = isToldByPath(wanted, path, selector => queryAll(page, selector));
  const pool = isTold ? countedAlike(page, path) : queryAll(page, poolFor(wanted.tag));
  // Layout is read last: most elements have been ruled out by then.
  const matches = pool.filter(
    element => contentOf(element).includes(firstWord) && asked.every(([expected, read]) => read(element) === expected) && isShown(element),
  );
  const scoped = countedAmong(scopeSemanticCandidates(innermost(matches), wanted));
  if (scoped.length > 0) return scoped;
  return countedAmong(scopeSemanticCandidates(shownAmong(queryAll(page, path)), wanted));
}

/** The targets that satisfy every anchor. */
export function applyAnchors(targets: Element[], anchors: readonly LocatorAnchor[] | undefined, dialect: Dialect): Element[] {
  if (!Array.isArray(anchors) || anchors.length === 0) return targets;
  const references = anchors.map(anchor => semanticCandidates(anchor.locator ?? anchor, dialect, targets[0]?.ownerDocument));
  return targets.filter(target =>
    anchors.every((anchor, index) =>
      references[index].some(
        reference =>
          reference !== target && matchesRelation(target, reference, anchor.relation || 'near', readDistance(anchor.maxDistance)),
      ),
    ),
  );
}
