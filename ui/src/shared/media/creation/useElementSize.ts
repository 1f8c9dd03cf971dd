import { useCallback, useState } from 'react';
import type { Size } from './mediaSizes';

export const noSize: Size = { width: 0, height: 0 };

/** The size of the element that is given the ref, as it changes. */
export function useElementSize() {
  const [size, setSize] = useState(noSize);
  const ref = useCallback((element: HTMLElement | null) => {
    if (!element) return;
    const observer = new ResizeObserver(([{ contentRect }]) => setSize({ width: contentRect.width, height: contentRect.height }));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [ref, size] as const;
}
