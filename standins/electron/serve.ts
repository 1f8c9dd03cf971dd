import { randomBytes } from 'node:crypto';
import { renameSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, Socket } from 'node:net';
import electron, { app } from 'electron';
import { WebSocketServer } from 'ws';
import { serveControl } from '../desktop/desk/serveControl';
import { dialog } from '../desktop/system/dialogs';
import { shell } from '../desktop/system/shell';
import { control, keepNotificationsAndTrays } from './control';

/** Lets a test use the desktop: serves the control interface and writes its address to this file, in the stand-in's form. */
export function serveTests(note: string) {
  // Questions are answered by the test, and nothing leaves the application.
  Object.assign(electron.dialog, dialog);
  Object.assign(electron.shell, shell);
  keepNotificationsAndTrays();

  const token = randomBytes(16).toString('hex');
  const server = createServer((_request, response) => response.writeHead(404).end());
  new WebSocketServer({ server, path: `/${token}/control` }).on('connection', socket => serveControl(control, socket));
  server.listen(0, '127.0.0.1', () => {
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/${token}/`;
    writeFileSync(`${note}.part`, JSON.stringify({ address, pid: process.pid }), { mode: 0o600 });
    renameSync(`${note}.part`, note);
  });
}

/** Ends the application when the process that started it is gone. */
export function followStarter() {
  if (!process.env.QIWU_DESKTOP_LIFELINE) return;
  delete process.env.QIWU_DESKTOP_LIFELINE; // a restarted application has no such pipe
  // A file stream's blocked read would keep Electron from exiting.
  const lifeline = new Socket({ fd: 3 });
  lifeline.on('close', () => app.exit(1)).on('error', () => {});
  lifeline.resume().unref();
}
