import type { Qiwu } from '../../../common/bridge';
import { desktopBridge } from '../kit';

/** The main process as this page reaches it; absent when the page is open in an ordinary browser. */
export const qiwu = desktopBridge as Qiwu | undefined;

/** The bridge keeps some listeners for good: they are registered once for the page and shared by all who ask. */
function share<Heard>(listen: ((callback: (heard: Heard) => void) => void) | undefined) {
  const callbacks = new Set<(heard: Heard) => void>();
  let listening = false;
  return (callback: (heard: Heard) => void): (() => void) => {
    callbacks.add(callback);
    if (!listening) {
      listening = true;
      listen?.(heard => {
        for (const each of [...callbacks]) each(heard);
      });
    }
    return () => callbacks.delete(callback);
  };
}

export const onWindowMaxState = share(qiwu?.onWindowMaxState);
export const onUpdateAvailable = share(qiwu?.onUpdateAvailable);
export const onDeviceStatus = share(qiwu?.onStatus);
