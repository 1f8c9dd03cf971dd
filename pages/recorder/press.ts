import { isElement } from '../locator';
import { sliderOf } from './sliders';

interface Press {
  target: EventTarget | null;
  x: number;
  y: number;
  /** Where the element was when the button went down. */
  box?: DOMRect;
  slider?: Element;
}
/** An element that has moved this far with the pointer was dragged. */
const minDrag = 10;
/** A pointer that has moved further than this doesn't click. */
const maxMove = 4;

/** The last press of the mouse button, which tells what the click after it is about. */
export function createPress() {
  let press: Press | undefined;
  const distanceTo = ({ clientX, clientY }: MouseEvent) => (press ? Math.hypot(press.x - clientX, press.y - clientY) : 0);

  return {
    begin({ target, clientX, clientY, button }: PointerEvent) {
      const element = isElement(target) ? target : undefined;
      const slider = element && button === 0 ? sliderOf(element) : undefined;
      press = { target, x: clientX, y: clientY, box: element?.getBoundingClientRect(), slider };
    },
    /** The slider that was pressed. It is set by where the button is released, whether its thumb was dragged or its track was clicked. */
    slider: () => press?.slider,
    wasOn: (element: Element) => element.contains((press?.target ?? null) as Node | null),
    /**
     * The element that a click is meant for. If something opens under the pointer between press and release, the click goes to their common
     * ancestor; then it is the pressed element.
     */
    clicked(event: MouseEvent): EventTarget | null {
      const { target } = event;
      if (!press || distanceTo(event) > maxMove) return target;
      return isElement(target) && target.contains(press.target as Node) ? press.target : target;
    },
    /** Whether the pressed element has followed the pointer. */
    wasDragged(event: MouseEvent): boolean {
      if (!press?.box || !isElement(press.target) || distanceTo(event) < minDrag) return false;
      const { left, top } = press.target.getBoundingClientRect();
      return press.target.isConnected && Math.hypot(press.box.left - left, press.box.top - top) >= minDrag;
    },
  };
}
