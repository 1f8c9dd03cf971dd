import { innermost, isHitTestVisible, queryAll } from '../locator';
import { pressBeside } from './uncover';

/** The month of an open calendar shows these days in a row. */
const isMonth = (element: Element) => element.textContent?.replace(/\s+/g, '').includes('10111213') ?? false;

/**
 * Closes the calendar that a field has opened, if it is still there after the field was left: many close only when something else is pressed,
 * and cover the next field until then.
 */
export function closeCalendar(field: Element) {
  const named = queryAll(document, '[class*="date" i], [class*="calendar" i], [class*="picker" i]');
  if (innermost(named.filter(isMonth)).some(isHitTestVisible)) pressBeside(field);
}
