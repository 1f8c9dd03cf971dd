import { createPublicKey, createVerify } from 'node:crypto';
import { accessSync, chmodSync, constants, createReadStream, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { UpdateState } from '../../../common/bridge/index';
import { windowsPowerShellEnvironment } from '../windowsPowerShell';
import type { HelperPayload } from './installHelper';
import { canonicalMacAppPath, createMacTools } from './macBundles';
import { type runFile, type StartDetached, scriptEnvironment } from './runFile';
import { type updateFiles, writeMarker } from './updateFiles';

/** Its message is shown to the user unchanged. */
export class InstallLocationUnknown extends Error {}

export interface Installation {
  files: ReturnType<typeof updateFiles>;
  /** The application's own path inside what was installed. */
  appPath: string;
  appImage?: string;
  /** The public key for verifying Linux installers, as base64 DER. Without it they must be installed manually. */
  publicKey?: string;
  /** The helper script that continues the installation after the application has exited. */
  helperScript(): string;
  fetch(url: string): Promise<Response>;
  runFile: typeof runFile;
  startDetached: StartDetached;
  onPhase(phase: UpdateState['installPhase']): void;
}
interface Installer {
  version: string;
  /** Where it was downloaded from. */
  url: string;
  installerPath: string;
}

/** How each system installs a downloaded version. Each resolves when the application may quit. */
export function createInstallers(installation: Installation): Record<string, (installer: Installer) => Promise<void>> {
  const { files, appPath, appImage, publicKey, helperScript, fetch, runFile, startDetached, onPhase } = installation;
  const mac = createMacTools(runFile);
  const mark = ({ version, installerPath }: Installer) => writeMarker(files.marker, { version, installerPath, completedAt: Date.now() });

  /** `executable` runs the helper as a plain script. */
  async function handOver(
    executable: string,
    installer: Installer,
    place: Pick<HelperPayload, 'platform' | 'appPath' | 'stagingPath'>,
    ...more: string[]
  ) {
    mark(installer);
    writeFileSync(files.helper, helperScript());
    rmSync(files.errorLog, { force: true });
    const payload: HelperPayload = {
      parentPid: process.pid,
      ...place,
      version: installer.version,
      installerPath: installer.installerPath,
      backupArchivePath: place.platform === 'darwin' ? files.rollbackArchive : undefined,
      markerPath: files.marker,
      errorPath: files.errorLog,
    };
    await startDetached(executable, [files.helper, JSON.stringify(payload), ...more], scriptEnvironment());
  }

  async function prepareBundle(image: string, bundle: string, staging: string) {
    const mountPoint = mkdtempSync(join(tmpdir(), 'qiwu-update-mount-'));
    try {
      await mac.mount(image, mountPoint);
      const name = readdirSync(mountPoint).find(entry => /\.app$/i.test(entry));
      if (!name) throw new Error('DMG 中未找到应用程序');
      const source = join(mountPoint, name);
      await mac.verify(source);
      await mac.verifyPublisher(source, bundle);
      onPhase('copying');
      rmSync(staging, { recursive: true, force: true });
      await mac.copy(source, staging);
      onPhase('finalizing');
      await mac.verify(staging);
      mkdirSync(files.folder, { recursive: true });
      rmSync(files.rollbackArchive, { force: true });
      await mac.archive(bundle, files.rollbackArchive);
    } catch (error) {
      rmSync(staging, { recursive: true, force: true });
      rmSync(files.rollbackArchive, { force: true });
      throw error;
    } finally {
      await mac.unmount(mountPoint).catch(() => {}); // it was never mounted, or is unmounted at the next restart
      rmSync(mountPoint, { recursive: true, force: true });
    }
  }

  return {
    async win32(installer) {
      await runFile(...authenticodeCheck(installer.installerPath, process.execPath), windowsPowerShellEnvironment());
      mark(installer);
      await startDetached(installer.installerPath, ['/S', '--updated', '--force-run']);
    },

    async darwin(installer) {
      const bundle = canonicalMacAppPath(resolve(appPath, '../../..'));
      accessSync(dirname(bundle), constants.W_OK);
      const stagingPath = join(dirname(bundle), `.${basename(bundle)}.updating`);
      await prepareBundle(installer.installerPath, bundle, stagingPath);
      await handOver(process.execPath, installer, { platform: 'darwin', appPath: bundle, stagingPath });
    },

    async linux(installer) {
      if (!appImage) throw new InstallLocationUnknown('无法确定当前应用安装位置');
      accessSync(dirname(appImage), constants.W_OK);
      await verifyDetachedSignature(installer, publicKey, fetch);
      // The running AppImage's files are unmounted when it exits, so the new one runs the helper.
      chmodSync(installer.installerPath, 0o755);
      // Without this switch the AppImage may add it as the first argument, which the runtime rejects in script mode.
      await handOver(installer.installerPath, installer, { platform: 'linux', appPath: appImage }, '--no-sandbox');
    },
  };
}

/** The signature file is next to the installer: `openssl dgst -sha256 -sign key.pem -out X.AppImage.sig X.AppImage`. */
async function verifyDetachedSignature({ url, installerPath }: Installer, publicKey: string | undefined, fetch: Installation['fetch']) {
  if (!publicKey) throw new Error('没有设置校验安装包的公钥');
  const address = new URL(url);
  address.pathname += '.sig';
  const response = await fetch(address.href);
  if (!response.ok) throw new Error(`安装包没有签名（${response.status}）`);
  const signature = Buffer.from(await response.arrayBuffer());
  const verify = createVerify('sha256');
  await pipeline(createReadStream(installerPath), verify);
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  if (!verify.verify(key, signature)) throw new Error('安装包签名无效');
}

/** A command that succeeds only if Windows trusts the file's signature and it is by the publisher of the running application. */
function authenticodeCheck(path: string, running: string): [command: string, args: string[]] {
  // As base64, a path can't break out of the quotes or change the command.
  const signatureOf = (file: string) =>
    `(Get-AuthenticodeSignature -LiteralPath ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(file).toString('base64')}'))))`;
  const command = [
    `$new = ${signatureOf(path)}`,
    `$own = ${signatureOf(running)}`,
    "if ($new.Status -ne 'Valid') { exit 1 }",
    // A test build has no signature to compare with.
    'if ($own.SignerCertificate -and $own.SignerCertificate.Subject -ne $new.SignerCertificate.Subject) { exit 1 }',
  ].join('; ');
  const powershell = `${process.env.SystemRoot ?? 'C:\\Windows'}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`;
  return [powershell, ['-NoProfile', '-NonInteractive', '-Command', command]];
}
