import { useState } from 'react';
import type { HrEmployeeArchiveDraft, HrEmployeeArchivePayload, HrLeaderConflict } from '../../../../../../common/api/hr';
import { ApiError, enterpriseApi } from '../../../../api';
import { isHrFeatureEnabled, toast, useSave } from '../../../../kit';
import { editorStepToDraftStep } from '../model/editorSteps';

type Submission = { payload: HrEmployeeArchivePayload; confirmed: boolean };

/** Saving a draft and submitting. A save whose answer was lost can be repeated without making a second record. */
export function useArchiveSaving(archiveId: string | undefined, givenDraft: HrEmployeeArchiveDraft | undefined) {
  const [draft, setDraft] = useState(givenDraft);
  const [conflicts, setConflicts] = useState<HrLeaderConflict[]>([]);

  const draftSave = useSave(
    'hr-archive-drafts',
    async ({ payload, step }: { payload: HrEmployeeArchivePayload; step: number }, call) => {
      const body = { payload, currentStep: editorStepToDraftStep(step), archiveId };
      const update = ({ id, version }: HrEmployeeArchiveDraft, key?: string) =>
        enterpriseApi.updateHrEmployeeArchiveDraft(id, { ...body, version }, key);
      // An update is keyed as well: after a lost answer only the repeated one tells the draft's new version.
      const answer = await call.store(
        undefined,
        key => (draft ? update(draft, key) : enterpriseApi.createHrEmployeeArchiveDraft(body, key)),
        saved => update(saved.draft),
      );
      setDraft(answer.draft);
    },
    { failure: '保存草稿失败' },
  );

  const submission = useSave(
    'hr-archives',
    async ({ payload, confirmed }: Submission, call) => {
      const options = { departmentLeaderReplacementConfirmed: confirmed };
      const { archive } = await call.store<{ archive: { id: string } }>(
        archiveId ? { archive: { id: archiveId } } : undefined,
        key =>
          draft
            ? enterpriseApi.submitHrEmployeeArchiveDraft(draft.id, { ...payload, version: draft.version }, options, key)
            : enterpriseApi.createHrEmployeeArchive(payload, options, key),
        stored => enterpriseApi.updateHrEmployeeArchive(stored.archive.id, payload, options),
      );
      return archive.id;
    },
    { failure: '提交档案失败', report: 'caller' },
  );

  return {
    draft,
    conflicts,
    dropConflicts: () => setConflicts([]),
    saving: draftSave.busy || submission.busy,
    saveDraft: async (payload: HrEmployeeArchivePayload, step: number) => (await draftSave.run({ payload, step })).ok,

    /** The id of the saved archive; nothing after a failure or a conflict. */
    async submit(input: Submission): Promise<string | undefined> {
      const outcome = await submission.run(input);
      if (outcome.ok) {
        setConflicts([]);
        return outcome.value;
      }
      const found = leaderConflictsOf(outcome.cause);
      if (found.length > 0 && isHrFeatureEnabled('department')) setConflicts(found);
      else toast.error(outcome.error);
      return undefined;
    },
  };
}

const leaderConflictsOf = (error: unknown): HrLeaderConflict[] =>
  error instanceof ApiError && error.code === 'HR_DEPARTMENT_LEADER_CONFLICT' && Array.isArray(error.conflicts) ? error.conflicts : [];
