/*
 * Keeps a WebSocket to the main process and opens a new one after each close. Text frames carry
 * JSON messages and binary frames carry page pictures; both go to the listener, while send writes
 * JSON the other way.
 */
import type { FromViewer, ToViewer } from '../../desk/deskMessages';

/** The connection to the main process. */
export interface Link {
  send(message: FromViewer): void;
}
interface LinkListener {
  message(message: ToViewer): void;
  picture(page: number, jpeg: Blob): void;
  /** Called when the application has exited or restarted. */
  state(open: boolean): void;
}

export function connect(listener: LinkListener): Link {
  // Replaced on each reconnection; send reads it anew, so a Link stays valid.
  let socket: WebSocket;
  const open = () => {
    // Only the prefix changes, so https becomes wss.
    socket = new WebSocket(new URL('view', location.href.replace(/^http/, 'ws')));
    socket.binaryType = 'arraybuffer';
    socket.onopen = () => listener.state(true);
    socket.onclose = () => {
      listener.state(false);
      // A failed attempt also ends in a close event, so attempts go on until one succeeds.
      setTimeout(open, 1000);
    };
    socket.onmessage = ({ data }) => {
      if (typeof data === 'string') return listener.message(JSON.parse(data));
      // The first four bytes are the page's number, little-endian; the JPEG follows.
      const page = new DataView(data as ArrayBuffer).getUint32(0, true);
      listener.picture(page, new Blob([(data as ArrayBuffer).slice(4)], { type: 'image/jpeg' }));
    };
  };
  open();
  return {
    send: message => {
      // Messages sent while the connection is down are dropped, not queued.
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
    },
  };
}
