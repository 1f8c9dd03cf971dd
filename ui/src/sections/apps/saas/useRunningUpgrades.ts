import { useEffect, useState } from 'react';
import type { AiApplication, SaasVersion } from '../../../../../common/api/apps';
import { enterpriseApi } from '../../../api';
import { repeat } from '../../../host/repeat';
import { toast, useLatest } from '../../../kit';
import type { Applications } from '../useApplicationList';

const checkMs = 2000;

export type RunningUpgrades = ReturnType<typeof useRunningUpgrades>;

/**
 * Upgrades take minutes, and only the server knows when one has ended. The result of those that were started here is reported. Until then
 * the earlier version runs.
 */
export function useRunningUpgrades({ visible, patch }: Pick<Applications, 'visible' | 'patch'>, onUpgraded: (appKey: string) => void) {
  const [startedHere, setStartedHere] = useState<ReadonlyMap<string, { version: SaasVersion; required: boolean }>>(new Map());
  const isUpgrading = ({ appKey, upgradeInProgress }: AiApplication) => !!upgradeInProgress || startedHere.has(appKey);
  const latest = useLatest({ patch, onUpgraded, startedHere });

  const upgrading = visible.filter(isUpgrading).map(({ appKey }) => appKey);
  useEffect(() => {
    if (upgrading.length === 0) return;
    return repeat(checkMs, ended => Promise.all(upgrading.map(appKey => check(appKey, ended))));
  }, [upgrading.join()]);

  async function check(appKey: string, ended: () => boolean) {
    const { requestedApplication: now } = await enterpriseApi.listApplications({ page: 1, pageSize: 1, appKey });
    if (ended() || now?.upgradeInProgress) return;
    const version = latest.current.startedHere.get(appKey)?.version;
    const upgraded = now?.deploymentStatus === 'active' && now.displayVersion === version?.displayVersion;
    setStartedHere(started => new Map([...started].filter(([key]) => key !== appKey)));
    latest.current.patch(appKey, { ...now, upgradeInProgress: false });
    if (upgraded) {
      latest.current.onUpgraded(appKey);
      toast.success(`已升级至 ${now.displayVersion}`);
    } else if (version) toast.error('应用升级失败');
  }

  return {
    isUpgrading,
    /** Until the upgrade has succeeded, also if the server already describes the new version. */
    isRequired: ({ appKey, updateRequired }: AiApplication) => !!updateRequired || !!startedHere.get(appKey)?.required,
    /** To be called after the server has accepted the upgrade. */
    follow: ({ appKey, updateRequired }: AiApplication, version: SaasVersion) =>
      setStartedHere(started => new Map(started).set(appKey, { version, required: !!updateRequired })),
  };
}
