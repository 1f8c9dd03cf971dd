/*
 * Delays costly message content until it is almost in view. An empty box of minHeight holds the
 * place and is observed; the first intersection sets reached, which never goes back to false.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';

/** Renders its content once it comes near the visible part of the thread, and keeps it rendered. */
export function ViewportDeferred({ minHeight = 72, children }: { minHeight?: number; children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  const [reached, setReached] = useState(typeof IntersectionObserver === 'undefined');
  useEffect(() => {
    if (reached || !box.current) return;
    // Observes 600 pixels beyond the list's top and bottom. Outside such a list the root is null,
    // which means the viewport.
    const near = { root: box.current.closest('[data-virtual-conversation-list]'), rootMargin: '600px 0px' };
    const observer = new IntersectionObserver(entries => entries.some(entry => entry.isIntersecting) && setReached(true), near);
    observer.observe(box.current);
    return () => observer.disconnect();
  }, [reached]);
  return (
    <div ref={box} data-viewport-deferred="" style={{ maxWidth: '100%', minHeight: reached ? undefined : minHeight }}>
      {reached && children}
    </div>
  );
}
