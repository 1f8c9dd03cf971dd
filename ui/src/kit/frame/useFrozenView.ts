import { useEffect, useState } from 'react';
import { desktopBridge } from '../desktopBridge';

/** The screenshot needs a moment on screen before anything may cover it. */
const paintMs = 130;

/**
 * Native pages cover everything that this page draws. While `open`, they are replaced by a screenshot; returns true once that has happened
 * and a dialog can be shown.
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
      // A failed freeze must not block the dialog.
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
