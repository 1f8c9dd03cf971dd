import { ipcRenderer } from 'electron';
import type { PageChannel } from '../common/bridge/contract';

/** The channel from a window's preload script to the main process. */
export const mainProcess: PageChannel = {
  invoke: (channel, ...values) => ipcRenderer.invoke(channel, ...values),
  send: (channel, ...values) => ipcRenderer.send(channel, ...values),
  listen(channel, callback) {
    const listener = (_event: unknown, payload: unknown) => callback(payload);
    ipcRenderer.on(channel, listener);
    return () => ipcRenderer.removeListener(channel, listener);
  },
};
