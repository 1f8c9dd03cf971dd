import { useSyncExternalStore } from 'react';

interface FloatingPlace {
  left: number;
  top: number;
}

const places = new Map<Element, FloatingPlace>();
const readers = new Set<() => void>();
let current: FloatingPlace[] = [];

/** Reports where a piece floats; without a place it has gone. */
export function setFloatingPlace(piece: Element, place?: FloatingPlace): void {
  const known = places.get(piece);
  if (known?.left === place?.left && known?.top === place?.top) return;
  if (place) places.set(piece, place);
  else places.delete(piece);
  current = [...places.values()];
  for (const read of readers) read();
}

const subscribe = (read: () => void) => {
  readers.add(read);
  return () => void readers.delete(read);
};

/** The left and upper edges of what floats in the right-hand bottom corner, for what can't be covered by it. */
export const useFloatingPlaces = (): FloatingPlace[] => useSyncExternalStore(subscribe, () => current);
