import { WebSocket } from 'ws';
import type { DeviceMessage } from '../../common/device/messages';
import { SystemAgent } from '../systemNetwork';
import type { DeviceSocket, Log } from './context';

interface ConnectionOptions {
  openSocket?(address: string): DeviceSocket;
  /** Called after the back-off delay that follows a lost connection. */
  reconnect(): void;
  onOpen(): void;
  onMessage(frame: string): void;
  onClose(code: number): void;
  log: Log;
}

const firstDelayMs = 1000;
const maxDelayMs = 30_000;
// Above this many unsent bytes, messages that may be lost are dropped as if the connection were down.
const waitingBytesLimit = 32 * 1024 * 1024;

const openWebSocket = (address: string): DeviceSocket =>
  new WebSocket(address, { handshakeTimeout: 30_000, perMessageDeflate: false, agent: new SystemAgent(address) });

/** The single socket to the server. Task responses are kept until the server acknowledges them, and resent after a reconnect. */
export function createConnection({ openSocket = openWebSocket, reconnect, onOpen, onMessage, onClose, log }: ConnectionOptions) {
  /** The open or opening socket; events from any other socket are ignored. */
  let current: DeviceSocket | undefined;
  let nextDelayMs = firstDelayMs;
  let waiting: NodeJS.Timeout | undefined;
  let kept: { number: number; frame: string }[] = [];
  let lastNumber = 0;
  let silentBeats = 0;
  let awaitsReceipt = false;
  /** An unreachable server is logged only once. */
  let isAway = false;

  const isOpen = () => current?.readyState === WebSocket.OPEN;

  /** An error thrown from a socket's listener would stop its reading permanently, while the socket stays open. */
  function guarded(handle: () => void) {
    try {
      handle();
    } catch (error) {
      log('error', `[bridge] 服务器消息处理失败：${error instanceof Error ? error.message : '未知错误'}`);
    }
  }

  /** A pong acknowledges everything sent before its ping. Only one ping is pending at a time: servers drop clients that send too many. */
  function requestAcknowledgement(socket: DeviceSocket) {
    if (awaitsReceipt || kept.length === 0 || !isOpen()) return;
    awaitsReceipt = true;
    socket.ping(String(lastNumber));
  }

  function waitAndReconnect() {
    clearTimeout(waiting);
    waiting = setTimeout(reconnect, nextDelayMs);
    waiting.unref();
    nextDelayMs = Math.min(nextDelayMs * 2, maxDelayMs);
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
      requestAcknowledgement(socket);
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
      requestAcknowledgement(socket);
    });
    socket.on('close', code => {
      if (socket !== current) return;
      current = undefined;
      if (!isAway) log('info', `[bridge] 与服务器的连接已断开（${code}）`);
      isAway = true;
      if (code !== 4001) waitAndReconnect();
      guarded(() => onClose(code));
    });
    // A discarded socket can still emit an error, which would be uncaught without a listener.
    socket.on('error', error => {
      if (socket !== current) return;
      if (!isAway) log('warn', `[bridge] 服务器连接出错：${error.message}`);
      socket.close();
    });
  }

  /** Sends the message if the socket is open, and drops it otherwise. */
  function send(message: DeviceMessage): boolean {
    if (!current || !isOpen() || current.bufferedAmount > waitingBytesLimit) return false;
    current.send(JSON.stringify(message));
    return true;
  }

  /** Sends the message now or after a reconnect, and resends it until a later ping is acknowledged. */
  function deliver(message: DeviceMessage) {
    const frame = JSON.stringify(message);
    kept.push({ number: ++lastNumber, frame });
    if (!current || !isOpen()) return;
    current.send(frame);
    requestAcknowledgement(current);
  }

  return {
    isOpen,
    open,
    send,
    deliver,
    /** Drops the unacknowledged messages, which belong to an account that has signed out. */
    forgetKept() {
      kept = [];
    },
    resetDelay() {
      nextDelayMs = firstDelayMs;
    },
    /** Sends a heartbeat, and closes the connection if the server has been silent for a minute. */
    beat() {
      if (!current || !isOpen()) return;
      if (silentBeats >= 2 && current.bufferedAmount === 0) return current.terminate();
      silentBeats++;
      send({ type: 'heartbeat' });
      current.ping(String(lastNumber));
    },
    /** Discards the socket first, so that its close event is ignored. */
    disconnect() {
      clearTimeout(waiting);
      const socket = current;
      current = undefined;
      try {
        socket?.close(4000, 'unbind');
      } catch {
        // the socket is already closed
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
