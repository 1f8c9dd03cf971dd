// `npm run electron`: like `npm start`, with native windows of the Electron that the tests use. Without a screen they are on a display of
// their own, whose name is printed.

import { startWindowDisplay } from './display.mjs';
import { setUp } from './setup.mjs';

setUp();
const { prepareTestElectron } = await import('./testElectron.mjs');
const { binary, reason } = prepareTestElectron();
if (!binary) {
  console.error(reason);
  process.exit(1);
}
process.env.QIWU_DESKTOP = 'electron';
process.env.QIWU_TEST_ELECTRON = binary;
if (process.platform === 'linux' && !process.env.DISPLAY) {
  const { name } = await startWindowDisplay();
  process.env.DISPLAY = name;
  console.log(`Display   ${name}`);
}
await import('./start.mjs');
