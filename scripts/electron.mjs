// `npm run electron`: like `npm start`, with native windows of the Electron that the tests use. Without a screen they are on a display of
// their own, whose name is printed.

import { electronBinary } from './desktop.mjs';
import { startWindowDisplay } from './display.mjs';
import { setUp } from './setup.mjs';

setUp();
process.env.QIWU_DESKTOP = 'electron';
process.env.QIWU_TEST_ELECTRON = electronBinary();
if (!process.env.DISPLAY) {
  const { name } = await startWindowDisplay();
  process.env.DISPLAY = name;
  console.log(`Display   ${name}`);
}
await import('./start.mjs');
