// Chooses the desktop runtime: Electron, whose binary is downloaded once, or the stand-in that is drawn in a browser tab.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { root } from './setup.mjs';

const electronFolder = join(root, 'node_modules/electron');
const minNode = '22.12';

/** Electron's binary; undefined if the package is installed without it. */
export function electronBinary(folder = electronFolder) {
  const name = join(folder, 'path.txt');
  const path = existsSync(name) && join(folder, 'dist', readFileSync(name, 'utf8').trim());
  return path && existsSync(path) ? path : undefined;
}

/**
 * Electron on a computer with a screen, else the drawn desktop. A download that failed is not tried again until the version of
 * Electron or Node.js changes. `QIWU_DESKTOP=drawn` never uses Electron; `QIWU_DESKTOP=electron` tries the download again.
 * `QIWU_TEST_ELECTRON` is the path of another Electron, which is then used without asking.
 * @returns {'electron' | 'drawn'}
 */
export function chooseDesktop({
  env = process.env,
  platform = /** @type {string} */ (process.platform),
  node = process.versions.node,
  folder = electronFolder,
  note = join(root, '.cache/electron-download.json'),
  limitMs = 5 * 60_000,
  log = console.log,
} = {}) {
  const hasScreen = platform === 'darwin' || platform === 'win32' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
  if (env.QIWU_TEST_ELECTRON) return 'electron';
  if (env.QIWU_DESKTOP === 'drawn' || !hasScreen) return 'drawn';
  if (electronBinary(folder)) return 'electron';

  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  const attempt = `Electron ${version} on Node.js ${node}`;
  const earlier = env.QIWU_DESKTOP === 'electron' ? undefined : readNote(note);
  const reason = earlier?.attempt === attempt ? earlier.reason : download({ version, env, node, folder, limitMs, log });
  if (!reason) {
    rmSync(note, { force: true });
    return 'electron';
  }
  mkdirSync(dirname(note), { recursive: true });
  writeFileSync(note, JSON.stringify({ attempt, reason }));
  log(
    `Electron could not be downloaded: ${reason}\nThe desktop is drawn in a browser tab instead. Set QIWU_DESKTOP=electron to try again.`,
  );
  return 'drawn';
}

/** Runs Electron's own installer; returns the reason if it produces no binary. */
function download({ version, env, node, folder, limitMs, log }) {
  if (node.localeCompare(minNode, 'en', { numeric: true }) < 0)
    return `its installer needs Node.js ${minNode} or newer, and this is ${node}`;
  log(`Downloading Electron ${version}, once (for at most ${Math.ceil(limitMs / 60_000)} min; QIWU_DESKTOP=drawn does without it) …`);
  const { error, stderr } = spawnSync(process.execPath, [join(folder, 'install.js')], {
    env,
    encoding: 'utf8',
    stdio: ['ignore', 'inherit', 'pipe'],
    timeout: limitMs,
    killSignal: 'SIGKILL',
  });
  if (electronBinary(folder)) return undefined;
  if (error) return 'code' in error && error.code === 'ETIMEDOUT' ? 'it took too long' : error.message;
  return /^.*Error.*$/m.exec(stderr)?.[0].trim() || 'its installer left no binary';
}

function readNote(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined; // no download has failed
  }
}
