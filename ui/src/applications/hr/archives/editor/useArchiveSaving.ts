import { useState } from 'react';
import type { HrEmployeeArchiveDraft, HrEmployeeArchivePayload, HrLeaderConflict } from '../../../../../../common/api/hr';
import { ApiError, enterpriseApi } from '../../../../api';
import { isHrFeatureEnabled, isRefusal, toast, useSave } from '../../../../kit';
import { editorStepToDraftStep } from '../model/editorSteps';

type Submission = { payload: HrEmployeeArchivePayload; confirmed: boolean };

/** Saves drafts and submits the archive. Retrying after a lost response doesn't create a second record. */
export function useArchiveSaving(archiveId: string | undefined, givenDraft: HrEmployeeArchiveDraft | undefined) {
  const [draft, setDraft] = useState(givenDraft);
  const [conflicts, setConflicts] = useState<HrLeaderConflict[]>([]);

  /** The step of a draft save that got no response: the server may have stored it. */
  const [unansweredStep, setUnansweredStep] = useState<number>();

  const draftSave = useSave(
    'hr-archive-drafts',
    async ({ payload, step }: { payload: HrEmployeeArchivePayload; step: number }, call) => {
      const body = { payload, currentStep: editorStepToDraftStep(step), archiveId };
      const update = ({ id, version }: HrEmployeeArchiveDraft, key?: string) =>
        enterpriseApi.updateHrEmployeeArchiveDraft(id, { ...body, version }, key);
      // Updates carry an idempotency key too: after a lost response, replaying the request is the only way to get the new version.
      const answer = await call.store(
        undefined,
        key => (draft ? update(draft, key) : enterpriseApi.createHrEmployeeArchiveDraft(body, key)),
        saved => update(saved.draft),
      );
      setDraft(answer.draft);
      return answer.draft;
    },
    { failure: '保存草稿失败' },
  );

  const submission = useSave(
    'hr-archives',
    async ({ payload, confirmed, draft }: Submission & { draft?: HrEmployeeArchiveDraft }, call) => {
      const options = { departmentLeaderReplacementConfirmed: confirmed };
      const { archive } = await call.store<{ archive: { id: string } }>(
        archiveId ? { archive: { id: archiveId } } : undefined,
        key =>
          draft
            ? enterpriseApi.submitHrEmployeeArchiveDraft(draft.id, { ...payload, version: draft.version }, options, key)
            : enterpriseApi.createHrEmployeeArchive(payload, options, key),
        stored => enterpriseApi.updateHrEmployeeArchive(stored.archive.id, payload, options),
      );
      // A draft saved during this edit is now outdated, and submitting it later would undo the newer changes.
      // The archive is saved either way, so a draft that can't be deleted just stays in the drafts box.
      if (archiveId && draft) await enterpriseApi.deleteHrEmployeeArchiveDraft(draft.id).catch(() => undefined);
      return archive.id;
    },
    { failure: '提交档案失败', report: 'caller' },
  );

  async function saveDraft(payload: HrEmployeeArchivePayload, step: number): Promise<HrEmployeeArchiveDraft | undefined> {
    const outcome = await draftSave.run({ payload, step });
    setUnansweredStep(outcome.ok || isRefusal(outcome.cause) ? undefined : step);
    return outcome.ok ? outcome.value : undefined;
  }

  return {
    draft,
    conflicts,
    dropConflicts: () => setConflicts([]),
    saving: draftSave.busy || submission.busy,
    saveDraft,

    /** Returns the saved archive's id, or undefined after a failure or a conflict. */
    async submit(input: Submission): Promise<string | undefined> {
      // That draft's id and version are needed first: without them it would be left behind, or the submission refused as outdated.
      const mustResave = unansweredStep !== undefined && !archiveId;
      const latestDraft = mustResave ? await saveDraft(input.payload, unansweredStep) : draft;
      if (mustResave && !latestDraft) return undefined;
      const outcome = await submission.run({ ...input, draft: latestDraft });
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
