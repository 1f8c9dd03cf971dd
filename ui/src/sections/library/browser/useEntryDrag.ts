/*
 * Supplies the event handlers that let one entry be dragged onto a folder. `source` goes on the
 * dragged card and records its entry; `target` goes on a folder, checks that entry against the
 * folder's path, highlights the folder and on a drop calls `onMove`. Both have to come from the
 * same hook call, as the entry passes between them through a shared ref.
 */
import { type DragEvent, useRef, useState } from 'react';
import type { KnowledgeFolder } from '../../../api/library';
import { cleanTokens, onDragAbove } from '../../../kit';
import { canMoveInto, type Entry, keyOf } from './position';

const dragType = 'application/x-qiwu-knowledge';

/** Dragging folders and items onto folders. */
export function useEntryDrag(onMove: (entry: Entry, target: KnowledgeFolder) => void) {
  // A ref, since the handlers need the current entry at once and nothing drawn depends on it; the
  // target id is state because it drives the highlight.
  const dragged = useRef<Entry>(undefined);
  const [targetId, setTargetId] = useState<string>();
  function end() {
    dragged.current = undefined;
    setTargetId(undefined);
  }

  return {
    targetId,

    source: (entry: Entry) => ({
      draggable: true,
      onDragStart(event: DragEvent<HTMLElement>) {
        dragged.current = entry;
        // While dragging over a target, browsers reveal the data types but not the data. The type
        // marks the drag as one of these, and the entry itself comes from the ref.
        event.dataTransfer.setData(dragType, keyOf(entry));
        event.dataTransfer.effectAllowed = 'move';
        setKnowledgeDragImage(event);
      },
      onDragEnd: end,
    }),

    /** `trail` holds the folders above the receiving one. */
    target(folder: KnowledgeFolder, trail: KnowledgeFolder[]) {
      // A row that scrolled out of view gets no `dragend`, so the drag's data type confirms that this drag is still active.
      const accepted = (event: DragEvent) =>
        dragged.current && event.dataTransfer.types.includes(dragType) && canMoveInto([dragged.current], [...trail, folder])
          ? dragged.current
          : undefined;
      return {
        ...onDragAbove(event => {
          if (!accepted(event)) return;
          // Elements refuse drops by default; without this call no `drop` event would follow.
          event.preventDefault();
          setTargetId(folder.id);
        }),
        onDragLeave: () => setTargetId(undefined),
        onDrop(event: DragEvent) {
          // Must come before `end()`, which clears the entry that `accepted` reads.
          const entry = accepted(event);
          end();
          if (!entry) return;
          event.preventDefault();
          onMove(entry, folder);
        },
      };
    },
  };
}
export type EntryDrag = ReturnType<typeof useEntryDrag>;

/** Shows a rounded white copy of the card under the pointer. */
function setKnowledgeDragImage({ currentTarget: card, clientX, clientY, dataTransfer }: DragEvent<HTMLElement>) {
  const { left, top, width, height } = card.getBoundingClientRect();
  const copy = card.cloneNode(true) as HTMLElement;
  Object.assign(copy.style, {
    position: 'fixed',
    top: '-10000px',
    left: '-10000px',
    width: `${width}px`,
    height: `${height}px`,
    borderRadius: '20px',
    background: cleanTokens.color.surface,
    boxShadow: cleanTokens.shadow.floating,
    pointerEvents: 'none',
    zIndex: '99999',
  });
  // `setDragImage` needs an element that is in the document, hence the off-screen position. The
  // timeout removes the copy after the handler has returned and the browser has taken its picture.
  document.body.append(copy);
  setTimeout(() => copy.remove());
  // Keeps the pointer at the same spot of the card: with the card's left edge at 100 and the
  // pointer at 130, the offset is 30.
  dataTransfer.setDragImage(copy, Math.max(0, clientX - left), Math.max(0, clientY - top));
}
