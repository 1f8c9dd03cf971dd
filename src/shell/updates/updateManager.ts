import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { UpdateInfo, UpdateState } from '../../../common/bridge/index';
import type { Log } from '../log';
import { compareVersions } from './compareVersions';
import { downloadFile } from './download';
import { assertSupportedInstaller, safeFileName } from './installerFile';
import { createInstallers, type Installation, InstallLocationUnknown } from './installers';
import { canonicalPathForBackup } from './macBundles';
import { type PendingInstall, updateFiles } from './updateFiles';

const MANUAL_REINSTALL_ERROR = '更新遇到问题，请卸载后重新安装';
const quitDelayMs = 350;

interface Options extends Pick<Installation, 'runFile' | 'startDetached' | 'helperScript' | 'publicKey'> {
  userDataDir: string;
  /** Electron's `app`. */
  app: { getAppPath(): string; readonly isPackaged: boolean; quit(): void };
  platform?: string;
  arch?: string;
  /** The file that the running AppImage was started from. */
  appImage?: string;
  fetch(url: string): Promise<Response>;
  log: Log;
  onState(state: UpdateState): void;
}

/** Downloads an update, installs it and, at the next start, finds out whether that worked. */
export function createUpdateManager(options: Options) {
  const { userDataDir, app, platform = process.platform, arch = process.arch, fetch, log, onState } = options;
  const files = updateFiles(userDataDir);
  let state: UpdateState = {
    status: 'idle',
    platform,
    arch,
    version: '',
    recoverable: false,
    transferred: 0,
    total: 0,
    bytesPerSecond: 0,
  };
  let downloaded: { version: string; url: string; fileName: string; filePath: string; transferred: number; total: number } | undefined;
  let inFlight: Promise<UpdateState> | undefined;

  function publish(change: Partial<UpdateState>) {
    state = { ...state, ...change };
    onState(state);
    return state;
  }
  function publishDownloaded() {
    const { url: _url, ...shown } = downloaded!;
    return publish({ status: 'downloaded', percent: 100, bytesPerSecond: 0, ...shown });
  }

  async function fetchInstaller(info: Partial<UpdateInfo>): Promise<UpdateState> {
    const { downloadUrl: url = '', latestVersion: version = '', fileSize } = info;
    try {
      if (!/^https?:$/.test(new URL(url).protocol)) throw new Error('安装包地址无效');
      const fileName = safeFileName(info, platform);
      const filePath = join(files.folder, fileName);
      assertSupportedInstaller(filePath, platform);
      publish({
        status: 'downloading',
        version,
        fileName,
        filePath: undefined,
        recoverable: false,
        transferred: 0,
        total: fileSize || 0,
        percent: 0,
        bytesPerSecond: 0,
        error: undefined,
        installPhase: undefined,
      });
      const onProgress = (progress: Partial<UpdateState>) => publish({ status: 'downloading', ...progress });
      const sizes = await downloadFile(url, filePath, { fetch, fileSize, onProgress });
      downloaded = { version, url, fileName, filePath, ...sizes };
      log('info', `更新安装包已下载：${filePath}`);
      removeOtherInstallers(fileName);
      return publishDownloaded();
    } catch (error) {
      const { message } = error as Error;
      log('error', `更新下载失败：${message}`);
      publish({ status: 'error', error: message, bytesPerSecond: 0 });
      throw error;
    }
  }

  /** Removes versions that were downloaded but never installed. */
  function removeOtherInstallers(kept: string) {
    for (const name of readdirSync(files.folder)) {
      if (name === kept || extname(name) !== extname(kept)) continue;
      try {
        rmSync(join(files.folder, name));
      } catch (error) {
        log('warn', `旧的更新安装包无法删除：${(error as Error).message}`);
      }
    }
  }

  /** Removes the runnable copies that older versions left behind. */
  function removeBackups(): boolean {
    const bundle = resolve(app.getAppPath(), '../../..');
    if (platform !== 'darwin' || !bundle.endsWith('.app') || basename(bundle).startsWith('.')) return false;
    const siblings = readdirSync(dirname(bundle)).map(name => join(dirname(bundle), name));
    const backups = siblings.filter(path => canonicalPathForBackup(path) === bundle);
    for (const path of backups) {
      rmSync(path, { recursive: true, force: true });
      log('info', `正式版本已成功启动，遗留更新备份已清理：${path}`);
    }
    const hasArchive = existsSync(files.rollbackArchive);
    if (hasArchive) {
      rmSync(files.rollbackArchive);
      log('info', `正式版本已成功启动，遗留回滚压缩包已清理：${files.rollbackArchive}`);
    }
    return backups.length > 0 || hasArchive;
  }

  /** Reports an incomplete update. The downloaded file can still be installed manually. */
  function reportFailedUpdate({ version, installerPath }: Partial<PendingInstall>) {
    const recoverable = files.holds(installerPath) && existsSync(installerPath);
    publish({
      status: 'error',
      version: String(version ?? ''),
      fileName: recoverable ? basename(installerPath) : undefined,
      filePath: recoverable ? installerPath : undefined,
      recoverable,
      error: recoverable ? MANUAL_REINSTALL_ERROR : '更新未能完成，请重新下载安装包。',
    });
  }

  return {
    getState: () => state,

    /** One download at a time: a concurrent call waits for the running one. */
    download(info: Partial<UpdateInfo>): Promise<UpdateState> {
      if (inFlight) return inFlight;
      if (!info.downloadUrl || !info.latestVersion) return Promise.reject(new Error('缺少更新安装包信息'));
      // Download again after a failed installation, because the file itself may be faulty.
      if (downloaded?.version === info.latestVersion && existsSync(downloaded.filePath) && !state.recoverable)
        return Promise.resolve(publishDownloaded());
      inFlight = fetchInstaller(info).finally(() => {
        inFlight = undefined;
      });
      return inFlight;
    },

    /** Prepares the installation and hands over to a helper that continues after the application has exited. */
    async install(): Promise<UpdateState> {
      if (!downloaded || !existsSync(downloaded.filePath)) throw new Error('请先下载更新安装包');
      assertSupportedInstaller(downloaded.filePath, platform);
      if (!app.isPackaged) throw new Error('开发模式不执行自动安装');
      publish({ status: 'installing', installPhase: 'verifying', error: undefined });
      try {
        const { version, url, filePath: installerPath } = downloaded;
        const onPhase = (installPhase: UpdateState['installPhase']) => publish({ status: 'installing', installPhase });
        const install = createInstallers({ ...options, files, appPath: app.getAppPath(), onPhase })[platform];
        if (!install) throw new Error(`没有 ${platform} 的安装方式`);
        await install({ version, url, installerPath });
      } catch (error) {
        log('error', `安装包校验或准备失败：${(error as Error).message}`);
        publish({ status: 'downloaded', installPhase: undefined, recoverable: true, error: MANUAL_REINSTALL_ERROR });
        throw error instanceof InstallLocationUnknown ? error : new Error(MANUAL_REINSTALL_ERROR);
      }
      publish({ status: 'installing', installPhase: 'restarting' });
      await wait(quitDelayMs);
      app.quit();
      return state;
    },

    /** Called once this version has started successfully. */
    confirmSuccessfulLaunch(currentVersion: string) {
      try {
        const cleanedBackup = removeBackups();
        if (!existsSync(files.marker)) return { confirmed: false, cleanedBackup };
        const marker = JSON.parse(readFileSync(files.marker, 'utf8')) as Partial<PendingInstall>;
        const { version, installerPath, appPath, backupArchivePath, backupPath } = marker;
        if (backupArchivePath && resolve(backupArchivePath) === files.rollbackArchive) rmSync(files.rollbackArchive, { force: true });
        // The update also counts as done if a newer version was installed manually meanwhile.
        const isThere = version && (String(version) === currentVersion || compareVersions(currentVersion, version) > 0);
        if (!isThere) {
          reportFailedUpdate(marker);
          return { confirmed: false, pending: true };
        }
        if (files.holds(installerPath)) rmSync(installerPath, { force: true });
        if (backupPath && appPath && resolve(backupPath) === join(dirname(resolve(appPath)), `.${basename(appPath)}.previous`))
          rmSync(backupPath, { recursive: true, force: true });
        rmSync(files.errorLog, { force: true });
        rmSync(files.marker);
        log('info', `新版 ${currentVersion} 已成功启动，更新安装包已清理`);
        return { confirmed: true };
      } catch (error) {
        const { message } = error as Error;
        log('error', `清理更新安装包失败：${message}`);
        return { confirmed: false, error: message };
      }
    },

    /** The downloaded installer, for the user to run. */
    prepareManualInstall() {
      const { recoverable, filePath } = state;
      if (!recoverable || !files.holds(filePath) || !existsSync(filePath)) throw new Error('更新安装包不存在，请重新下载');
      assertSupportedInstaller(filePath, platform);
      return { filePath };
    },
  };
}
