import type { ReactNode } from 'react';

/** Hosts of questions, pickers and previews that are opened by a call: `KitProviders` puts them around the page. */
export function KitOverlays({ children }: { children: ReactNode }) {
  return children;
}
