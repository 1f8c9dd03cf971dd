/*
 * Builds the electron-builder configuration for one target from the paths and names that the
 * caller has already settled. It starts no build itself; its two hooks run later, when the
 * packager calls them before and after it assembles the application. The output layout and file
 * names chosen here are the ones that the package checks search for afterwards, so both must
 * change together.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Configuration } from 'electron-builder';
import { applicationId } from '../../common/applicationId';
import { productName } from './application';
import { afterPackMacIdentity, beforePack, keepChineseTexts, type PackContext, textLanguages } from './hooks';
import type { Environment } from './targets';

interface Options {
  root: string;
  environment: Environment;
  platform: string;
  arch: string;
  /**
   * The folder of application code that every target shares; it becomes the packager's `app`
   * directory.
   */
  application: string;
  /**
   * Where the unpacked application and the installers are written.
   */
  output: string;
  /** A copy of the desktop runtime for the target; the packager fetches one when it is absent. */
  electronDist?: string;
}

/** The packager's settings for one target. */
export function packagerConfig({ root, environment, platform, arch, application, output, electronDist }: Options): Configuration {
  // Decides the hardened runtime and notarization on macOS; a development package gets neither.
  const isProduction = environment === 'prod';
  // Read from the installed package, so the packaged version follows the installed one without a
  // second setting.
  const { version: electronVersion } = require(join(root, 'node_modules/electron/package.json'));
  const entitlements = join(root, 'scripts/packaging/entitlements.mac.plist');
  const ownRuntime = join(root, 'node_modules/electron/dist');
  // The installed Electron keeps its executable in a different place on each system. `afterPack`
  // uses the first of these that exists, or `undefined` if none does.
  const runtime = [
    join(ownRuntime, 'electron'),
    join(ownRuntime, 'electron.exe'),
    join(ownRuntime, 'Electron.app/Contents/MacOS/Electron'),
  ];
  // The target's prepared folder becomes `bin` among the package's resources, where `checkPackage`
  // looks for the engine. `artifactName` is in single quotes on purpose: its placeholders are
  // filled in by the packager, not by JavaScript. It must keep ending in the processor and
  // extension, since the image is found by a name such as `-arm64.dmg`.
  return {
    appId: applicationId(environment),
    productName: productName(environment),
    electronVersion,
    electronDist,
    directories: { app: application, output, buildResources: join(root, 'assets') },
    extraResources: [
      { from: join(root, 'bin', `${platform}-${arch}`), to: 'bin' },
      { from: join(root, 'resources/skills'), to: 'skills' },
    ],
    // Native binaries can't be loaded from inside the archive.
    asarUnpack: ['node_modules/@nut-tree-fork/**', 'node_modules/@lydell/**', 'node_modules/clipboardy/**'],
    electronFuses: {
      runAsNode: true, // the tool servers and the update helper are scripts that the application's executable runs
      enableCookieEncryption: true,
      enableNodeOptionsEnvironmentVariable: false,
      enableNodeCliInspectArguments: false,
      onlyLoadAppFromAsar: true,
      enableEmbeddedAsarIntegrityValidation: platform !== 'linux', // not supported there
    },
    npmRebuild: false, // all native modules are prebuilt
    publish: null,
    // The hooks declare their own `PackContext` type, hence the casts here and below.
    beforePack: context => beforePack(root, context as unknown as PackContext),
    afterPack(context) {
      if (platform === 'linux') keepChineseTexts(context.appOutDir);
      // The promise is returned so that the packager waits for the hook and fails if it fails.
      return afterPackMacIdentity(context as unknown as PackContext, { runtime: runtime.find(path => existsSync(path)) });
    },
    artifactName: '${productName}-${version}-${arch}.${ext}',
    linux: {
      target: 'AppImage',
      icon: join(root, 'assets/icon-512.png'),
      category: 'Office',
      executableName: 'qiwu-desktop-agent',
      electronLanguages: textLanguages,
    },
    win: { target: 'nsis', icon: join(root, 'assets/icon.ico') },
    nsis: { oneClick: false, allowToChangeInstallationDirectory: true, deleteAppDataOnUninstall: false },
    mac: {
      target: 'dmg',
      icon: join(root, 'assets/icon.icns'),
      hardenedRuntime: isProduction,
      notarize: isProduction,
      entitlements,
      entitlementsInherit: entitlements,
      // macOS shows these texts in its permission prompts.
      extendInfo: {
        NSMicrophoneUsageDescription: '你允许的网页会用它通话或录音。',
        NSCameraUsageDescription: '你允许的网页会用它视频通话或拍照。',
        NSAppleEventsUsageDescription: '复制文件时，通过“访达”把它们放到剪贴板。',
      },
    },
  };
}
