import type { HrEmployeeArchiveDraft, HrEmployeeArchivePayload } from '../../../../../../common/api/hr';
import { useArchiveDraft } from './useArchiveDraft';
import { useArchiveSubmission } from './useArchiveSubmission';
import { useStoredVersions } from './useStoredVersions';

interface EditorStart {
  archiveId?: string;
  initialPayload?: HrEmployeeArchivePayload;
  draft?: HrEmployeeArchiveDraft;
  /** Receives the form with what others have changed meanwhile. */
  onMerged(payload: HrEmployeeArchivePayload): void;
}

/**
 * Saves drafts and submits the archive, on top of what others have changed in the same draft or archive meanwhile. Retrying after a lost
 * response doesn't create a second record.
 */
export function useArchiveSaving({ archiveId, initialPayload, draft: opened, onMerged }: EditorStart) {
  const editedArchive = archiveId ?? opened?.archiveId;
  const versions = useStoredVersions(
    { draft: opened?.formPayload, archive: archiveId ? initialPayload : opened?.archivePayload },
    onMerged,
  );
  const drafts = useArchiveDraft(opened, editedArchive, versions);
  const { submitting, ...submission } = useArchiveSubmission({ archiveId, editedArchive, drafts, versions });
  return {
    ...submission,
    draft: drafts.draft,
    saveDraft: drafts.save,
    saving: versions.merging || drafts.saving || submitting,
  };
}
