import type { PageOperations } from '../../common/skill/pageOperations';
import { isVisible, queryAll } from '../locator';
import { levelOf } from './dialogs';
import { itemsOf } from './items';
import { type BoxSearch, memory } from './memory';
import { rootFor } from './target';

/** The next view shows the end of the last one again. */
const viewShare = 0.8;
const stillViews = 3;

const scrolls = (element: Element) => {
  if (element.scrollHeight <= element.clientHeight + 1 || element.clientHeight === 0) return false;
  const { overflowY, willChange } = getComputedStyle(element);
  if (element === document.scrollingElement) return overflowY !== 'hidden';
  // Some libraries scroll a list that draws only what is in view by a script of their own.
  return (
    /auto|scroll|overlay/.test(overflowY) ||
    (overflowY === 'hidden' && (willChange === 'transform' || /virtual/i.test(element.getAttribute('class') ?? '')))
  );
};

/** Scrolls a box down by one view, or to its end where its content has stayed the same for some views; false if it is there. */
function moveOn(box: Element, search: BoxSearch): boolean {
  const before = box.scrollTop;
  const text = box.textContent ?? '';
  search.sameViews = text === search.text ? search.sameViews + 1 : 0;
  search.text = text;
  const by = search.sameViews < stillViews ? Math.max(1, box.clientHeight * viewShare) : box.scrollHeight;
  box.scrollTo({ top: before + by, behavior: 'instant' });
  return box.scrollTop > before;
}

/** Whether a box is long enough for more items below the last one that it draws. */
function hasUndrawn(last: Element): boolean {
  let box = last.parentElement;
  while (box && !scrolls(box)) box = box.parentElement;
  if (!box || box === document.scrollingElement) return false;
  const { bottom, height } = last.getBoundingClientRect();
  return box.scrollHeight - box.scrollTop + box.getBoundingClientRect().top > bottom + height / 2;
}

/** Puts the last item that a list shows at the top; false if it can't be moved further up. */
function moveListOn(last: Element | undefined): boolean {
  const boxes: { node: Element; before: number }[] = [];
  for (let node = last?.parentElement; node; node = node.parentElement) if (scrolls(node)) boxes.push({ node, before: node.scrollTop });
  last?.scrollIntoView({ block: 'start', behavior: 'instant' });
  return boxes.some(({ node, before }) => node.scrollTop > before + 1);
}

/** Shows the beginning of a list again. */
function moveListBack(first: Element | undefined): boolean {
  const boxes: Element[] = [];
  for (let node = first?.parentElement; node && node !== document.scrollingElement; node = node.parentElement)
    if (scrolls(node)) boxes.push(node);
  for (const box of boxes) box.scrollTo({ top: 0, behavior: 'instant' });
  (boxes.at(-1) ?? first)?.scrollIntoView({ block: 'nearest', behavior: 'instant' });
  return true;
}

/**
 * Pages draw, load or enable some things only when the user scrolls to them. Shows what follows the items of a list; without a list, one more view
 * of the page's boxes, one box after the other, what lies in front first. A box that isn't at its beginning is searched from there too.
 */
export function scrollOn({ over, begins, undrawn, locator }: PageOperations['scrollOn'][0]): PageOperations['scrollOn'][1] {
  if (over) {
    const items = itemsOf(over);
    const last = items.at(-1);
    if (undrawn && !(last && hasUndrawn(last))) return { status: 'ok', moved: false };
    return { status: 'ok', moved: begins ? moveListBack(items[0]) : moveListOn(last) };
  }
  if (begins) memory().scrolled = new Map();
  const { scrolled } = memory();
  const root = rootFor({ locator });
  const boxes = (root ? queryAll(root, '*') : []).filter(
    element => scrolls(element) && (isVisible(element) || element === document.scrollingElement),
  );
  for (const box of boxes.sort((one, other) => levelOf(other) - levelOf(one))) {
    const known = scrolled.get(box) ?? { start: box.scrollTop, isAbove: false, text: '', sameViews: 0 };
    scrolled.set(box, known);
    const isSearched = known.isAbove && box.scrollTop >= known.start;
    if (!isSearched && moveOn(box, known)) return { status: 'ok', moved: true };
    if (known.isAbove || known.start === 0) continue;
    known.isAbove = true;
    box.scrollTo({ top: 0, behavior: 'instant' });
    return { status: 'ok', moved: true };
  }
  return { status: 'ok', moved: false };
}
