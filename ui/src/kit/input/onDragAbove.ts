import type { DragEvent } from 'react';

type Listener = (event: DragEvent<HTMLElement>) => unknown;

/**
 * For the place that takes a drop: it accepts one with `preventDefault()`. A quick drop follows the first event on the place, or on
 * an element in it, and is lost if that event wasn't accepted.
 */
export const onDragAbove = (listener: Listener): Record<'onDragEnter' | 'onDragOver', Listener> => ({
  onDragEnter: listener,
  onDragOver: listener,
});
