// An element's twins are the elements that its locator can't distinguish from it, such as the same button in every row of a table.
import { type ElementLocator, pathInRecords } from '../../common/locator';
import { countedAmong, iconMark, queryAll, queryCounted, recorderDialect, roleOf, semanticCandidates, shownAmong } from '../locator';

/** A label of this length may have been truncated. */
const labelLimit = recorderDialect.labelLimit;
const fields = 'textarea, select, input:not([type="button" i], [type="submit" i], [type="reset" i], [type="image" i]), [contenteditable]';

/** Searches for the elements that a locator matches: by its meaning or, if that is empty, by its path in the records of a list. */
export function searchFor(element: Element, locator: ElementLocator): () => Element[] {
  const page = element.ownerDocument;
  const meaning = meaningOf(element, locator);
  const path = pathInRecords(locator.cssSelector);
  function findByPath() {
    const mark = iconMark(element);
    const counted = queryCounted(page, path).filter(one => iconMark(one) === mark);
    return countedAmong(shownAmong(counted.length ? counted : queryAll(page, path)));
  }
  return () => (meaning ? semanticCandidates(meaning, recorderDialect, page) : findByPath());
}

/** Whether only the number in a name tells an element from its twins, as in field1 and field2. */
export const isToldByNumber = (element: Element, locator: ElementLocator | null) =>
  !!locator && !meaningOf(element, locator) && queryCounted(element.ownerDocument, locator.cssSelector).length > 1;

/** An element's twins, itself included; empty if there are no others. */
export function twinsOf(element: Element, locator: ElementLocator | null): Element[] {
  const twins = locator ? searchFor(element, locator)() : [];
  return twins.length > 1 && twins.includes(element) ? twins : [];
}

/** The semantic part of a locator; undefined if it has no identifying text. */
function meaningOf(element: Element, locator: ElementLocator): ElementLocator | undefined {
  // A field's content doesn't identify it.
  const own = element.matches(fields) ? { ...locator, domText: '', text: '' } : locator;
  const texts = [own.domText, own.text, own.ariaLabel, own.placeholder, own.labelText.length < labelLimit && own.labelText];
  return texts.some(Boolean) ? { ...own, role: roleOf(element) } : undefined; // a check box is not a duplicate of a text field
}

/** An element's zero-based position among its duplicates, counted as a run does; without any text, among the matches of its path. */
export function positionOf(element: Element, twins: Element[], locator: ElementLocator | null): number {
  const byPath = locator && !meaningOf(element, locator) ? shownAmong(queryAll(element.ownerDocument, locator.cssSelector)) : [];
  return Math.max(0, (byPath.length > 1 ? byPath : twins).indexOf(element));
}
