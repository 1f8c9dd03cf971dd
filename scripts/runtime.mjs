// How to start the built application: on Electron if `QIWU_DESKTOP` says so, else on the stand-in desktop.
import { existsSync, lstatSync, mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { electronBinary } from './desktop.mjs';
import { root } from './setup.mjs';

/** Stand-ins for the sidecars, used unless the real ones were prepared. */
const sidecars = () =>
  existsSync(join(root, 'bin'))
    ? {}
    : {
        QIWU_WORKFLOW_PYTHON_BIN: join(root, 'standins/sidecars/workflow-python/workflow-python-runner'),
        QIWU_SCRAPLING_BIN: join(root, 'standins/scrape/bin/scrapling-sidecar'),
      };

/**
 * The command that runs the built application, or another script, with all its data under the folder `data`.
 * On the stand-in, `viewer` is the file that gets the drawn desktop's address once it is being served.
 * `installed` is the executable of a packaged application, which is run as its users run it.
 * @param {{ data: string, env?: NodeJS.ProcessEnv, main?: string, installed?: string, platform?: string, binary?: string }} options
 * @returns {{ command: string, args: string[], env: NodeJS.ProcessEnv, viewer?: string }}
 */
export function desktopCommand({ data, env = process.env, main, installed, platform = process.platform, binary = electronBinary() }) {
  const home = makeHome(data, platform);
  // The stand-in engine comes last: one that is installed is preferred.
  const own = { ...sidecars(), ...withPathLast(env, join(root, 'standins/engine/bin'), platform), HOME: home, USERPROFILE: home };
  const userData = `--user-data-dir=${join(data, 'electron')}`;
  if (installed) return { command: installed, args: [userData], env: { ...own, ...sandboxVariable(platform) } };
  const electron = env.QIWU_TEST_ELECTRON || (env.QIWU_DESKTOP === 'electron' && binary);
  if (electron) {
    const first = env.QIWU_TEST_ELECTRON ? [join(root, 'build/standins/electron.js')] : [];
    // Given the folder, Electron also reads the application's version from it.
    const args = [...first, main ?? root, userData];
    return { command: electron, args, env: { ...own, ...languageVariable(platform), ...sandboxVariable(platform) } };
  }
  return {
    command: process.execPath,
    args: ['--enable-source-maps', '--require', join(root, 'build/standins/desktop.js'), main ?? join(root, 'build/main.js')],
    env: { ...own, XDG_CONFIG_HOME: data }, // the stand-in reads this on every system
    viewer: join(data, 'desktop.json'),
  };
}

/** On Linux only this variable sets the language of the runtime's own texts. A package contains them in one language. */
const languageVariable = platform => (platform === 'linux' ? { LANGUAGE: 'zh_CN' } : {});

/** Chromium's sandbox refuses to run as the administrator, as which containers start their programs. */
const sandboxVariable = platform => (platform === 'linux' && process.getuid?.() === 0 ? { ELECTRON_DISABLE_SANDBOX: '1' } : {});

/** A copy of the variables with `folder` appended to the search path. Windows calls it `Path`, and a copy is case-sensitive. */
function withPathLast(env, folder, platform) {
  const isWindows = platform === 'win32';
  const key = (isWindows && Object.keys(env).find(name => name.toUpperCase() === 'PATH')) || 'PATH';
  return { ...env, [key]: [env[key], folder].filter(Boolean).join(isWindows ? ';' : ':') };
}

/** Creates the application's own home folder, with the subfolders that each system expects. */
function makeHome(data, platform) {
  const home = join(data, 'home');
  const folders = { darwin: ['Library'], win32: ['AppData/Local', 'AppData/Roaming'] }[platform] ?? [''];
  for (const folder of folders) mkdirSync(join(home, folder), { recursive: true });
  // The device token and Electron's cookies are encrypted with keys from the user's keychain.
  const keychains = join(home, 'Library/Keychains');
  if (platform === 'darwin' && !lstatSync(keychains, { throwIfNoEntry: false }))
    symlinkSync(join(homedir(), 'Library/Keychains'), keychains);
  return home;
}
