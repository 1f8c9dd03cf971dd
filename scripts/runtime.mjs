// How the built application is started: with Electron's own binary where it is installed, else on the stand-in desktop.
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { root } from './setup.mjs';

/** Electron's binary; undefined where only the package without it could be installed. */
function electronBinary() {
  const folder = join(root, 'node_modules/electron');
  const name = join(folder, 'path.txt');
  const path = existsSync(name) && join(folder, 'dist', readFileSync(name, 'utf8').trim());
  return path && existsSync(path) ? path : undefined;
}

/** Stand-ins for the sidecars, where the real ones were not prepared. */
const sidecars = () =>
  existsSync(join(root, 'bin'))
    ? {}
    : {
        QIWU_WORKFLOW_PYTHON_BIN: join(root, 'standins/sidecars/workflow-python/workflow-python-runner'),
        QIWU_SCRAPLING_BIN: join(root, 'standins/scrape/bin/scrapling-sidecar'),
      };

/**
 * The command that runs the built application, or another script, with everything it keeps below the folder `data`.
 * On the stand-in, `viewer` is the file that tells where the desktop is shown, once it is.
 * @param {{ data: string, env?: NodeJS.ProcessEnv, main?: string }} options
 * @returns {{ command: string, args: string[], env: NodeJS.ProcessEnv, viewer?: string }}
 */
export function desktopCommand({ data, env = process.env, main }) {
  const home = join(data, 'home');
  // The stand-in engine comes last: one that is installed is preferred.
  const path = [env.PATH, join(root, 'standins/engine/bin')].filter(Boolean).join(delimiter);
  const own = { ...sidecars(), ...env, PATH: path, HOME: home, USERPROFILE: home, XDG_CONFIG_HOME: data };
  const binary = electronBinary();
  // From the folder Electron also learns the application's version.
  if (binary) return { command: binary, args: [main ?? root], env: own };
  return {
    command: process.execPath,
    args: ['--enable-source-maps', '--require', join(root, 'build/standins/desktop.js'), main ?? join(root, 'build/main.js')],
    env: own,
    viewer: join(data, 'desktop.json'),
  };
}
