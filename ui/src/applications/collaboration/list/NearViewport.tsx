import { type ReactNode, useEffect, useRef, useState } from 'react';

/** Draws its content only while it is near the visible part of the task list; otherwise it only keeps the content's height. */
export function NearViewport({ children }: { children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  /** The content's height when it was unmounted. */
  const [keptHeight, setKeptHeight] = useState<number>();
  useEffect(() => {
    const element = box.current!;
    const observer = new IntersectionObserver(
      entries => {
        const { isIntersecting, boundingClientRect } = entries[entries.length - 1];
        setKeptHeight(isIntersecting || element.contains(document.activeElement) ? undefined : boundingClientRect.height);
      },
      { root: element.closest('[data-task-list]'), rootMargin: '1200px 0px' },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={box} style={{ height: keptHeight }}>
      {keptHeight === undefined && children}
    </div>
  );
}
