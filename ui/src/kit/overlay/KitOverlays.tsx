import type { ReactNode } from 'react';
import { ImagePreviewProvider } from '../files/ImagePreviewProvider';
import { QuestionHost } from './questions';

/** Hosts for dialogs and previews that are opened by a function call; `KitProviders` puts them around the page. */
export function KitOverlays({ children }: { children: ReactNode }) {
  return (
    <ImagePreviewProvider>
      {children}
      <QuestionHost />
    </ImagePreviewProvider>
  );
}
