import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { assertDesktopRuntimes, assertPackagedRuntimes, verifyPackagedNativeModule } from './desktopRuntimes';
import { prepareGitRuntime } from './gitRuntime';
import { beforePackNode } from './nodeRuntime';
import { archName } from './pins';
import { preparePythonRuntime } from './pythonRuntime';

/** The context that the packager passes to its hooks. */
export interface PackContext {
  appOutDir: string;
  electronPlatformName: string;
  arch: string | number;
  packager: { appInfo: { productName: string } };
}

/** Fills the target's runtime folder before the packager copies it. */
export async function beforePack(
  sourceRoot: string,
  { electronPlatformName: platform, arch }: Pick<PackContext, 'electronPlatformName' | 'arch'>,
) {
  const name = archName(arch);
  await preparePythonRuntime(platform, name, { sourceRoot });
  assertDesktopRuntimes(sourceRoot, platform, name);
  await beforePackNode(sourceRoot, { electronPlatformName: platform, arch });
  await prepareGitRuntime(platform, name, { sourceRoot });
}

/**
 * Makes the runtime's own texts Chinese on every Linux system: messages of forms, file and date fields. There the runtime chooses them
 * by the system's language before the application's code runs, and falls back to English.
 */
export function keepChineseTexts(appOutDir: string) {
  const locales = join(appOutDir, 'locales');
  copyFileSync(join(locales, `${textLanguages[0]}.pak`), join(locales, `${textLanguages[1]}.pak`));
}
/** The languages whose texts a Linux package keeps; the second is the runtime's fallback. */
export const textLanguages = ['zh-CN', 'en-US'];

type Plutil = (...args: string[]) => string;
function plutil(...args: string[]): string {
  const { error, status, stdout, stderr } = spawnSync('/usr/bin/plutil', args, { encoding: 'utf8' });
  if (error || status !== 0) throw new Error(`plutil ${args.join(' ')} 失败：${stderr || stdout || error?.message}`);
  return stdout.trim();
}

interface AfterPackOptions {
  plutil?: Plutil;
  /** This computer's copy of the desktop runtime, where there is one. */
  runtime?: string;
}

/** Checks the packed application; on macOS it also sets every bundle's display name. */
export async function afterPackMacIdentity(
  { appOutDir, electronPlatformName: platform, arch, packager }: PackContext,
  { plutil: run = plutil, runtime }: AfterPackOptions = {},
) {
  const name = archName(arch);
  if (platform !== 'darwin') return assertPackagedRuntimes(join(appOutDir, 'resources'), platform, name);
  const bundle = readdirSync(appOutDir).find(entry => entry.endsWith('.app'));
  if (!bundle) throw new Error(`未找到 macOS 应用包：${appOutDir}`);
  const contents = join(appOutDir, bundle, 'Contents');
  assertPackagedRuntimes(join(contents, 'Resources'), platform, name);
  if (name === process.arch && runtime) await verifyPackagedNativeModule(join(contents, 'Resources'), runtime);

  const { productName } = packager.appInfo;
  const replace = (file: string, key: string, value: string) => run('-replace', key, '-string', value, file);
  const main = join(contents, 'Info.plist');
  replace(main, 'CFBundleName', productName);
  replace(main, 'CFBundleDisplayName', productName);
  const frameworks = join(contents, 'Frameworks');
  for (const helper of existsSync(frameworks) ? readdirSync(frameworks).filter(entry => entry.endsWith('.app')) : []) {
    const file = join(frameworks, helper, 'Contents/Info.plist');
    replace(file, 'CFBundleName', run('-extract', 'CFBundleDisplayName', 'raw', file) || productName);
  }
}

/** Records which server the installed application uses. */
export function setBuildEnv(root: string, asked?: string) {
  const env = asked === 'prod' ? 'prod' : 'dev';
  writeFileSync(join(root, 'build-env.json'), `${JSON.stringify({ env })}\n`);
  console.log(`[build-env] = ${env}`);
}
