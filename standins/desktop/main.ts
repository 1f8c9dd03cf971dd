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
setImmediate(() => {
  if (electron.app.isEnding) return; // another instance runs, with the same profiles
  startEarly();
  showDesk().catch(error => console.error(`The desktop cannot be shown: ${error.message}`));
});
