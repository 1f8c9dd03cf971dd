/*
 * Takes the messages that preload scripts send and passes them to the application. A `send`
 * message is emitted synchronously, first on the sending page and then here; any other is a
 * request, which the channel's single handler answers asynchronously. The request's id travels
 * back with the result or the failure, so that the page can match them.
 */
import { EventEmitter } from 'node:events';
import type { IpcMainInvokeEvent } from 'electron';
import type { WebFrame } from './frames';
import type { WebContents } from './webContents';
import { decode } from './wire';

/**
 * The `never[]` parameters let handlers with any parameter types be registered under strict type
 * checks.
 */
type Handler = (event: IpcMainInvokeEvent, ...values: never[]) => unknown;

/** Electron's `ipcMain`: listeners for messages, and one handler per `invoke` channel. */
class IpcMain extends EventEmitter {
  readonly #handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler) {
    // A second handler is refused, not swapped in; call `removeHandler` first to replace one.
    if (this.#handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    this.#handlers.set(channel, handler);
  }
  removeHandler(channel: string) {
    this.#handlers.delete(channel);
  }

  /** Receives a message from a preload script. Listeners are called synchronously, to keep the messages in order. */
  receive(text: string, sender: WebContents, senderFrame: WebFrame) {
    // Only the first space separates the kind from the payload, so the payload may contain spaces.
    const space = text.indexOf(' ');
    const message = decode(text.slice(space + 1)) as unknown[];
    const event = {
      type: 'frame',
      sender,
      senderFrame,
      frameId: senderFrame.routingId,
      processId: senderFrame.processId,
      ports: [],
      returnValue: undefined,
      reply: (channel: string, ...values: unknown[]) => senderFrame.send(channel, ...values),
      preventDefault() {},
      defaultPrevented: false,
    } as unknown as IpcMainInvokeEvent;
    if (text.startsWith('send ')) {
      const [channel, ...values] = message as [string, ...unknown[]];
      sender.emit('ipc-message', event, channel, ...values);
      this.emit(channel, event, ...values);
      return;
    }
    const [id, channel, ...values] = message as [number, string, ...never[]];
    // Not awaited, so a slow handler doesn't hold up later messages.
    void this.#answer(event, senderFrame, id, channel, values);
  }

  async #answer(event: IpcMainInvokeEvent, frame: WebFrame, id: number, channel: string, values: never[]) {
    // The response is only for the requesting document; a later document doesn't know the request.
    const { loaderId } = frame;
    const answer = (message: unknown[]) => {
      if (frame.loaderId === loaderId) frame.webContents.frames.deliver(frame, message);
    };
    try {
      const handler = this.#handlers.get(channel);
      // Thrown inside the `try`, so a missing handler reaches the page as a failed request.
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      answer(['answer', id, await handler(event, ...values)]);
    } catch (error) {
      // The error is turned into text: the page gets its name and message, but no stack.
      answer(['failure', id, `Error invoking remote method '${channel}': ${error}`]);
    }
  }
}

export const ipcMain = new IpcMain();
