import { type RefObject, useEffect, useLayoutEffect } from 'react';

/** The minimum height to which a table shrinks to keep its page from scrolling. */
const minHeight = 280;
/** Space for the pager and a margin, if the page scrolls anyway. */
const reservedHeight = 96;

function ancestorsOf(element: HTMLElement): HTMLElement[] {
  return element.parentElement ? [element.parentElement, ...ancestorsOf(element.parentElement)] : [];
}

const scrolls = (element: HTMLElement) =>
  element.scrollHeight > element.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(element).overflowY);

/** Limits the box to the space left on its page, so that the rows scroll while header and pager stay visible. */
function fitHeight(box: HTMLElement) {
  const scrolled = [box, ...ancestorsOf(box)].map(element => [element, element.scrollTop] as const);
  box.style.maxHeight = '';
  const page = ancestorsOf(box).find(scrolls);
  if (page) {
    const fitting = box.offsetHeight - (page.scrollHeight - page.clientHeight);
    const room = fitting >= minHeight ? fitting : Math.max(minHeight, page.clientHeight - reservedHeight);
    if (room < box.offsetHeight) box.style.maxHeight = `${room}px`;
  }
  for (const [element, top] of scrolled) if (element.scrollTop !== top) element.scrollTop = top;
}

/** Exposes to the styles, on the box's parent, how wide the pinned edges are and which of them hides columns. */
function markEdges(box: HTMLElement) {
  const frame = box.parentElement!;
  const heads = [...box.querySelectorAll<HTMLElement>(':scope > table > thead th')];
  const pinnedWidth = (edge: string) => heads.reduce((sum, head) => sum + (head.dataset.fixed === edge ? head.offsetWidth : 0), 0);
  const right = pinnedWidth('right');
  frame.style.setProperty('--pinned-right', `${right}px`);
  const status = heads.find(head => head.dataset.fixed === 'status');
  const edge = box.getBoundingClientRect().right - right;
  const statusIsHeld = status !== undefined && Math.abs(status.getBoundingClientRect().right - edge) <= 2;
  frame.style.setProperty('--edge-right', `${right + (statusIsHeld ? status.offsetWidth : 0)}px`);
  frame.style.setProperty('--edge-left', `${pinnedWidth('left')}px`);
  frame.toggleAttribute('data-hides-left', box.scrollLeft > 1);
  frame.toggleAttribute('data-hides-right', box.scrollLeft + box.clientWidth < box.scrollWidth - 1);
}

/** Keeps a table's box fitted to its page, unless it has a height of its own, and its edges marked. `shape` changes with its rows. */
export function useTableRoom(box: RefObject<HTMLElement | null>, shape: string, ownHeight: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: changed rows need a new measurement
  useLayoutEffect(() => {
    if (!ownHeight) fitHeight(box.current!);
    markEdges(box.current!);
  }, [box, shape, ownHeight]);

  useEffect(() => {
    const element = box.current!;
    const parent = element.parentElement!;
    let frame = 0;
    // Deferred to the next frame: resizing inside the observer's callback is reported as a loop.
    const sizes = new ResizeObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        if (!ownHeight) fitHeight(element);
        markEdges(element);
      });
    });
    for (const ancestor of ancestorsOf(element)) sizes.observe(ancestor);
    let left = element.scrollLeft;
    const onScroll = () => {
      if (element.scrollLeft !== left) markEdges(element);
      left = element.scrollLeft;
    };
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      // Cards may take the table's place in the same parent.
      for (const edge of ['left', 'right']) parent.removeAttribute(`data-hides-${edge}`);
      element.removeEventListener('scroll', onScroll);
    };
  }, [box, ownHeight]);
}
