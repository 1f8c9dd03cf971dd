import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';

/** The Chromium that the stand-ins and the tests use: `QIWU_CHROMIUM`, else Chromium, Chrome or Edge in its usual place. */
export function findChromium({ platform = process.platform as string, env = process.env, canRun = isExecutable } = {}): string {
  const set = env.QIWU_CHROMIUM;
  if (set && !canRun(set)) throw new Error(`QIWU_CHROMIUM names no program: ${set}`);
  const found = set || defaultLocations(platform, env).find(canRun);
  if (!found) throw new Error('No browser was found: install Chromium, Chrome or Edge, or set QIWU_CHROMIUM to the path of one.');
  return found;
}

/** Features of the browser around the page, which Electron doesn't have. */
export const browserOnlyFeatures = [
  'Translate',
  'MediaRouter',
  'PaintHolding',
  'HttpsUpgrades',
  // Each of these starts a renderer for every new window, even without a screen. Together they triple a window's cost.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
];

/** Chromium reads only the last `--disable-features`, so a list given to Playwright must repeat those of Playwright's that matter here. */
const disabledByPlaywright = [
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'ThirdPartyStoragePartitioning',
  'SuppressFullscreenFromUnfocusedView',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
];

/** Options for Playwright's `chromium.launch` in tests and benchmarks. */
export const launchOptions = (...switches: string[]) => ({
  executablePath: findChromium(),
  args: ['--lang=zh-CN', `--disable-features=${[...browserOnlyFeatures, ...disabledByPlaywright].join(',')}`, ...switches],
});

function defaultLocations(platform: string, env: NodeJS.ProcessEnv): string[] {
  if (platform === 'win32') {
    const folders = [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']].filter(folder => folder !== undefined);
    const programs = ['Chromium/Application/chrome.exe', 'Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'];
    return programs.flatMap(program => folders.map(folder => win32.join(folder, program)));
  }
  const searchPath = (env.PATH ?? '').split(':').filter(Boolean);
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'microsoft-edge-stable'];
  const onPath = names.flatMap(name => searchPath.map(folder => posix.join(folder, name)));
  if (platform !== 'darwin') return [...onPath, '/snap/bin/chromium', '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge'];
  const bundles = ['Chromium', 'Google Chrome', 'Microsoft Edge'].flatMap(name =>
    ['/', homedir()].map(folder => posix.join(folder, `Applications/${name}.app/Contents/MacOS/${name}`)),
  );
  return [...bundles, ...onPath];
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
