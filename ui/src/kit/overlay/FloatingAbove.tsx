import Popper, { type PopperProps } from '@mui/material/Popper';
import { type ReactNode, useEffect, useRef } from 'react';
import { useOverlayHome } from './OverlayHome';

/** Keeps a piece directly above an element and over all dialogs. It is hidden with the part of the page that it belongs to. */
export function FloatingAbove({ anchor, children }: { anchor: HTMLElement; children: ReactNode }) {
  const home = useOverlayHome();
  const popper: PopperProps['popperRef'] = useRef(null);
  // While its part of the page is hidden, the anchor has no place; it gets its size back when the part is shown again.
  useEffect(() => {
    const observer = new ResizeObserver(() => void popper.current?.update());
    observer.observe(anchor);
    return () => observer.disconnect();
  }, [anchor]);
  return (
    <Popper open popperRef={popper} anchorEl={anchor} container={home} placement="top-start" sx={{ zIndex: 'snackbar' }}>
      {children}
    </Popper>
  );
}
