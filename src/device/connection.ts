import { WebSocket } from 'ws';
import type { DeviceMessage } from '../../common/device/messages';
import type { Log } from './context';

export type DeviceSocket = Pick<WebSocket, 'readyState' | 'bufferedAmount' | 'send' | 'ping' | 'close' | 'terminate' | 'on'>;

interface ConnectionOptions {
  openSocket?(address: string): DeviceSocket;
  /** Called when a wait after a lost connection is over. */
  reconnect(): void;
  onOpen(): void;
  onMessage(frame: string): void;
  onClose(code: number): void;
  log: Log;
}

const firstDelayMs = 1000;
const longestDelayMs = 30_000;
// A connection that takes nothing any more counts as down for what may be lost.
const waitingBytesLimit = 32 * 1024 * 1024;

const openWebSocket = (address: string): DeviceSocket => new WebSocket(address, { handshakeTimeout: 30_000, perMessageDeflate: false });

/** The one socket to the server. Answers to tasks are kept until the server has them, and sent again on the next socket. */
export function createConnection({ openSocket = openWebSocket, reconnect, onOpen, onMessage, onClose, log }: ConnectionOptions) {
  /** Open or opening; events of any other socket change nothing. */
  let current: DeviceSocket | undefined;
  let nextDelayMs = firstDelayMs;
  let waiting: NodeJS.Timeout | undefined;
  let kept: { number: number; frame: string }[] = [];
  let lastNumber = 0;
  let silentBeats = 0;
  let awaitsReceipt = false;
  /** A server that stays away is told once. */
  let isAway = false;

  const isOpen = () => current?.readyState === WebSocket.OPEN;

  /** An error that left a socket's listener would end its reading for good, while the socket stays open. */
  function guarded(handle: () => void) {
    try {
      handle();
    } catch (error) {
      log('error', `[bridge] 服务器消息处理失败：${error instanceof Error ? error.message : '未知错误'}`);
    }
  }

  /** The answer to a ping confirms all that was sent before it. One at a time: servers drop a client that floods them with pings. */
  function askForReceipt(socket: DeviceSocket) {
    if (awaitsReceipt || kept.length === 0 || !isOpen()) return;
    awaitsReceipt = true;
    socket.ping(String(lastNumber));
  }

  function waitAndReconnect() {
    clearTimeout(waiting);
    waiting = setTimeout(reconnect, nextDelayMs);
    waiting.unref();
    nextDelayMs = Math.min(nextDelayMs * 2, longestDelayMs);
  }

  function open(address: string) {
    if (current) return;
    let socket: DeviceSocket;
    try {
      socket = openSocket(address);
    } catch {
      log('warn', '[bridge] 无法建立服务器连接'); // the error's text would show the address with its token
      return waitAndReconnect();
    }
    current = socket;
    socket.on('open', () => {
      if (socket !== current) return;
      nextDelayMs = firstDelayMs;
      silentBeats = 0;
      awaitsReceipt = false;
      isAway = false;
      log('info', '[bridge] 已连接服务器');
      guarded(onOpen);
      for (const { frame } of kept) socket.send(frame);
      askForReceipt(socket);
    });
    socket.on('message', data => {
      if (socket === current) guarded(() => onMessage(String(data)));
    });
    socket.on('pong', data => {
      if (socket !== current) return;
      silentBeats = 0;
      const reached = Number(String(data));
      kept = kept.filter(({ number }) => number > reached);
      awaitsReceipt = false;
      askForReceipt(socket);
    });
    socket.on('close', code => {
      if (socket !== current) return;
      current = undefined;
      if (!isAway) log('info', `[bridge] 与服务器的连接已断开（${code}）`);
      isAway = true;
      if (code !== 4001) waitAndReconnect();
      guarded(() => onClose(code));
    });
    // Also a forgotten socket can fail; its error must find a listener.
    socket.on('error', error => {
      if (socket !== current) return;
      if (!isAway) log('warn', `[bridge] 服务器连接出错：${error.message}`);
      socket.close();
    });
  }

  /** Goes out only while the socket is open; otherwise it is lost. */
  function send(message: DeviceMessage): boolean {
    if (!current || !isOpen() || current.bufferedAmount > waitingBytesLimit) return false;
    current.send(JSON.stringify(message));
    return true;
  }

  /** Goes out now or on the next socket, and again until the server has answered a ping sent after it. */
  function deliver(message: DeviceMessage) {
    const frame = JSON.stringify(message);
    kept.push({ number: ++lastNumber, frame });
    if (!current || !isOpen()) return;
    current.send(frame);
    askForReceipt(current);
  }

  return {
    isOpen,
    open,
    send,
    deliver,
    /** Drops what is kept for the server: it belongs to an account that has left. */
    forgetKept() {
      kept = [];
    },
    resetDelay() {
      nextDelayMs = firstDelayMs;
    },
    /** Says that the computer is alive, and gives up a connection whose other end has been silent for a minute. */
    beat() {
      if (!current || !isOpen()) return;
      if (silentBeats >= 2 && current.bufferedAmount === 0) return current.terminate();
      silentBeats++;
      send({ type: 'heartbeat' });
      current.ping(String(lastNumber));
    },
    /** Forgets the socket first, so that its own close changes nothing. */
    disconnect() {
      clearTimeout(waiting);
      const socket = current;
      current = undefined;
      try {
        socket?.close(4000, 'unbind');
      } catch {
        // a socket that can't be closed any more is closed
      }
    },
    dispose() {
      clearTimeout(waiting);
      const socket = current;
      current = undefined;
      socket?.terminate();
    },
  };
}
export type Connection = ReturnType<typeof createConnection>;
