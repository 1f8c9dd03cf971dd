import { sentenceOf } from '../../../kit';

interface Steps {
  install(): Promise<unknown>;
  refresh(): Promise<unknown>;
  reportFailure(error: unknown, operation: 'install' | 'refresh_after_install'): void;
}

type InstallResult = { success: true; refreshFailed: boolean } | { success: false; message: string };

/** A failed refresh after a successful installation still counts as success. */
export async function installWithRefresh({ install, refresh, reportFailure }: Steps): Promise<InstallResult> {
  try {
    await install();
  } catch (error) {
    reportFailure(error, 'install');
    return { success: false, message: sentenceOf(error, '添加应用失败，请重试') };
  }
  try {
    await refresh();
    return { success: true, refreshFailed: false };
  } catch (error) {
    reportFailure(error, 'refresh_after_install');
    return { success: true, refreshFailed: true };
  }
}
