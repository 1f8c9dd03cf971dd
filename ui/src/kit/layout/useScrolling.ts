import { type RefObject, useEffect, useState } from 'react';

const focusable = 'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex]:not([tabindex="-1"])';

interface Scrolling {
  /** Part of the content is hidden horizontally. */
  sideways: boolean;
  /** The box must be focusable for keyboard scrolling, because nothing inside it is. */
  needsFocus: boolean;
}

/** Calls `look` at once and whenever the size of a box or of one of its children changes. Returns the function that ends this. */
export function watchSizes(box: HTMLElement, look: () => void): () => void {
  const sizes = new ResizeObserver(look);
  const observeAll = () => {
    sizes.disconnect();
    for (const item of [box, ...box.children]) sizes.observe(item);
  };
  observeAll();
  const changes = new MutationObserver(observeAll);
  changes.observe(box, { childList: true });
  return () => {
    sizes.disconnect();
    changes.disconnect();
  };
}

/** The scroll state of a box that may be smaller than its content. */
export function useScrolling(box: RefObject<HTMLElement | null>): Scrolling {
  const [state, setState] = useState<Scrolling>({ sideways: false, needsFocus: false });
  useEffect(() => {
    const element = box.current;
    if (!element) return;
    const look = () => {
      const sideways = element.scrollWidth > element.clientWidth + 1;
      const scrolls = sideways || element.scrollHeight > element.clientHeight + 1;
      const needsFocus = scrolls && !element.querySelector(focusable);
      setState(now => (now.sideways === sideways && now.needsFocus === needsFocus ? now : { sideways, needsFocus }));
    };
    return watchSizes(element, look);
  }, [box]);
  return state;
}
