import { type ElementKind, isListEntry } from '../../common/locator/listEntries';
import { idOf, queryAll, tagOf } from './paths';

/** What pages build the entries of their lists from, the most telling kind first. */
const entryKinds = ['[role="option"]', 'li, dd, [role^="menuitem"], [role="treeitem"]', '[class*="option" i], [class*="suggest" i]'];

function kindsAround(element: Element): ElementKind[] {
  const kinds: ElementKind[] = [];
  for (let node: Element | null = element; node && kinds.length < 5; node = node.parentElement)
    kinds.push({ tag: tagOf(node), role: node.getAttribute('role') ?? '', names: [idOf(node), ...node.classList] });
  return kinds;
}

/** Whether an element is drawn over the page, as the lists that fields open are. What is fixed to the window, such as a menu bar, is not. */
function isOverPage(element: Element): boolean {
  for (let node: Element | null = element; node; node = node.parentElement) {
    const { position } = getComputedStyle(node);
    if (position === 'absolute' || position === 'fixed') return position === 'absolute';
  }
  return false;
}

/** Whether an element is, with all of its text, an entry of a list that is open. */
export const isOpenedEntry = (element: Element): boolean =>
  entryKinds.some(kind => {
    const entry = element.closest(kind);
    if (!entry || entry.textContent?.trim() !== element.textContent?.trim()) return false;
    return isListEntry([kindsAround(entry)[0]], isOverPage(entry));
  });

/** The entries of the lists on a page, of the most telling kind that passes a test. */
export function listEntries(page: Document, counts: (entry: Element) => boolean): Element[] {
  for (const kind of entryKinds) {
    const entries = queryAll(page, kind).filter(element => isListEntry(kindsAround(element)) && counts(element));
    if (entries.length > 0) return entries;
  }
  return [];
}
