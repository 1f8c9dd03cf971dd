// Replays a click with the same events, in the same order, as a real one.
import { clickTargetOf, recordedElement } from '../locator';
import { memory } from './memory';

const focusable = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]:not([contenteditable="false"])';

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

/** Focuses an element or its focusable stand-in; if there is none, blurs the focused element. */
export function moveFocus(target: Element) {
  const before = document.activeElement as HTMLElement | null;
  const next = target.closest<HTMLElement>(focusable);
  if (next) next.focus({ preventScroll: true });
  else before?.blur();
  const after = document.activeElement;
  if (after === before || document.hasFocus()) return;
  // In a background window the browser moves the focus without firing events.
  const dispatchFocus = (element: Element | null, type: string, bubbles: boolean, relatedTarget: Element | null) =>
    element !== document.body && element?.dispatchEvent(new FocusEvent(type, { bubbles, composed: true, relatedTarget }));
  dispatchFocus(before, 'blur', false, after);
  dispatchFocus(before, 'focusout', true, after);
  dispatchFocus(after, 'focus', false, before);
  dispatchFocus(after, 'focusin', true, before);
}

/** Moves to a point of an element, presses and releases. Many lists open when the button goes down. */
export function pressAt(target: Element, at: Point) {
  movePointer(target, at);
  // A page that cancels the pointer event gets no mouse events for the press.
  const wantsMouse = send(target, 'pointerdown', at, { buttons: 1 });
  if (!wantsMouse || send(target, 'mousedown', at, { buttons: 1, detail: 1 })) moveFocus(target);
  send(target, 'pointerup', at);
  if (wantsMouse) send(target, 'mouseup', at, { detail: 1 });
  send(target, 'click', at, { detail: 1 });
}

/** Clicks an element's centre. The events go to the element at that point, unless it is a separate control. */
export function press(element: Element) {
  const centre = centreOf(element);
  const inner = document.elementFromPoint(centre.x, centre.y);
  const target = inner && recordedElement(inner) === element ? inner : element;
  pressAt(clickTargetOf(target) ?? target, centre);
}
