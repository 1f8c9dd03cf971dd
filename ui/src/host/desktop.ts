import type { Qiwu } from '../../../common/bridge';
import { desktopBridge } from '../kit';

/** The bridge to the main process; undefined when the page is open in an ordinary browser. */
export const qiwu = desktopBridge as Qiwu | undefined;

/** Some bridge listeners can't be removed, so each is registered once per page and shared by all subscribers. */
function share<Payload>(listen: ((callback: (payload: Payload) => void) => void) | undefined) {
  const callbacks = new Set<(payload: Payload) => void>();
  let listening = false;
  return (callback: (payload: Payload) => void): (() => void) => {
    callbacks.add(callback);
    if (!listening) {
      listening = true;
      listen?.(payload => {
        for (const each of [...callbacks]) each(payload);
      });
    }
    return () => callbacks.delete(callback);
  };
}

export const onWindowMaxState = share(qiwu?.onWindowMaxState);
export const onUpdateAvailable = share(qiwu?.onUpdateAvailable);
export const onDeviceStatus = share(qiwu?.onStatus);
