import { useSyncExternalStore } from 'react';

interface ToastPlace {
  left: number;
  top: number;
}

let place: ToastPlace | undefined;
const readers = new Set<() => void>();

export function setToastPlace(next: ToastPlace | undefined): void {
  place = next;
  for (const read of readers) read();
}

const subscribe = (read: () => void) => {
  readers.add(read);
  return () => void readers.delete(read);
};

/** The left and upper edge of the toast on screen, for what can't be covered by it. */
export const useToastPlace = (): ToastPlace | undefined => useSyncExternalStore(subscribe, () => place);
