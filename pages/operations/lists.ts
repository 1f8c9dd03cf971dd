/*
 * Reports on the lists of a page and finds a new selector for one whose markup has changed.
 * listState and listSig both start from stateOfList, so they agree on what the items are and
 * whether the list is loading. deriveItems works the other way round, from known elements up to
 * the container that repeats around them.
 */
import type { PageOperations } from '../../common/skill/pageOperations';
import { isVisible, queryAll, tagOf } from '../locator';
import { candidates } from './candidates';
import { findItem, itemsOf, itemTextOf } from './items';
import { renderedText } from './meaning';
import { collectLoadingState } from './readiness';
import { bodyText } from './texts';

/**
 * Matches a part of the class attribute in any case, so `table-Empty` counts as well.
 */
const emptyState = ['empty', 'no-data', 'nodata', 'no-result', 'noresult'].map(word => `[class*="${word}" i]`).join(', ');
const emptySentence = /(暂无|没有)(数据|记录|结果|内容)|无匹配/;

function stateOfList({ over, loadingBaseline }: PageOperations['listState'][0]) {
  const items = itemsOf(over);
  const [first] = items;
  // Without items, the first element that matches the selector, even an invisible one, still shows
  // where the list belongs. If there is none, the region stays undefined.
  const region = first ? (first.parentElement ?? first) : queryAll(document, over?.css ?? '')[0]?.parentElement;
  const loading = collectLoadingState(first ?? region, region, loadingBaseline);
  return { items, loading, busy: document.readyState === 'loading' || loading.busy };
}

export function listState(operation: PageOperations['listState'][0]): PageOperations['listState'][1] {
  const { items, loading, busy } = stateOfList(operation);
  // Looked for in the whole document, not just in this list, so it can be true while count is
  // above 0.
  const explicitEmpty = queryAll(document, emptyState).some(isVisible) || emptySentence.test(bodyText());
  return { status: 'ok', count: items.length, busy, loading, explicitEmpty };
}

/** A fingerprint of the first items; a different one means that paging changed the content. */
export function listSig(operation: PageOperations['listSig'][0]): PageOperations['listSig'][1] {
  const { items, loading, busy } = stateOfList(operation);
  // Twenty items that begin with A, B, C and D give `20#A|B|C|D`.
  const texts = items.slice(0, 4).map(item => renderedText(item).slice(0, 30));
  return { status: 'ok', sig: `${items.length}#${texts.join('|')}`, busy, loading };
}

export function itemText(operation: PageOperations['itemText'][0]): PageOperations['itemText'][1] {
  const item = findItem(operation.item);
  return item ? { status: 'ok', text: itemTextOf(item).slice(0, 2000) } : { status: 'miss', text: '' };
}

/**
 * The className of an SVG element is an object, so such an element counts as having no classes.
 */
function classesOf(element: Element): string[] {
  return typeof element.className === 'string' ? element.className.split(/\s+/).filter(Boolean) : [];
}
/**
 * Sorted, so that `b a` and `a b` are the same kind: both give `LI.a.b` on a list item.
 */
const kindOf = (element: Element) => [element.tagName, ...classesOf(element).sort()].join('.');

/** Finds the repeated container around a locator's elements, after a redesign has changed the recorded one. */
export function deriveItems({ locator }: PageOperations['deriveItems'][0]): PageOperations['deriveItems'][1] {
  const anchors = candidates(locator ?? {}, document).filter(element => {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0;
  });
  // A single anchor can't show what repeats.
  if (anchors.length < 2) return { status: 'ok', sel: '', count: anchors.length };
  let node: Element = anchors[0];
  // Climbs from the first anchor only, at most eight levels, and the nearest level that passes
  // both checks wins.
  for (let level = 0; level < 8 && node !== document.body && node.parentElement; level++, node = node.parentElement) {
    const kind = kindOf(node);
    // The children include the node itself, so fewer than 2 means that it has no sibling of its
    // kind.
    if (Array.from(node.parentElement.children).filter(child => kindOf(child) === kind).length < 2) continue;
    const sel =
      tagOf(node) +
      classesOf(node)
        .map(name => `.${CSS.escape(name)}`)
        .join('');
    const matches = queryAll(document, sel);
    // Counts anchors, not containers. At least two must lie within matches, or the repetition is
    // unrelated to the locator and the climb goes on.
    const covered = anchors.filter(anchor => anchor.closest(sel)).length;
    if (matches.length > 1 && covered > 1) return { status: 'ok', sel, count: matches.length, covered };
  }
  return { status: 'ok', sel: '', count: 0 };
}
