import { ipcMain } from 'electron';
import { createIpc } from '../ipc';

/** The application's IPC channels, with handlers that a test can also call directly. */
export function createTestIpc(log: (level: string, message: string) => void = () => {}) {
  const handlers = new Map<string, (event: object, ...sent: unknown[]) => unknown>();
  const ipc = createIpc({
    ipcMain: {
      handle(channel, handler) {
        handlers.set(channel, handler as never);
        ipcMain.handle(channel, handler);
      },
      on: (channel, listener) => ipcMain.on(channel, listener),
    } as typeof ipcMain,
    log,
  });
  return { ipc, handlers };
}
