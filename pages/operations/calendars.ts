import { innermost, isHitTestVisible, modalSurfaceOf, queryAll } from '../locator';
import { pressAt } from './pointer';

const named = '[class*="date" i], [class*="calendar" i], [class*="picker" i]';
/** The month of an open calendar shows these days in a row. */
const isMonth = (element: Element) => element.textContent?.replace(/\s+/g, '').includes('10111213') ?? false;

/**
 * Closes the calendar that a field has opened, if it is still there after the field was left: many close only when something else is pressed,
 * and cover the next field until then.
 */
export function closeCalendar(field: Element) {
  if (!innermost(queryAll(document, named).filter(isMonth)).some(isHitTestVisible)) return;
  const surface = modalSurfaceOf(field) ?? document.body;
  let beside = field.parentElement;
  for (let node = beside; node && node !== surface; node = node.parentElement)
    if (node.matches(`label, ${named}`)) beside = node.parentElement;
  // A press on a dialog's own surface can close the dialog.
  if (!beside || beside === surface) return;
  const { left: x, top: y } = beside.getBoundingClientRect();
  pressAt(beside, { x, y });
}
