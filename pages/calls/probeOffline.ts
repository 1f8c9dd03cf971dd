/*
 * Tries locators against saved page markup instead of a live page. Each snapshot is parsed once
 * into its own document, and each locator is then searched for in these documents: its variants
 * are tried in order, and candidates are filtered by text clues and then by their relation to
 * anchor elements. The result has one list per locator, in the order given, with matches in frame
 * order.
 */
import type { LocatorAnchor } from '../../common/locator';
import type { OfflineMatch, OfflineProbe, StepLocator } from '../../common/skill/pageOperations';
import { inSameColumn, inSameRow } from '../locator';

const anything = 'button,a,input,select,textarea,[role],[aria-label],label,span,div,p';
const maxInFrame = 20;

/** Searches the saved snapshots for each locator; an invalid selector finds nothing. */
export default function probeOffline({ frames, locators }: OfflineProbe): OfflineMatch[][] {
  const pages = frames.flatMap(({ url = '', html }) =>
    html ? [{ url, document: new DOMParser().parseFromString(html, 'text/html') }] : [],
  );
  return locators.map(locator => {
    try {
      // The limit holds for each frame, so three frames with 50 matches each give 60.
      return pages.flatMap(({ url, document }) => findIn(document, locator).slice(0, maxInFrame).map(toMatch(url)));
    } catch {
      return [];
    }
  });
}

/** The elements of the first variant that finds any. */
function findIn(page: Document, { fallbacks, ...main }: StepLocator): Element[] {
  // A fallback gets the main variant's anchors in place of its own, so its matches must still
  // stand in the same relation to them.
  for (const variant of [main, ...(fallbacks ?? []).map(fallback => ({ ...fallback, anchors: main.anchors }))]) {
    const found = query(page, variant);
    if (found.length > 0) return found;
  }
  return [];
}

const textOf = (element: Element) => (element.textContent ?? '').trim();

function query(page: Document, locator: StepLocator): Element[] {
  const { css, xpath, text, ariaLabel, placeholder, labelText, anchors } = locator;
  // A missing or blank clue accepts every element. Otherwise case counts and a part is enough:
  // "Save" fits "Save as" but not "save".
  const containsText = (clue: string | undefined, value: (element: Element) => string | null) => (element: Element) =>
    !clue?.trim() || (value(element) ?? '').includes(clue.trim());
  const clues = [
    containsText(text, textOf),
    containsText(ariaLabel, element => element.getAttribute('aria-label')),
    containsText(placeholder, element => element.getAttribute('placeholder')),
    containsText(labelText, element => textOf(element) || element.getAttribute('aria-label')),
  ];
  const found = css ? [...page.querySelectorAll(css)] : xpath ? byXPath(page, xpath) : [...page.querySelectorAll(anything)];
  const fitting = found.filter(element => clues.every(fits => fits(element)));
  if (!anchors?.length || fitting.length === 0) return fitting;
  // An anchor without a locator of its own is read as one itself. The search recurses, so anchors
  // can have anchors, but an anchor's fallbacks aren't tried.
  const references = anchors.map(anchor => ({ anchor, elements: query(page, anchor.locator ?? (anchor as StepLocator)) }));
  return fitting.filter(element =>
    references.every(({ anchor, elements }) => elements.some(other => other !== element && hasRelation(element, other, anchor))),
  );
}

function byXPath(page: Document, xpath: string): Element[] {
  // The ordered snapshot keeps document order. A path can also select text or attribute nodes,
  // which are dropped.
  const result = page.evaluate(xpath, page, null, XPathResult.ORDERED_NODE_SNAPSHOT_TYPE);
  return Array.from({ length: result.snapshotLength }, (_, place) => result.snapshotItem(place)).filter(
    (node): node is Element => node?.nodeType === Node.ELEMENT_NODE,
  );
}

/** A saved snapshot has no layout, so the relation between two elements is judged by structure alone. */
function hasRelation(element: Element, other: Element, { relation, maxDistance }: Partial<LocatorAnchor>): boolean {
  if (relation === 'within') return other.contains(element);
  if (relation === 'contains') return element.contains(other);
  if (relation === 'sameRow') return inSameRow(element, other, maxDistance);
  if (relation === 'sameColumn') return inSameColumn(element, other);
  // With any other relation, or none, the other element must be the parent or lie somewhere inside
  // it.
  return element.parentElement?.contains(other) ?? false;
}

const toMatch =
  (frameUrl: string) =>
  (element: Element): OfflineMatch => ({
    frameUrl,
    tag: element.localName,
    text: (textOf(element) || (element.getAttribute('value') ?? '').trim()).slice(0, 160),
    id: element.id,
    className: (element.getAttribute('class') ?? '').slice(0, 160),
  });
