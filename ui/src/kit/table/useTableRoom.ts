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

/** The places of a cell's texts and controls, without its empty space. */
function contentOf(cell: HTMLElement): DOMRect[] {
  const text = document.createRange();
  const texts = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT);
  const places = Array.from(cell.querySelectorAll('svg, img, input, button, [role=progressbar]'), element =>
    element.getBoundingClientRect(),
  );
  while (texts.nextNode()) {
    text.selectNodeContents(texts.currentNode);
    places.push(text.getBoundingClientRect());
  }
  return places;
}

/** Whether a column that scrolls is hidden beyond one of these edges, by more than the empty end of its cells. */
function hiddenColumns(box: HTMLElement, heads: HTMLElement[], leftEdge: number, rightEdge: number) {
  const hides = { left: false, right: false };
  const cellsOf = (column: number) => [
    heads[column],
    ...Array.from(box.querySelectorAll<HTMLTableRowElement>(':scope > table > tbody > tr[data-row]'), row => row.cells[column]),
  ];
  heads.forEach((head, column) => {
    if (head.dataset.fixed) return;
    const { left, right } = head.getBoundingClientRect();
    const reaches = (side: 'left' | 'right') =>
      cellsOf(column)
        .flatMap(contentOf)
        .some(place => place.width > 0 && (side === 'left' ? place.left < leftEdge - 1 : Math.min(place.right, right) > rightEdge + 1));
    hides.left ||= right <= leftEdge || (left < leftEdge - 1 && reaches('left'));
    hides.right ||= left >= rightEdge || (right > rightEdge + 1 && reaches('right'));
  });
  return hides;
}

/** Exposes to the styles, on the box's parent, how wide the pinned edges are and which of them hides columns. */
function markEdges(box: HTMLElement) {
  const frame = box.parentElement!;
  const heads = [...box.querySelectorAll<HTMLElement>(':scope > table > thead th')];
  const pinnedWidth = (edge: string) => heads.reduce((sum, head) => sum + (head.dataset.fixed === edge ? head.offsetWidth : 0), 0);
  const right = pinnedWidth('right');
  frame.style.setProperty('--pinned-right', `${right}px`);
  const status = heads.find(head => head.dataset.fixed === 'status');
  const outer = box.getBoundingClientRect();
  const statusIsHeld = status !== undefined && Math.abs(status.getBoundingClientRect().right - (outer.right - right)) <= 2;
  const rightWidth = right + (statusIsHeld ? status.offsetWidth : 0);
  const leftWidth = pinnedWidth('left');
  const scrolls = box.scrollWidth > box.clientWidth + 1;
  const hides = scrolls && hiddenColumns(box, heads, outer.left + 1 + leftWidth, outer.right - 1 - rightWidth);
  frame.style.setProperty('--edge-right', `${rightWidth}px`);
  frame.style.setProperty('--edge-left', `${leftWidth}px`);
  frame.style.setProperty('--bar-height', `${box.offsetHeight - box.clientHeight - 2}px`);
  frame.toggleAttribute('data-hides-left', hides && hides.left);
  frame.toggleAttribute('data-hides-right', hides && hides.right);
}

/** Keeps a table's box fitted to its page, unless it has a height of its own, and its edges marked. `shape` changes with its rows. */
export function useTableRoom(box: RefObject<HTMLElement | null>, shape: string, ownHeight: boolean): void {
  // Changed rows need a new measurement.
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
    // The columns share the width anew when the cells of one of them change, such as the commands of a row.
    for (const head of element.querySelectorAll(':scope > table > thead th')) sizes.observe(head);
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
