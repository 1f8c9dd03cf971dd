/**
 * Runs an installation and then a refresh, turning a failure of either step into a result after
 * reporting it under its own operation name. A failed installation skips the refresh, while
 * `refreshFailed` tells callers that the displayed data may be stale.
 */
interface Steps {
  install(): Promise<unknown>;
  refresh(): Promise<unknown>;
  reportFailure(error: unknown, operation: 'install' | 'refresh_after_install'): void;
}

type InstallResult = { success: true; refreshFailed: boolean } | { success: false; error: unknown };

/** A failed refresh after a successful installation still counts as success. */
export async function installWithRefresh({ install, refresh, reportFailure }: Steps): Promise<InstallResult> {
  try {
    await install();
  } catch (error) {
    reportFailure(error, 'install');
    return { success: false, error };
  }
  try {
    await refresh();
    return { success: true, refreshFailed: false };
  } catch (error) {
    reportFailure(error, 'refresh_after_install');
    return { success: true, refreshFailed: true };
  }
}
