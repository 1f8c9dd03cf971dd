/*
 * Carries an update from download to restart and keeps the one UpdateState that the rest of the
 * application sees. Changes go through publish, which stores the new state and hands it to
 * onState. A download records its result in `downloaded`, which install needs. After install the
 * process quits, so the next run starts with an empty `downloaded` and learns the outcome from the
 * marker through confirmSuccessfulLaunch.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { basename, extname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { UpdateInfo, UpdateState } from '../../../common/bridge/index';
import type { Log } from '../log';
import { confirmLaunch } from './confirmLaunch';
import { downloadFile } from './download';
import { assertSupportedInstaller, safeFileName } from './installerFile';
import { createInstallers, type Installation, InstallLocationUnknown } from './installers';
import { type PendingInstall, type UpdateFiles, updateFiles } from './updateFiles';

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
  // Set only after a download has completed, and separate from the state, which also describes
  // running and failed attempts.
  let downloaded: { version: string; url: string; fileName: string; filePath: string; transferred: number; total: number } | undefined;
  let inFlight: Promise<UpdateState> | undefined;

  // A key that is missing from `change` keeps its old value, so clearing a field takes an explicit
  // undefined. Each call creates a new object; states handed out earlier don't change.
  function publish(change: Partial<UpdateState>) {
    state = { ...state, ...change };
    onState(state);
    return state;
  }
  function publishDownloaded() {
    // Requires `downloaded` to be set. The address is taken out because it isn't part of the
    // published state.
    const { url: _url, ...shown } = downloaded!;
    return publish({ status: 'downloaded', percent: 100, bytesPerSecond: 0, ...shown });
  }

  async function fetchInstaller(info: Partial<UpdateInfo>): Promise<UpdateState> {
    const { downloadUrl: url = '', latestVersion: version = '', fileSize } = info;
    try {
      // `protocol` includes the colon. An address that can't be parsed makes the URL constructor
      // throw, which ends in the same catch as a refused protocol such as `file:`.
      if (!/^https?:$/.test(new URL(url).protocol)) throw new Error('安装包地址无效');
      const fileName = safeFileName(info, platform);
      const filePath = join(files.folder, fileName);
      assertSupportedInstaller(filePath, platform);
      // Resets what an earlier attempt left behind, including its error, its path and the
      // recoverable flag.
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
      // Runs only after the new file is complete, so a failed download doesn't cost the user an
      // earlier installer.
      removeOtherInstallers(files, fileName, log);
      return publishDownloaded();
    } catch (error) {
      const { message } = error as Error;
      log('error', `更新下载失败：${message}`);
      publish({ status: 'error', error: message, bytesPerSecond: 0 });
      // The failure goes out twice: as a state for onState and as a rejection for the caller of
      // download.
      throw error;
    }
  }

  return {
    getState: () => state,

    /** One download at a time: a concurrent call waits for the running one. */
    download(info: Partial<UpdateInfo>): Promise<UpdateState> {
      // The caller gets the very same promise, whichever release it asked for.
      if (inFlight) return inFlight;
      if (!info.downloadUrl || !info.latestVersion) return Promise.reject(new Error('缺少更新安装包信息'));
      // Download again after a failed installation, because the file itself may be faulty.
      if (downloaded?.version === info.latestVersion && existsSync(downloaded.filePath) && !state.recoverable)
        return Promise.resolve(publishDownloaded());
      // Cleared after a failure too; otherwise every later call would receive the old rejection.
      inFlight = fetchInstaller(info).finally(() => {
        inFlight = undefined;
      });
      return inFlight;
    },

    /** Prepares the installation and hands over to a helper that continues after the application has exited. */
    async install(): Promise<UpdateState> {
      // The three refusals come before the first publish, so they leave the state as it was.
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
        // The actual reason goes only to the log. The state returns to 'downloaded' with
        // recoverable set, which opens prepareManualInstall and makes the next download fetch the
        // file again.
        log('error', `安装包校验或准备失败：${(error as Error).message}`);
        publish({ status: 'downloaded', installPhase: undefined, recoverable: true, error: MANUAL_REINSTALL_ERROR });
        // An unknown install location keeps its own message; other failures are replaced by the
        // general advice to reinstall.
        throw error instanceof InstallLocationUnknown ? error : new Error(MANUAL_REINSTALL_ERROR);
      }
      publish({ status: 'installing', installPhase: 'restarting' });
      await wait(quitDelayMs);
      app.quit();
      return state;
    },

    /** Called once this version has started successfully. */
    confirmSuccessfulLaunch: (currentVersion: string) =>
      confirmLaunch({ files, app, platform, log, onFailedUpdate: marker => publish(failedUpdateState(files, marker)) }, currentVersion),

    /** The downloaded installer, for the user to run. */
    prepareManualInstall() {
      // Reads the state instead of `downloaded`, because after a restart only the state knows the
      // file, filled in from the marker. The folder check applies to that path as well.
      const { recoverable, filePath } = state;
      if (!recoverable || !files.holds(filePath) || !existsSync(filePath)) throw new Error('更新安装包不存在，请重新下载');
      assertSupportedInstaller(filePath, platform);
      return { filePath };
    },
  };
}

/** Removes versions that were downloaded but never installed. */
function removeOtherInstallers(files: UpdateFiles, kept: string, log: Log) {
  for (const name of readdirSync(files.folder)) {
    // Files with another extension stay, so the marker and the helper script are not touched.
    if (name === kept || extname(name) !== extname(kept)) continue;
    try {
      rmSync(join(files.folder, name));
    } catch (error) {
      // A leftover that can't be deleted doesn't fail the finished download.
      log('warn', `旧的更新安装包无法删除：${(error as Error).message}`);
    }
  }
}

/** The state after an incomplete update. The downloaded file can still be installed manually. */
function failedUpdateState(files: UpdateFiles, { version, installerPath }: Partial<PendingInstall>): Partial<UpdateState> {
  // The marker's fields may be absent. `holds` accepts only a string that names something directly
  // in the updates folder, so any other path yields a state without a file and the advice to
  // download again.
  const recoverable = files.holds(installerPath) && existsSync(installerPath);
  return {
    status: 'error',
    version: String(version ?? ''),
    fileName: recoverable ? basename(installerPath) : undefined,
    filePath: recoverable ? installerPath : undefined,
    recoverable,
    error: recoverable ? MANUAL_REINSTALL_ERROR : '更新未能完成，请重新下载安装包。',
  };
}
