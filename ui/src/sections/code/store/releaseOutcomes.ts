/*
 * Compares the releases recorded in submittedReleases with the server's list and posts a desktop
 * notice for those that have ended. A release still being built keeps its entry and is looked at
 * again on the next call. When at least one has ended, releasesRevision goes up by one to signal
 * the change.
 */
import type { CodeRelease } from '../../../api';
import { addDesktopNotice } from '../../../host/notices/store';
import { hasFailed, releaseState } from '../model/releaseStates';
import { submittedReleases } from './localState';
import type { Workspace } from './workspace';

const endedUnpublished = ['cancelled', 'superseded', 'deleted'];
/**
 * The status alone is not enough: a release still marked publishing has ended if its deployment
 * was superseded, for example. A missing deploymentStatus matches nothing in the list, so such a
 * release goes on waiting.
 */
const hasEnded = (release: CodeRelease) =>
  release.status !== 'publishing' || hasFailed(release) || endedUnpublished.includes(release.deploymentStatus ?? '');

/** Tells the user how submitted releases ended: the platform builds them after the run that submitted them. */
export async function reportReleaseOutcomes(ws: Workspace): Promise<void> {
  const submitted = Object.entries(submittedReleases.all());
  if (submitted.length === 0) return;
  const { releases } = await ws.api.listCodeReleases();
  // The empty array makes flatMap drop entries that are not listed or have not ended.
  const ended = submitted.flatMap(
    ([projectId, version]) => releases.find(entry => entry.projectId === projectId && entry.version === version && hasEnded(entry)) ?? [],
  );
  for (const release of ended) {
    // Cleared before the notice is added, so a later call does not report this release again.
    submittedReleases.set(release.projectId, undefined);
    // An archived release has been live, and was replaced before it could be reported.
    const isLive = ['active', 'archived'].includes(release.status) && !hasFailed(release);
    addDesktopNotice({
      id: `code-release-${release.id}-${release.deploymentStatus}`,
      type: 'task',
      failed: hasFailed(release),
      target: { section: 'code', projectId: release.projectId },
      title: `“${ws.projectOf(release.projectId)?.name ?? '应用'}”v${release.version} ${isLive ? '已上线' : releaseState(release).label}`,
      body: isLive ? '团队成员可以在“AI应用”中打开它' : release.deploymentError || '可以在“发布历史”中让 AI 检查并优化',
    });
  }
  if (ended.length > 0) ws.set({ releasesRevision: ws.get().releasesRevision + 1 });
}
