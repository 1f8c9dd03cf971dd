import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { setFloatingPlace } from './floatingPlaces';

/** What a floating piece must not cover: footers of forms and dialogs, composers, main buttons, and the pieces that float already. */
const keptFree =
  '[data-overlay-footer], [data-side-drawer-footer], [data-form-footer], [data-composer], [data-floats], .MuiButton-contained:not(:disabled)';
const gap = 8;

interface Area {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** How far above the window's bottom edge a piece must float, so that it covers none of these places; `least` if there is no such height. */
function freeBottom(piece: { left: number; right: number; height: number }, places: Area[], least: number): number {
  const inTheWay = places.filter(
    place => place.right > place.left && place.bottom > place.top && place.right > piece.left && place.left < piece.right,
  );
  for (let bottom = least; bottom + piece.height <= innerHeight - gap; ) {
    const edge = innerHeight - bottom;
    const covered = inTheWay.filter(place => place.top < edge + gap && place.bottom > edge - piece.height - gap);
    if (covered.length === 0) return bottom;
    bottom = innerHeight - Math.min(...covered.map(place => place.top)) + gap;
  }
  return least;
}

/** Keeps a piece that floats in the right-hand bottom corner clear of what is used there, also when that changes. */
export function useFreeCorner(least: number): [piece: RefObject<HTMLDivElement | null>, bottom: number] {
  const piece = useRef<HTMLDivElement>(null);
  const [bottom, setBottom] = useState(least);
  useLayoutEffect(() => {
    const own = piece.current!;
    const place = () => {
      const others = [...document.querySelectorAll(keptFree)].filter(other => !own.contains(other));
      const box = { left: own.offsetLeft, right: own.offsetLeft + own.offsetWidth, height: own.offsetHeight };
      const free = freeBottom(
        box,
        others.map(other => other.getBoundingClientRect()),
        least,
      );
      setBottom(free);
      setFloatingPlace(own, { left: box.left, top: innerHeight - free - box.height });
    };
    place();
    let frame = 0;
    const placeSoon = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(place);
    };
    const page = new MutationObserver(placeSoon);
    page.observe(document.body, { childList: true, subtree: true });
    const sizes = new ResizeObserver(placeSoon);
    for (const element of [own, document.body]) sizes.observe(element);
    // A drawer that slides in has its place only at the end.
    document.addEventListener('transitionend', placeSoon);
    return () => {
      setFloatingPlace(own);
      cancelAnimationFrame(frame);
      page.disconnect();
      sizes.disconnect();
      document.removeEventListener('transitionend', placeSoon);
    };
  }, [least]);
  return [piece, bottom];
}
