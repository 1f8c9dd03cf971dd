// The script that Electron's own binary is given in tests and by `npm run electron`: completes an older version, serves the tests,
// then starts the application named by the next argument.
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import electron from 'electron';
import { completeOlderVersion } from './olderVersion';
import { followStarter, serveTests } from './serve';

/** The runtime's own start script sets these for an application that isn't packaged. */
const app = electron.app as typeof electron.app & { setVersion(version: string): void; setAppPath(path: string): void };
completeOlderVersion();
app.commandLine.appendSwitch('disable-dev-shm-usage'); // containers have little shared memory
followStarter();
const note = process.env.QIWU_DESKTOP_CONTROL;
if (note) serveTests(note);

const own = process.argv.indexOf(__filename);
const application = process.argv[own + 1];
const manifest = join(application, 'package.json');
if (app.isPackaged) {
  // A package made for a test starts with this script.
  require(join(app.getAppPath(), 'build/main.js'));
} else if (existsSync(manifest)) {
  // As the runtime itself does when it is given a folder.
  const { main, productName, version } = JSON.parse(readFileSync(manifest, 'utf8')) as Record<string, string>;
  app.setVersion(version);
  app.setName(productName);
  app.setAppPath(application);
  require(join(application, main));
} else {
  app.setAppPath(dirname(application));
  require(application);
}
