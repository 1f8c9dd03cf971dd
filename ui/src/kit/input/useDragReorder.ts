import { type DragEvent, type HTMLAttributes, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { DropPlace } from './moveKey';
import { onDragAbove } from './onDragAbove';

type Attributes = HTMLAttributes<HTMLElement> & { [marker: `data-${string}`]: string | undefined };

interface Reorder {
  dragged?: string;
  /** Where a drop would land now; the item draws it. */
  mark?: { key: string; place: DropPlace };
  item(key: string): Attributes;
  handle(key: string): Attributes;
}

/**
 * Reordering by dragging a handle, or with Alt and an arrow key on it. `type` keeps lists apart; with `halves` a
 * drop lands before or after the item under the pointer, without it on the item.
 */
export function useDragReorder({
  type,
  onDrop,
  halves = false,
  accepts = () => true,
  imageOf,
}: {
  type: string;
  onDrop(dragged: string, target: string, place: DropPlace): void;
  /** For all targets, or only for some: a folder among sortable entries takes a drop as a whole. */
  halves?: boolean | ((target: string) => boolean);
  accepts?(dragged: string, target: string): boolean;
  imageOf?(item: HTMLElement): HTMLElement;
}): Reorder {
  const [dragged, setDragged] = useState<string>();
  const [mark, setMark] = useState<{ key: string; place: DropPlace }>();
  /** Known from the first event on: a quick drag can end before `dragged` is drawn. */
  const dragging = useRef<{ key: string; element: HTMLElement }>(undefined);
  const refocus = useRef<string>(undefined);

  const end = () => {
    dragging.current = undefined;
    setDragged(undefined);
    setMark(undefined);
  };

  // A dragged item removed from the page fires no `dragend`; the next pointer move shows that the drag is over.
  useEffect(() => {
    if (dragged === undefined) return;
    window.addEventListener('dragend', end);
    window.addEventListener('pointermove', end);
    return () => {
      window.removeEventListener('dragend', end);
      window.removeEventListener('pointermove', end);
    };
  }, [dragged]);

  // Moving an element in the DOM removes its focus.
  useEffect(() => {
    if (refocus.current === undefined) return;
    document.querySelector<HTMLElement>(`[data-drag-handle="${CSS.escape(`${type}:${refocus.current}`)}"]`)?.focus();
    refocus.current = undefined;
  });

  const hasHalves = (key: string) => (typeof halves === 'function' ? halves(key) : halves);
  const placeFor = (event: DragEvent<HTMLElement>, key: string): DropPlace => {
    if (!hasHalves(key)) return 'there';
    const { top, height } = event.currentTarget.getBoundingClientRect();
    return event.clientY >= top + height / 2 ? 'after' : 'before';
  };
  /** The key of the dragged item, if the item under the pointer takes it. */
  const takenBy = ({ currentTarget }: DragEvent<HTMLElement>, key: string) => {
    const { current: drag } = dragging;
    return drag && drag.key !== key && !drag.element.contains(currentTarget) && accepts(drag.key, key) ? drag.key : undefined;
  };

  function hover(event: DragEvent<HTMLElement>, key: string) {
    if (!event.dataTransfer.types.includes(type.toLowerCase())) return;
    event.stopPropagation();
    if (takenBy(event, key) === undefined) return setMark(undefined);
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
    const place = placeFor(event, key);
    setMark(old => (old?.key === key && old.place === place ? old : { key, place }));
  }

  function moveByKey(event: KeyboardEvent<HTMLElement>, key: string) {
    const step = event.altKey ? { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }[event.key] : undefined;
    const own = event.currentTarget.closest<HTMLElement>('[data-drag-item]');
    if (!step || !own) return;
    event.preventDefault();
    event.stopPropagation();
    const target = keysBeside(own, type, step).find(other => accepts(key, other));
    if (target === undefined) return;
    refocus.current = key;
    onDrop(key, target, hasHalves(target) ? (step > 0 ? 'after' : 'before') : 'there');
  }

  return {
    dragged,
    mark,
    item: key => ({
      'data-drag-item': `${type}:${key}`,
      ...onDragAbove(event => hover(event, key)),
      onDragLeave: event => {
        if (event.currentTarget.contains(event.relatedTarget as Node | null)) return;
        setMark(old => (old?.key === key ? undefined : old));
      },
      onDrop: event => {
        if (!event.dataTransfer.types.includes(type.toLowerCase())) return;
        event.stopPropagation();
        event.preventDefault();
        const taken = takenBy(event, key);
        if (taken !== undefined) onDrop(taken, key, placeFor(event, key));
        end();
      },
    }),
    handle: key => ({
      draggable: true,
      tabIndex: 0,
      role: 'button',
      'aria-keyshortcuts': 'Alt+ArrowUp Alt+ArrowDown',
      'data-drag-handle': `${type}:${key}`,
      onDragStart: event => {
        const item = event.currentTarget.closest<HTMLElement>('[data-drag-item]') ?? event.currentTarget;
        event.stopPropagation();
        event.dataTransfer.setData(type, key);
        event.dataTransfer.effectAllowed = 'move';
        const { left, top } = item.getBoundingClientRect();
        event.dataTransfer.setDragImage(imageOf?.(item) ?? item, Math.max(0, event.clientX - left), Math.max(0, event.clientY - top));
        dragging.current = { key, element: item };
        // Re-rendering the item while the browser captures its drag image would end the drag.
        setTimeout(() => setDragged(dragging.current?.key));
      },
      onDragEnd: end,
      onKeyDown: event => moveByKey(event, key),
    }),
  };
}

/** The keys of the items that follow one on its own level, the nearest first; with a negative step, of those before it. */
function keysBeside(own: HTMLElement, type: string, step: number): string[] {
  const parentOf = (item: HTMLElement) => item.parentElement?.closest('[data-drag-item]') ?? null;
  const all = document.querySelectorAll<HTMLElement>(`[data-drag-item^="${CSS.escape(`${type}:`)}"]`);
  const items = [...all].filter(item => parentOf(item) === parentOf(own));
  const place = items.indexOf(own);
  const beside = step > 0 ? items.slice(place + 1) : items.slice(0, place).reverse();
  return beside.map(item => item.dataset.dragItem!.slice(type.length + 1));
}
