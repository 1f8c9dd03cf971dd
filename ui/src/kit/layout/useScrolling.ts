import { type RefObject, useEffect, useState } from 'react';

const focusable = 'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex]:not([tabindex="-1"])';

interface Scrolling {
  /** A part of the content is hidden at the side. */
  sideways: boolean;
  /** The keyboard must be able to stop at the box, because nothing inside takes it there. */
  needsFocus: boolean;
}

/** How a box scrolls that may be smaller than its content. */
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
    const sizes = new ResizeObserver(look);
    const watchContent = () => {
      sizes.disconnect();
      for (const item of [element, ...element.children]) sizes.observe(item);
    };
    watchContent();
    const changes = new MutationObserver(watchContent);
    changes.observe(element, { childList: true });
    return () => {
      sizes.disconnect();
      changes.disconnect();
    };
  }, [box]);
  return state;
}
