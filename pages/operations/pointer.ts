// Replays a click with the same events, in the same order, as a real one.
import { clickTargetOf, recordedElement } from '../locator';
import { leaveFilledField, sendFocus } from './leaveFilledField';
import { memory } from './memory';

const focusable = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]:not([contenteditable="false"])';
export const textFields = 'input, textarea';

export function centreOf(element: Element) {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2, empty: !width || !height };
}

interface Point {
  x: number;
  y: number;
}

/** False when the page has prevented the default. */
function send(target: Element, type: string, { x, y }: Point, more: MouseEventInit = {}): boolean {
  const travels = !/enter|leave/.test(type);
  const init = { bubbles: travels, cancelable: travels, composed: travels, view: window, clientX: x, clientY: y, ...more };
  const isPointerEvent = type.startsWith('pointer') || type === 'click';
  return target.dispatchEvent(
    isPointerEvent ? new PointerEvent(type, { ...init, pointerId: 1, pointerType: 'mouse', isPrimary: true }) : new MouseEvent(type, init),
  );
}

/** An element and its ancestors, innermost first, up to the first that also contains `other`. */
function ownAncestry(element: Element, other?: Element): Element[] {
  const chain: Element[] = [];
  for (let node: Element | null = element; node && !(other && node.contains(other)); node = node.parentElement) chain.push(node);
  return chain;
}

function movePointer(target: Element, at: Point) {
  const { hovered } = memory();
  const from = hovered?.isConnected ? hovered : undefined;
  memory().hovered = target;
  for (const kind of from === target ? [] : ['pointer', 'mouse']) {
    if (from) {
      send(from, `${kind}out`, at, { relatedTarget: target });
      for (const left of ownAncestry(from, target)) send(left, `${kind}leave`, at, { relatedTarget: target });
    }
    send(target, `${kind}over`, at, { relatedTarget: from });
    for (const entered of ownAncestry(target, from).reverse()) send(entered, `${kind}enter`, at, { relatedTarget: from });
  }
  send(target, 'pointermove', at);
  send(target, 'mousemove', at);
}

/**
 * Focuses an element or its focusable stand-in; if there is none, blurs the focused element. Returns whether a filled field was left that didn't
 * have the focus.
 */
export function moveFocus(target: Element): boolean {
  const hasLeft = leaveFilledField(target);
  const before = document.activeElement as HTMLElement | null;
  const next = target.closest<HTMLElement>(focusable);
  if (next) next.focus({ preventScroll: true });
  else before?.blur();
  const after = document.activeElement;
  if (after === before || document.hasFocus()) return hasLeft;
  // In a background window the browser moves the focus without firing events.
  sendFocus(before, 'blur', false, after);
  sendFocus(before, 'focusout', true, after);
  sendFocus(after, 'focus', false, before);
  sendFocus(after, 'focusin', true, before);
  return hasLeft;
}

/** Moves to a point of an element, presses and releases, as often as wanted. Many lists open when the button goes down. */
export function pressAt(target: Element, at: Point, times = 1, detail = 1) {
  const cell = target.closest('td, [role="gridcell"]') ?? undefined;
  if (cell !== memory().pressedCell) memory().pressedCell = cell?.querySelector(`a, button, ${textFields}`) ? undefined : cell;
  movePointer(target, at);
  // A page that cancels the pointer event gets no mouse events for the press.
  const wantsMouse = send(target, 'pointerdown', at, { buttons: 1 });
  const movesFocus = !wantsMouse || send(target, 'mousedown', at, { buttons: 1, detail });
  const hasLeftField = movesFocus && moveFocus(target);
  const release = () => {
    send(target, 'pointerup', at);
    if (wantsMouse) send(target, 'mouseup', at, { detail });
    send(target, 'click', at, { detail });
    if (detail === 2) send(target, 'dblclick', at, { detail });
    // The page first draws what the first click has changed.
    if (detail < times) queueMicrotask(() => target.isConnected && pressAt(target, at, times, detail + 1));
  };
  // Frameworks apply what a page does with the field only after the script, and before the next event of a real click.
  if (hasLeftField) queueMicrotask(release);
  else release();
}

/** Clicks an element's centre. The events go to the element at that point, unless it is a separate control. */
export function press(element: Element, times = 1) {
  const centre = centreOf(element);
  const inner = document.elementFromPoint(centre.x, centre.y);
  if (inner === element) return pressAt(clickTargetOf(element) ?? element, centre, times);
  pressAt(inner && recordedElement(inner) === element ? inner : element, centre, times);
}
