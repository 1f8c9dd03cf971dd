import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import type { MacTools } from './macBundles';
import { applicationEnvironment } from './runFile';
import { waitForEnd } from './waitForEnd';

export interface RedirectPayload {
  parentPid: number;
  canonicalAppPath: string;
  backupAppPath: string;
  errorPath: string;
}

/** Opens the real application instead of the backup that was started. If the application is missing, the backup replaces it. */
export async function runRedirectHelper(payload: RedirectPayload, mac: Pick<MacTools, 'open'>, ownScript: string) {
  const { parentPid, canonicalAppPath, backupAppPath, errorPath } = payload;
  try {
    await waitForEnd(parentPid, '等待备份版本退出超时');
    if (!existsSync(canonicalAppPath) && existsSync(backupAppPath)) renameSync(backupAppPath, canonicalAppPath);
    if (!existsSync(canonicalAppPath)) throw new Error('正式应用与回滚备份均不存在');
    await mac.open(canonicalAppPath, applicationEnvironment());
  } catch (error) {
    try {
      writeFileSync(errorPath, String((error as Error).stack ?? error));
    } catch {
      // the helper has nowhere to report errors
    }
  } finally {
    rmSync(ownScript, { force: true });
  }
}
