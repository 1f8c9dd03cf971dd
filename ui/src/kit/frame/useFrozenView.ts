import { useEffect, useState } from 'react';
import { desktopBridge } from '../layout/desktopBridge';

/** The still image needs a moment on screen before something may cover it. */
const paintMs = 130;

/**
 * Native pages lie above everything that this page draws. While `open`, they are replaced by a still image; true once that has
 * happened and a dialog can be seen.
 */
export function useFrozenView(reason: string, open: boolean): boolean {
  const [frozen, setFrozen] = useState(false);
  useEffect(() => {
    if (!open) return;
    const freeze = desktopBridge?.browser?.setOverlayFrozen;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let closed = false;
    const show = () => {
      if (!closed) setFrozen(true);
    };
    if (!freeze) show();
    else {
      // A freeze that fails must not keep the dialog away.
      const waited = () => {
        if (!closed) timer = setTimeout(show, paintMs);
      };
      Promise.resolve(freeze(true, reason)).then(waited, waited);
    }
    return () => {
      closed = true;
      clearTimeout(timer);
      setFrozen(false);
      if (freeze) Promise.resolve(freeze(false, reason)).catch(() => {});
    };
  }, [open, reason]);
  return open && frozen;
}
