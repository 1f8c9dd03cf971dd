/*
 * Gives everything inside it one shared image viewer, opened and closed through a context. Each
 * request gets its own id and resource session; replacing or closing a preview disposes the
 * session before it. The element that had the focus at the first opening gets it back on closing.
 */
import { createContext, type ReactNode, useContext, useMemo, useRef, useState } from 'react';
import { ImagePreviewDialog } from './ImagePreviewDialog';
import { type PreviewImage, PreviewResourceSession } from './previewSession';

export interface ImagePreviewRequest {
  images: PreviewImage[];
  initialIndex?: number;
  /** `screenshot`: a light, framed dialog for product pictures, with paging only. */
  presentation?: 'screenshot' | 'fullscreen';
  swipeNavigation?: boolean;
}
interface ImagePreview {
  openImagePreview(request: ImagePreviewRequest): void;
  closeImagePreview(): void;
}

/**
 * Without a provider above, both calls do nothing.
 */
const Context = createContext<ImagePreview>({ openImagePreview: () => {}, closeImagePreview: () => {} });
export const useImagePreview = (): ImagePreview => useContext(Context);

interface Open {
  id: number;
  request: ImagePreviewRequest;
  session: PreviewResourceSession;
}

/** The one image viewer for everything inside. */
export function ImagePreviewProvider({ children }: { children: ReactNode }) {
  const [open, setOpen] = useState<Open>();
  // Mirrors the state, so that the functions below can read the open preview and still stay the
  // same for the provider's lifetime.
  const current = useRef<Open>(undefined);
  const opener = useRef<HTMLElement>(undefined);
  const lastId = useRef(0);

  const preview = useMemo<ImagePreview>(() => {
    const show = (next: Open | undefined) => {
      current.current?.session.dispose();
      current.current = next;
      setOpen(next);
    };
    return {
      openImagePreview(request) {
        // An empty request is ignored and leaves an open preview as it is.
        if (!request?.images?.length) return;
        // A request that replaces another still returns the focus to the first one's opener.
        if (!current.current) opener.current = document.activeElement instanceof HTMLElement ? document.activeElement : undefined;
        // The new id serves as the dialog's key, so a replacement starts with fresh index, zoom
        // and loading state.
        show({ id: ++lastId.current, request, session: new PreviewResourceSession() });
      },
      closeImagePreview() {
        if (!current.current) return;
        show(undefined);
        const back = opener.current;
        opener.current = undefined;
        // Deferred, because an open dialog holds the focus within itself and would take it back.
        setTimeout(() => back?.focus());
      },
    };
  }, []);

  return (
    <Context.Provider value={preview}>
      {children}
      {open && <ImagePreviewDialog key={open.id} {...open.request} session={open.session} onClose={preview.closeImagePreview} />}
    </Context.Provider>
  );
}
