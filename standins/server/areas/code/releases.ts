import type { CodeDeployment, CodeRelease } from '../../../../common/api/code';
import type { ServerKit } from '../../kit';

export type StoredRelease = Omit<CodeRelease, 'deploymentUrl' | 'rollbackAvailable'> & Partial<CodeDeployment> & { sitePort?: number };

/** The releases of all projects, newest first. */
export const codeReleases = ({ records }: ServerKit) =>
  records.list<StoredRelease>('codeReleases', () => [sampleRelease('store-inspection', 1, '巡店清单、打分与整改跟踪')]);

/** A release without a package: a sample page stands in for its site. */
export function sampleRelease(projectId: string, version: number, releaseNotes: string): StoredRelease {
  const id = `${projectId}-release-${version}`;
  const now = new Date().toISOString();
  const hosting = { hostingProvider: 'vivor', hostingDeploymentId: id };
  return {
    id,
    projectId,
    version,
    status: 'active',
    deploymentStatus: 'ready',
    ...hosting,
    releaseNotes,
    publishedAt: now,
    createdAt: now,
  };
}
