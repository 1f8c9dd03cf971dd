// Loaded before the application's own script (`node --require`): answers its `require('electron')`.
import Module from 'node:module';
import { versions } from './app/versions';
import { showDesk } from './desk/deskServer';
import * as electron from './index';
import { startEarly } from './session/session';

const loader = Module as unknown as { _load(request: string, ...rest: unknown[]): unknown };
const load = loader._load;
loader._load = (request, ...rest) => (request === 'electron' ? electron : load.call(Module, request, ...rest));

Object.defineProperty(process, 'versions', { value: versions, enumerable: true, configurable: true });
Object.assign(process, { type: 'browser' });
electron.app.ownProcess();
// Whoever read the output may be gone; complaining about that on the same streams would never end.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
// A test that is killed takes its application along: the pipe to it closes.
if (process.env.QIWU_DESKTOP_LIFELINE) process.stdin.on('end', () => process.exit(1)).resume();

setImmediate(() => {
  if (electron.app.isEnding) return; // another instance runs, with the same profiles
  startEarly();
  showDesk().catch(error => console.error(`The desktop cannot be shown: ${error.message}`));
});
