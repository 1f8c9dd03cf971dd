import { existsSync } from 'node:fs';
import type { Shell } from 'electron';

/** Something that leaves the application: an address for the system's browser, a file for its program. */
export interface Opened {
  kind: 'address' | 'path' | 'folder';
  target: string;
}
const listeners = new Set<(opened: Opened) => void>();
const history: Opened[] = [];

/** Everything handed to the system so far. */
export const openedOutside = (): readonly Opened[] => history;
export function onOpened(listener: (opened: Opened) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
function hand(opened: Opened) {
  history.push(opened);
  for (const listener of listeners) listener(opened);
}

export const shell = {
  async openExternal(url) {
    hand({ kind: 'address', target: url });
  },
  async openPath(path) {
    if (!existsSync(path)) return `Failed to open: ${path}`;
    hand({ kind: 'path', target: path });
    return '';
  },
  showItemInFolder(path) {
    hand({ kind: 'folder', target: path });
  },
} satisfies Partial<Shell>;
