import { clickTargetOf, recordedElement } from '../locator';
import type { Hovers } from './hovers';
import type { NodeContext } from './nodeContext';
import type { RecorderState } from './session';

const takesFocus = 'input, textarea, select, [contenteditable=""], [contenteditable="true"], [role="textbox"]';

/** Passes a click that was held back to the page, at its original position. */
export function replayClick(context: NodeContext, state: RecorderState, hovers: Hovers) {
  const { el } = context;
  if (!el.isConnected || el.matches(':disabled')) return; // the page would take a click that no user can make
  state.replayingClick = true;
  try {
    if (el.matches(takesFocus)) (el as HTMLElement).focus({ preventScroll: true });
    hovers.pageClicked(el);
    sendClick(context);
  } finally {
    state.replayingClick = false;
  }
}

function sendClick({ el, point, isInComponent, isDoubleClick }: NodeContext) {
  const { left, top, width, height } = el.getBoundingClientRect();
  const clientX = Math.round(left + width * (point?.xRatio ?? 0.5));
  const clientY = Math.round(top + height * (point?.yRatio ?? 0.5));
  const click = { bubbles: true, cancelable: true, composed: true, view: window, clientX, clientY };
  const pointer = { ...click, pointerId: 1, pointerType: 'mouse' };
  const target = () => (isInComponent ? (clickTargetOf(el) ?? el) : innermostAt(el, clientX, clientY));
  target().dispatchEvent(new PointerEvent('click', { ...pointer, detail: 1 }));
  if (!isDoubleClick) return;
  target().dispatchEvent(new PointerEvent('click', { ...pointer, detail: 2 }));
  target().dispatchEvent(new MouseEvent('dblclick', { ...click, detail: 2 }));
}

/** The part of an element that a click at this point reaches, such as an icon in a button. */
function innermostAt(el: Element, x: number, y: number): Element {
  const inner = el.ownerDocument.elementFromPoint(x, y);
  return inner && recordedElement(inner) === el ? inner : el;
}
