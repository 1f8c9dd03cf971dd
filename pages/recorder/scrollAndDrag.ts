import type { ElementLocator } from '../../common/locator';
import { pickedElement } from '../locator';
import type { RecorderSession } from './session';

const scrollRestMs = 300;
const minScroll = 40;

/** Reports how far the page was scrolled, once the scrolling stops. */
export function createScrollCapture({ report }: RecorderSession) {
  let scrollTimer: ReturnType<typeof setTimeout> | undefined;
  /** The last resting position; the first scroll event fires only after the page has already moved. */
  let restingY = 0;

  function onScroll() {
    clearTimeout(scrollTimer);
    scrollTimer = setTimeout(() => {
      const from = restingY;
      restingY = Math.round(scrollY);
      const deltaY = restingY - from;
      if (Math.abs(deltaY) > minScroll)
        report({ type: 'scroll', from: { x: 0, y: from }, to: { x: Math.round(scrollX), y: restingY }, deltaY });
    }, scrollRestMs);
  }

  return {
    onScroll,
    reset() {
      clearTimeout(scrollTimer);
      restingY = Math.round(scrollY);
    },
  };
}

/** Reports what was dragged where. */
export function createDragCapture(session: RecorderSession) {
  let dragSource: ElementLocator | null = null;

  // Use the dragged row or section itself, not its container.
  const placeOf = (target: unknown) => {
    const element = pickedElement(target);
    return element && session.describe(element).element;
  };
  function onDragStart({ target, isTrusted }: Event) {
    if (isTrusted) dragSource = placeOf(target);
  }
  function onDrop({ target, isTrusted }: Event) {
    const to = isTrusted && dragSource && placeOf(target);
    if (!dragSource || !to) return;
    session.report({ type: 'drag', from: dragSource, to });
    dragSource = null;
  }

  return {
    onDragStart,
    onDrop,
    reset() {
      dragSource = null;
    },
  };
}
