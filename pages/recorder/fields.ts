import { isElement, renderedTextOf, tagOf } from '../locator';
import { isBlankFrame } from '../tab/blankFrames';

const notTyped = /^(button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/i;
/** Fields for whose value the browser has a list or a picker. */
export const nativeChoice =
  'select, input[type="date"], input[type="time"], input[type="month"], input[type="week"], input[type="datetime-local"]';
/** Fields whose value is set with the pointer. */
export const valueByPointer = 'input[type="range" i], input[type="color" i]';
/** Fields whose clicks only lead to a value, which is the step. */
export const chosenByPointer = `select, ${valueByPointer}`;
/** The width of the button in a date or time field that opens the browser's picker. */
const pickerButtonWidth = 28;
/** Whether a click opens a list or a picker of the browser, which is drawn over the page. */
export const opensOwnPicker = (element: Element, { clientX }: MouseEvent) =>
  element.matches(chosenByPointer) ||
  (element.matches(nativeChoice) && clientX > element.getBoundingClientRect().right - pickerButtonWidth);
export const toggles = 'input[type="checkbox" i], input[type="radio" i], [role="checkbox"], [role="radio"], [role="switch"]';

export function isTextInputElement(element: unknown): element is HTMLInputElement {
  if (!isElement(element)) return false;
  if ((element as HTMLElement).isContentEditable || tagOf(element) === 'textarea') return true;
  return tagOf(element) === 'input' && !notTyped.test(element.getAttribute('type') ?? 'text');
}

export const typedValue = (element: HTMLInputElement) => (element.isContentEditable ? renderedTextOf(element) : element.value) ?? '';

/** The focused element, also inside a frame that this script serves. */
export function focusedElement(page: Document = document): Element | null {
  const inner = (page.activeElement as HTMLIFrameElement | null)?.contentDocument;
  return inner?.defaultView && isBlankFrame(inner.defaultView) ? focusedElement(inner) : page.activeElement;
}
