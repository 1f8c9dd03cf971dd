/*
 * Imitates a mouse drag with synthetic events: both ends are located first, then dragstart,
 * dragover, drop and dragend go out in that order with one shared DataTransfer, so data that a
 * dragstart handler stores is still there on drop.
 */
import type { PageOperations } from '../../common/skill/pageOperations';
import { centreOf } from './pointer';
import { pickIn } from './target';

export function drag({ from, to, item }: PageOperations['drag'][0]): PageOperations['drag'][1] {
  const source = pickIn({ locator: from, item });
  const target = pickIn({ locator: to, item });
  // Both ends must be found before the first event goes out, so a miss leaves no drag half done.
  if (source.status !== 'hit' || target.status !== 'hit') return { status: 'miss' };
  const dataTransfer = new DataTransfer();
  const dispatchDrag = (element: Element, type: string, placed = true) => {
    const { x, y } = centreOf(element);
    element.dispatchEvent(
      new DragEvent(type, { bubbles: true, dataTransfer, ...(placed && { cancelable: true, clientX: x, clientY: y }) }),
    );
  };
  dispatchDrag(source.element, 'dragstart');
  dispatchDrag(target.element, 'dragover');
  dispatchDrag(target.element, 'drop');
  dispatchDrag(source.element, 'dragend', false);
  return { status: 'ok' };
}
