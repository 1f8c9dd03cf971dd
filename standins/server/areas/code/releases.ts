import type { CodeDeployment, CodeRelease } from '../../../../common/api/code';
import type { ServerKit } from '../../kit';

export type StoredRelease = Omit<CodeRelease, 'deploymentUrl' | 'rollbackAvailable'> &
  Partial<CodeDeployment> & {
    sitePort?: number;
    /** The job that builds it. */
    jobId?: string;
  };

/** The releases of all projects, newest first. */
export const codeReleases = ({ records }: ServerKit) => records.list<StoredRelease>('codeReleases', seededReleases);

export const seededReleases = (): StoredRelease[] => [
  sampleRelease('store-inspection', 1, '巡店清单、打分与整改跟踪', 1.9),
  sampleRelease('origin-trace', 2, '新增批次质检报告，溯源码可以批量导出', 37),
  { ...sampleRelease('origin-trace', 1, '首次发布：茶园、批次与溯源码', 64), status: 'archived' },
];

/** A release without a package: a sample page stands in for its site. */
export function sampleRelease(projectId: string, version: number, releaseNotes: string, daysAgo = 0): StoredRelease {
  const id = `${projectId}-release-${version}`;
  const publishedAt = new Date(Date.now() - daysAgo * 86_400_000).toISOString();
  const hosting = { hostingProvider: 'vivor', hostingDeploymentId: id };
  return {
    id,
    projectId,
    version,
    status: 'active',
    deploymentStatus: 'ready',
    ...hosting,
    releaseNotes,
    publishedAt,
    createdAt: publishedAt,
  };
}
