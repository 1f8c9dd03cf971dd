/*
 * Connects one browser's socket with the desktop. Incoming JSON messages are dispatched to the
 * windows, trays, dialogs and input functions, and replies go back over the same socket. Pictures
 * travel as binary messages, with at most one per page under way: the browser reports each drawn
 * picture, which releases the newest one held back. Messages can name a page, window or tray that
 * has gone meanwhile; the lookups then find nothing and the message has no effect.
 */
import { mkdir } from 'node:fs/promises';
import type { WebSocket } from 'ws';
import { WebContents } from '../page/webContents';
import { answerDialog } from '../system/dialogs';
import { allTrays, shownNotifications } from '../system/tray';
import { BrowserWindow } from '../window/browserWindow';
import { setScreenSize } from '../window/display';
import type { Watcher } from './casting';
import type { FromViewer, MouseMessage, ToViewer } from './deskMessages';
import { listFolder } from './folders';
import { chooseOption, cursorOver, dropFiles, moveMouse, paste, typeKey, writeText } from './hand';

/** One browser in which a user views and operates the desktop. */
export class Viewer implements Watcher {
  /** Pages whose last picture is not yet drawn, with the newest picture received meanwhile. */
  readonly #drawing = new Map<number, Buffer | undefined>();

  constructor(private readonly socket: WebSocket) {
    socket.on('message', data => {
      // Messages aren't awaited one after another, so a slow one doesn't hold up the next. Without
      // the catch, a failed one would be an unhandled rejection.
      this.#receive(JSON.parse(String(data))).catch(error => console.error(error));
    });
  }

  send(message: ToViewer) {
    this.socket.send(JSON.stringify(message));
  }

  /** While the viewer is still drawing, only a page's newest picture is queued. */
  picture(page: number, jpeg: Buffer) {
    // If A is being drawn while B and C arrive, C overwrites B, and C alone follows A.
    if (this.#drawing.has(page)) return void this.#drawing.set(page, jpeg);
    this.#drawing.set(page, undefined);
    // Four little-endian bytes with the page's id precede the JPEG; page 258 is sent as 2, 1, 0,
    // 0.
    const head = Buffer.alloc(4);
    head.writeUInt32LE(page);
    this.socket.send(Buffer.concat([head, jpeg]));
  }

  async #receive(message: FromViewer) {
    switch (message.do) {
      case 'drawn': {
        const next = this.#drawing.get(message.page);
        // The entry must go before picture is called, which would otherwise take the page as still
        // drawing and hold the picture back forever.
        this.#drawing.delete(message.page);
        if (next) this.picture(message.page, next);
        return;
      }
      case 'room':
        return setScreenSize(message);
      case 'mouse':
        return this.#mouse(message);
      case 'key':
        return typeKey(message);
      case 'compose':
        return writeText(message.text, true);
      case 'write':
        return writeText(message.text, false);
      case 'paste':
        return paste(message.text, message.picture);
      case 'drop': {
        const page = WebContents.fromId(message.page);
        return page && dropFiles(page, message, message.files);
      }
      case 'window': {
        const window = BrowserWindow.fromId(message.window);
        if (message.action === 'focus') return window?.isMinimized() ? window.restore() : window?.show();
        if (message.action === 'minimize') return window?.minimize();
        if (message.action === 'close') return window?.close();
        // What remains is the maximize action, which toggles.
        return window?.isMaximized() ? window.unmaximize() : window?.maximize();
      }
      case 'place':
        return BrowserWindow.fromId(message.window)?.setBounds(message.bounds);
      case 'tray':
        return allTrays()[message.tray]?.press(message.kind);
      case 'trayMenu':
        return allTrays()[message.tray]?.choose(message.label);
      case 'balloon':
        return allTrays()[message.tray]?.removeBalloon();
      case 'notification': {
        const notification = shownNotifications()[message.at];
        return message.open ? notification?.press() : notification?.close();
      }
      case 'answer':
        return answerDialog(message.dialog, message);
      case 'choice': {
        const page = WebContents.fromId(message.page);
        return page && chooseOption(page, message.steps);
      }
      case 'list':
        return this.send({ do: 'folder', listing: await listFolder(message.path) });
      case 'makeFolder':
        // mkdir isn't recursive, so an existing folder or a missing parent rejects. That is
        // logged, and no listing is sent.
        await mkdir(message.path);
        return this.send({ do: 'folder', listing: await listFolder(message.path) });
    }
  }

  async #mouse(mouse: MouseMessage) {
    const page = WebContents.fromId(mouse.page);
    const window = BrowserWindow.fromId(mouse.window);
    if (!page || !window) return;
    // A press in a drag region comes back as drag without having reached the page, and the browser
    // is told to move the window. A press on a drop-down list does reach the page, and its options
    // are sent for the browser to show.
    const { drag, select } = await moveMouse(window, page, mouse);
    if (drag) this.send({ do: 'drag', window: window.id });
    if (select) this.send({ do: 'choose', page: page.id, ...select });
    // Queried for moves only. The throttle in cursorOver is shared by all viewers; a skipped or
    // failed query gives undefined, and no message is sent.
    const cursor = mouse.kind === 'move' && (await cursorOver(page, mouse));
    if (cursor) this.send({ do: 'cursor', page: page.id, cursor });
  }
}
