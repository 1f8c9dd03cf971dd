/*
 * Asks the server for its newest release, normalises the untyped answer and judges it against the
 * running version. Manual and timed checks take the same path; they differ in how a failure is
 * reported and in whether a notification appears. The last successful result stays in the closure,
 * and a failed check leaves it untouched, so an update found earlier remains available during an
 * outage.
 */
import type { UpdateInfo } from '../../../common/bridge/index';
import type { Log } from '../log';
import type { Notice } from '../notifications';
import { compareVersions } from './compareVersions';

interface Options {
  /** The running version. */
  current: string;
  platform: string;
  arch: string;
  apiBase(): string;
  fetch(url: string, init: RequestInit): Promise<Response>;
  log: Log;
  notifyUser(notice: Notice): void;
  onAvailable(info: UpdateInfo): void;
}

const firstCheckMs = 500;
const everyMs = 4 * 60 * 60 * 1000;

/** Checks the server for the newest version: on request, soon after start-up, and every four hours. */
export function createUpdateCheck({ current, platform, arch, apiBase, fetch, log, notifyUser, onAvailable }: Options) {
  let latest: UpdateInfo | null = null;
  const timers: NodeJS.Timeout[] = [];

  async function askServer() {
    try {
      const query = new URLSearchParams({ platform, arch, version: current });
      const response = await fetch(`${apiBase()}/client-update?${query}`, { credentials: 'omit' });
      return response.ok ? readRelease(await response.json()) : undefined;
    } catch {
      return undefined; // no network, or no JSON: the next check tries again
    }
  }

  /** A failed automatic check returns null; a failed manual check reports that the server is unavailable. */
  async function checkForUpdate({ manual = false } = {}): Promise<UpdateInfo | null> {
    const release = await askServer();
    if (!release) return manual ? { current, hasUpdate: false, unavailable: true } : null;
    const { latestVersion, minimumSupportedVersion } = release;
    // An answer without a version counts as a successful check that found nothing, and it replaces
    // an update found earlier.
    if (!latestVersion || compareVersions(latestVersion, current) <= 0)
      return (latest = { current, hasUpdate: false, latestVersion: latestVersion || current });

    // An empty minimum sets no limit. Running 1.2.0 against a minimum of 1.2.1 forces the update;
    // a minimum of 1.2.0 doesn't.
    const forceUpdate = minimumSupportedVersion !== '' && compareVersions(current, minimumSupportedVersion) < 0;
    latest = { current, hasUpdate: true, ...release, forceUpdate };
    log('info', `发现新版本 ${latestVersion}（当前 ${current}）`);
    if (!manual)
      notifyUser({
        title: '发现新版本',
        body: `栖梧AI ${latestVersion} 已发布，点击查看更新`,
        target: { section: 'settings', settingsSection: 'about' },
        echoToRenderer: false,
      });
    onAvailable(latest);
    return latest;
  }

  return {
    checkForUpdate,
    /** The result of the last successful check; null before the first one. */
    latest: () => latest,
    start() {
      timers.push(
        setTimeout(() => void checkForUpdate(), firstCheckMs),
        setInterval(() => void checkForUpdate(), everyMs),
      );
    },
    dispose() {
      // clearTimeout also cancels intervals in Node, so both timers share one list. Emptying the
      // list makes a second call harmless.
      for (const timer of timers.splice(0)) clearTimeout(timer);
    },
  };
}

function readRelease(answer: unknown) {
  const release = (answer ?? {}) as Record<string, unknown>;
  // Numbers are accepted as text, so 2 becomes '2'. Other types become '', which means "absent" to
  // the code above.
  const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');
  return {
    latestVersion: text(release.latestVersion) || text(release.version),
    downloadUrl: text(release.downloadUrl),
    fileName: text(release.fileName),
    fileSize: Number(release.fileSize) || 0,
    notes: text(release.notes),
    minimumSupportedVersion: text(release.minimumSupportedVersion),
  };
}
