import { useState } from 'react';
import {
  cloneArchivePayload,
  type HrEmployeeArchiveDraft,
  type HrEmployeeArchivePayload,
  type HrLeaderConflict,
} from '../../../../../../common/api/hr';
import { ApiError, enterpriseApi } from '../../../../api';
import { isHrFeatureEnabled, toast, useSave } from '../../../../kit';
import type { useArchiveDraft } from './useArchiveDraft';
import type { StoredVersions } from './useStoredVersions';

interface Submission {
  payload: HrEmployeeArchivePayload;
  /** The user has agreed to replace the present leaders of departments. */
  confirmed: boolean;
  draft?: HrEmployeeArchiveDraft;
  /** Of the stored archive below the payload. */
  version?: string;
}

interface SubmissionSetting {
  /** The archive that was opened; without one, `drafts` holds what is submitted. */
  archiveId?: string;
  /** The archive that is changed, by itself or through a draft. */
  editedArchive?: string;
  drafts: ReturnType<typeof useArchiveDraft>;
  versions: StoredVersions;
}

/** How often an archive is merged again that others keep changing. */
const maxMerges = 3;

/** Stores the form as an archive. `conflicts` are the leaders whom this would replace. */
export function useArchiveSubmission({ archiveId, editedArchive, drafts, versions }: SubmissionSetting) {
  const [conflicts, setConflicts] = useState<HrLeaderConflict[]>([]);

  const submission = useSave(
    'hr-archives',
    async ({ payload, confirmed, draft, version }: Submission, call) => {
      const options = { departmentLeaderReplacementConfirmed: confirmed };
      const { archive } = await call.store<{ archive: { id: string } }>(
        archiveId ? { archive: { id: archiveId } } : undefined,
        key =>
          draft
            ? enterpriseApi.submitHrEmployeeArchiveDraft(draft.id, { ...payload, version: draft.version }, options, key)
            : enterpriseApi.createHrEmployeeArchive(payload, options, key),
        stored => enterpriseApi.updateHrEmployeeArchive(stored.archive.id, { ...payload, version }, options),
      );
      // A draft saved during this edit is now outdated, and submitting it later would undo the newer changes.
      // The archive is saved either way, so a draft that can't be deleted just stays in the drafts box.
      if (archiveId && draft) await enterpriseApi.deleteHrEmployeeArchiveDraft(draft.id).catch(() => undefined);
      return archive.id;
    },
    { failure: '提交档案失败', report: 'caller' },
  );

  /** The form over the stored archive, with that archive's version. */
  async function overArchive(payload: HrEmployeeArchivePayload) {
    if (editedArchive === undefined) return { payload };
    let version: string | undefined;
    const merged = await versions.overLatest('archive', payload, {
      async read() {
        const { archive } = await enterpriseApi.getHrEmployeeArchive(editedArchive);
        version = archive.version;
        return cloneArchivePayload(archive);
      },
    });
    return merged && { payload: merged, version };
  }

  async function submit(payload: HrEmployeeArchivePayload, confirmed: boolean, merges = 1): Promise<string | undefined> {
    const drafted = archiveId ? { payload, draft: drafts.draft } : await drafts.toSubmit(payload);
    const latest = drafted && (await overArchive(drafted.payload));
    if (!latest) return undefined;
    const outcome = await submission.run({ ...latest, confirmed, draft: drafted.draft });
    if (outcome.ok) {
      setConflicts([]);
      return outcome.value;
    }
    // Somebody else has saved since the archive was read.
    if (isChangedSince(outcome.cause) && merges < maxMerges) return submit(latest.payload, confirmed, merges + 1);
    const found = leaderConflictsOf(outcome.cause);
    if (found.length > 0 && isHrFeatureEnabled('department')) setConflicts(found);
    else toast.error(outcome.error);
    return undefined;
  }

  return {
    conflicts,
    dropConflicts: () => setConflicts([]),
    submitting: submission.busy,
    /** Returns the saved archive's id, or undefined after a failure or a conflict. */
    submit: (payload: HrEmployeeArchivePayload, confirmed: boolean) => submit(payload, confirmed),
  };
}

const isChangedSince = (error: unknown) => error instanceof ApiError && error.code === 'VERSION_CONFLICT';

const leaderConflictsOf = (error: unknown): HrLeaderConflict[] =>
  error instanceof ApiError && error.code === 'HR_DEPARTMENT_LEADER_CONFLICT' && Array.isArray(error.conflicts) ? error.conflicts : [];
