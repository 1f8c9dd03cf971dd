import { type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';

const margin = '600px 0px';

/** Content that isn't drawn yet. */
export const undrawn = '[data-viewport-deferred]:empty';
const drawRequest = 'draw-deferred';
/** Draws it before this returns, for a key press that leads into it. */
export const drawDeferred = (box: Element) => box.dispatchEvent(new Event(drawRequest));

/** Renders its content once it comes near the visible part of the page, and keeps it rendered; with `atOnce`, immediately. */
export function ViewportDeferred({
  minHeight = 72,
  atOnce = false,
  name,
  children,
}: {
  minHeight?: number;
  atOnce?: boolean;
  /** By which a form's problem refers to it. */
  name?: string;
  children: ReactNode;
}) {
  const box = useRef<HTMLDivElement>(null);
  const [reached, setReached] = useState(atOnce);
  useEffect(() => {
    if (reached || !box.current) return;
    // The second margin counts where the content is in a scrolling box.
    const near = { rootMargin: margin, scrollMargin: margin };
    const observer = new IntersectionObserver(entries => entries.some(entry => entry.isIntersecting) && setReached(true), near);
    const element = box.current;
    const draw = () => flushSync(() => setReached(true));
    observer.observe(element);
    element.addEventListener(drawRequest, draw);
    return () => {
      observer.disconnect();
      element.removeEventListener(drawRequest, draw);
    };
  }, [reached]);
  return (
    <div ref={box} data-viewport-deferred={name ?? ''} style={{ maxWidth: '100%', minHeight: reached ? undefined : minHeight }}>
      {reached && children}
    </div>
  );
}
