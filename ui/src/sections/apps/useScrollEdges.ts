/*
 * Reports which sides of a horizontal strip hide content, measured again on scrolling and on size
 * changes.
 */
import { type RefObject, useEffect, useState } from 'react';

/**
 * More than one pixel must be hidden, because `scrollLeft` can be fractional while the widths are
 * rounded: 500 − 300 − 199.5 leaves 0.5, so `right` is false.
 */
export const edgesOf = ({ scrollLeft, scrollWidth, clientWidth }: HTMLElement) => ({
  left: scrollLeft > 1,
  right: scrollWidth - clientWidth - scrollLeft > 1,
});

export const scrollBehavior = (): ScrollBehavior => (matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth');

export const hiddenScrollbar = { scrollbarWidth: 'none', '&::-webkit-scrollbar': { display: 'none' } } as const;

/** The sides on which a horizontally scrolling strip has hidden content. `content` must change whenever its children do. */
export function useScrollEdges(strip: RefObject<HTMLElement | null>, content: string) {
  const [edges, setEdges] = useState({ left: false, right: false });
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    const measure = () => {
      const next = edgesOf(element);
      // Keeping the old object lets React skip the render.
      setEdges(now => (now.left === next.left && now.right === next.right ? now : next));
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    // Growing content needn't resize the strip itself, so its first child is observed too.
    if (element.firstElementChild) observer.observe(element.firstElementChild);
    element.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, [strip, content]);
  return edges;
}
