import type { PageOperations } from '../../common/skill/pageOperations';
import { isVisible, queryAll } from '../locator';
import { levelOf } from './dialogs';
import { itemsOf } from './items';
import { memory } from './memory';

/** The next view shows the end of the last one again. */
const viewShare = 0.8;

const scrolls = (element: Element) => {
  if (element.scrollHeight <= element.clientHeight + 1 || element.clientHeight === 0) return false;
  const { overflowY } = getComputedStyle(element);
  if (element === document.scrollingElement) return overflowY !== 'hidden';
  // Some libraries scroll a list that draws only what is in view by a script of their own.
  return /auto|scroll|overlay/.test(overflowY) || (overflowY === 'hidden' && /virtual/i.test(element.getAttribute('class') ?? ''));
};

/** Scrolls a box down by one view; false if it is at its end. */
function moveOn(box: Element): boolean {
  const before = box.scrollTop;
  box.scrollTo({ top: before + Math.max(1, box.clientHeight * viewShare), behavior: 'instant' });
  return box.scrollTop > before;
}

/** Puts the last item that a list shows at the top; false if it can't be moved further up. */
function moveListOn(last: Element | undefined): boolean {
  const boxes: { node: Element; before: number }[] = [];
  for (let node = last?.parentElement; node; node = node.parentElement) if (scrolls(node)) boxes.push({ node, before: node.scrollTop });
  last?.scrollIntoView({ block: 'start', behavior: 'instant' });
  return boxes.some(({ node, before }) => node.scrollTop > before + 1);
}

/**
 * Pages draw, load or enable some things only when the user scrolls to them. Shows what follows the items of a list; without a list, one more view
 * of the page's boxes, one box after the other, what lies in front first. A box that isn't at its beginning is searched from there too.
 */
export function scrollOn({ over, begins }: PageOperations['scrollOn'][0]): PageOperations['scrollOn'][1] {
  if (over) return { status: 'ok', moved: moveListOn(itemsOf(over).at(-1)) };
  if (begins) memory().scrolled = new Map();
  const { scrolled } = memory();
  const boxes = queryAll(document, '*').filter(
    element => scrolls(element) && (isVisible(element) || element === document.scrollingElement),
  );
  for (const box of boxes.sort((one, other) => levelOf(other) - levelOf(one))) {
    const known = scrolled.get(box) ?? { start: box.scrollTop, isAbove: false };
    scrolled.set(box, known);
    const isSearched = known.isAbove && box.scrollTop >= known.start;
    if (!isSearched && moveOn(box)) return { status: 'ok', moved: true };
    if (known.isAbove || known.start === 0) continue;
    known.isAbove = true;
    box.scrollTo({ top: 0, behavior: 'instant' });
    return { status: 'ok', moved: true };
  }
  return { status: 'ok', moved: false };
}
