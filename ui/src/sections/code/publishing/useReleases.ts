import { useRecord } from '../../../kit';
import { withUserMessage } from '../store/failures';
import { loadReleases } from '../store/publishing';
import { useWorkspace, useWorkspaceState } from '../useWorkspace';

export const releasesName = 'code-releases';

/** A project's releases, newest first. They are read again when a run has submitted one. */
export function useReleases(projectId: string) {
  const ws = useWorkspace();
  const revision = useWorkspaceState(state => state.releasesRevision);
  return useRecord(releasesName, `${projectId}:${revision}`, () => withUserMessage('历史版本加载失败', () => loadReleases(ws, projectId)));
}
