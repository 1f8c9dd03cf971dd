// Makes a fresh checkout ready: packages, and on Debian the system programs that the stand-ins and tests use.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, lstatSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');

/** `src/engine` for `./src/engine/`, or for `.\src\engine\` on Windows. What names no file stays as it is. */
export const pathFromRoot = argument =>
  existsSync(join(root, argument)) ? relative(root, join(root, argument)).replaceAll(sep, '/') || argument : argument;

// Each table maps a Debian package's name to a check of whether it is installed.
const forApplication = {
  git: () => found('git'),
  python3: () => found('python3'),
};
const libraryFolders = ['/usr/lib/x86_64-linux-gnu', '/usr/lib/aarch64-linux-gnu'];
const forElectron = {
  ...forApplication,
  libnotify4: () => libraryFolders.some(folder => existsSync(join(folder, 'libnotify.so.4'))), // system notifications
};
const forDrawnDesktop = {
  ...forApplication,
  chromium: () => Boolean(process.env.QIWU_CHROMIUM) || ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge'].some(found),
  'fonts-noto-cjk': () => existsSync('/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc'),
  'fonts-noto-color-emoji': () => existsSync('/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf'),
};
const forTests = {
  ...forDrawnDesktop,
  xvfb: () => found('Xvfb'),
  openbox: () => found('openbox'),
  libxtst6: () => libraryFolders.some(folder => existsSync(join(folder, 'libXtst.so.6'))),
};
const systemPackages = { electron: forElectron, drawn: forDrawnDesktop, tests: forTests };

const lockTimeoutMs = 10 * 60_000;
const isLocked = ({ status, stderr }) => status !== 0 && /could not get lock|unable to (acquire|lock)/i.test(stderr);

function found(program) {
  return spawnSync('sh', ['-c', `command -v ${program}`], { stdio: 'ignore' }).status === 0;
}

export function installPackages() {
  const modules = join(root, 'node_modules');
  if (existsSync(modules) && lstatSync(modules).isSymbolicLink()) return;
  const stamp = join(modules, '.installed-lock');
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('Installing packages …');
  execFileSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  writeFileSync(stamp, lock);
}

/** @param {keyof typeof systemPackages} purpose */
export function installSystemPackages(purpose) {
  if (process.platform !== 'linux' || !found('apt-get')) return;
  const missing = Object.entries(systemPackages[purpose]).flatMap(([name, isThere]) => (isThere() ? [] : [name]));
  if (missing.length === 0) return;
  const command = `apt-get update && apt-get install -y --no-install-recommends ${missing.join(' ')}`;
  if (process.getuid?.() !== 0) {
    console.error(`These system packages are missing: ${missing.join(', ')}.\nInstall them once with:\n  sudo sh -c '${command}'`);
    process.exit(1);
  }
  console.log(`Installing ${missing.join(', ')} …`);
  const install = () =>
    spawnSync('sh', ['-c', command], { env: { ...process.env, LC_ALL: 'C', DEBIAN_FRONTEND: 'noninteractive' }, encoding: 'utf8' });
  let result = install();
  // Another installation may be running, such as the system's own updates.
  for (const since = Date.now(); isLocked(result) && Date.now() - since < lockTimeoutMs; result = install())
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
  if (result.status !== 0) {
    console.error(result.stdout.slice(-2000) + result.stderr.slice(-2000));
    process.exit(1);
  }
}

/** Sets up everything that tests and benchmarks need. They always run on the stand-in desktop. */
export function setUp() {
  process.env.QIWU_DESKTOP = 'drawn';
  installPackages();
  installSystemPackages('tests');
}

if (process.argv[1] === fileURLToPath(import.meta.url)) setUp();
