/*
 * Drives the real createIpc with a fake ipcMain that only stores what is registered. Tests then
 * call the stored handlers and listeners directly, giving a fake page as the event, so sender and
 * frame address can be varied to see how a message is received.
 */
import { EventEmitter } from 'node:events';
import type { IpcMain, WebContents } from 'electron';
import { vi } from 'vitest';
import { createIpc } from '../../src/ipc';

export const ownPage = 'file:///app/ui/index.html';

/** A fake page for `createTestIpc`; `sender.send` records the messages pushed to it. */
export function testPage(url = ownPage, parent: object | null = null) {
  // As an emitter, the fake contents let a test raise the events of a real page by hand.
  const contents = Object.assign(new EventEmitter(), { isDestroyed: () => false, send: vi.fn(), setWindowOpenHandler: vi.fn() });
  return { sender: contents as unknown as WebContents & typeof contents, senderFrame: { url, origin: new URL(url).origin, parent } };
}

/** The main process's IPC without a desktop: `ask` and `tell` send messages as a page, by default the main window's. */
export function createTestIpc() {
  const handlers = new Map<string, (event: object, ...sent: unknown[]) => unknown>();
  const listeners = new EventEmitter();
  const openLink = vi.fn();
  const openMail = vi.fn();
  const ipcMain = {
    handle: (channel: string, handler: (event: object) => unknown) => void handlers.set(channel, handler),
    on: (channel: string, listener: (event: object) => void) => listeners.on(channel, listener),
  } as unknown as IpcMain;
  const ipc = createIpc({ ipcMain, log: () => {}, openLink, openMail });
  const main = testPage();
  // Admits the main page under its own address first, so ask works without further setup.
  ipc.admit(main.sender, 'main', [ownPage]);
  return {
    ipc,
    openLink,
    openMail,
    main,
    async ask(method: { channel: string }, ...sent: unknown[]) {
      // A channel without a handler gives undefined, and a handler that throws becomes a
      // rejection, because the method is async.
      return handlers.get(method.channel)?.(main, ...sent);
    },
    async askFrom(page: object, method: { channel: string }, ...sent: unknown[]) {
      return handlers.get(method.channel)?.(page, ...sent);
    },
    // Listeners run before this returns, and the result tells whether there were any.
    sendFrom: (page: object, method: { channel: string }, ...sent: unknown[]) => listeners.emit(method.channel, page, ...sent),
  };
}
