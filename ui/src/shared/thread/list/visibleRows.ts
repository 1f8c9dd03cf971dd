import type { ReactNode } from 'react';
import { knownHeight } from './threadScroller';

export interface ConversationEntry {
  key: string;
  /** Changes whenever the row's height may change. */
  version: string;
  /** Pixels, until the row has been measured. */
  estimateSize?: number;
  /** Called again only for another entry object. */
  render(): ReactNode;
}

export const rowHeights = (conversationId: string, entries: ConversationEntry[]) =>
  entries.map(({ key, version, estimateSize }) => knownHeight(conversationId, key, version) ?? estimateSize ?? 160);

/** The index of the row at `offset` pixels below the top of the first row. */
export function rowAt(heights: number[], gap: number, offset: number): number {
  let end = 0;
  const index = heights.findIndex(height => (end += height + gap) > offset);
  return index < 0 ? Math.max(0, heights.length - 1) : index;
}

/** The rows that fill `viewport` pixels starting at `first` (or at the end without it), and the space that the other rows take. */
export function visibleRange(heights: number[], gap: number, first: number | undefined, viewport: number, overscan: number) {
  const room = (from: number, to: number) => heights.slice(from, to).reduce((sum, height) => sum + height + gap, 0);
  const top = first ?? rowAt(heights, gap, room(0, heights.length) - viewport);
  const bottom = rowAt(heights, gap, room(0, top + 1) + viewport);
  const [start, end] = [Math.max(0, top - overscan), Math.min(heights.length, bottom + 1 + overscan)];
  return { start, end, roomAbove: room(0, start), roomBelow: room(end, heights.length) };
}
