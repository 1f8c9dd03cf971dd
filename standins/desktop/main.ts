// Loaded before the application's own script (`node --require`), to intercept its `require('electron')`.
import Module from 'node:module';
import { Socket } from 'node:net';
import { app } from './app/app';
import { versions } from './app/versions';
import { showDesk } from './desk/deskServer';
import * as electron from './index';
import { startEarly } from './session/session';

const loader = Module as unknown as { _load(request: string, ...rest: unknown[]): unknown };
const load = loader._load;
loader._load = (request, ...rest) => (request === 'electron' ? electron : load.call(Module, request, ...rest));

Object.defineProperty(process, 'versions', { value: versions, enumerable: true, configurable: true });
Object.assign(process, { type: 'browser' });
app.ownProcess();
// The reader of the output may have exited; reporting that on the same streams would loop forever.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
// If the process that started the application is killed, this pipe closes.
if (app.takeSetting('QIWU_DESKTOP_LIFELINE')) new Socket({ fd: 3 }).on('close', () => process.exit(1)).resume();

// Chromium starts before the application's own work at `ready`, so that both run side by side.
app.once('ready', () => {
  if (app.isEnding) return; // another instance runs, with the same profiles
  startEarly();
  showDesk().catch(error => console.error(`The desktop cannot be shown: ${error.message}`));
});
