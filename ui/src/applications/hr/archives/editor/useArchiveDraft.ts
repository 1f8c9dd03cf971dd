import { useState } from 'react';
import { cloneArchivePayload, type HrEmployeeArchiveDraft, type HrEmployeeArchivePayload } from '../../../../../../common/api/hr';
import { enterpriseApi, type RequestKey } from '../../../../api';
import { statusOf, toast, useSave } from '../../../../kit';
import { editorStepToDraftStep } from '../model/editorSteps';
import type { StoredVersions } from './useStoredVersions';

/** A draft and the form over it, which includes the changes of others. */
interface DraftedForm {
  payload: HrEmployeeArchivePayload;
  draft?: HrEmployeeArchiveDraft;
}

/** Saves the form as a draft; `editedArchive` is the archive that it changes. */
export function useArchiveDraft(opened: HrEmployeeArchiveDraft | undefined, editedArchive: string | undefined, versions: StoredVersions) {
  const [draft, setDraft] = useState(opened);
  const { known, overLatest } = versions;

  const saving = useSave(
    'hr-archive-drafts',
    async ({ payload, step, draft }: DraftedForm & { step: number }, call) => {
      const archivePayload = editedArchive === undefined ? undefined : known.archive;
      const body = { payload, currentStep: editorStepToDraftStep(step), archiveId: editedArchive, archivePayload };
      const update = ({ id, version }: HrEmployeeArchiveDraft, key: RequestKey) =>
        enterpriseApi.updateHrEmployeeArchiveDraft(id, { ...body, version }, key);
      // Updates carry an idempotency key too: after a lost response, replaying the request is the only way to get the new version.
      const answer = await call.store(
        undefined,
        key => (draft ? update(draft, key) : enterpriseApi.createHrEmployeeArchiveDraft(body, key)),
        saved => {
          const version = Math.max(saved.draft.version, draft?.version ?? 0);
          return update({ ...saved.draft, version }, call.requestKey.part(version));
        },
      );
      setDraft(answer.draft);
      known.draft = cloneArchivePayload(answer.draft.formPayload);
      return answer.draft;
    },
    { failure: '保存草稿失败' },
  );

  /** A draft that no longer exists is returned as undefined. */
  async function overDraft(payload: HrEmployeeArchivePayload, { id }: HrEmployeeArchiveDraft): Promise<DraftedForm | undefined> {
    let latest: HrEmployeeArchiveDraft | undefined;
    const merged = await overLatest('draft', payload, {
      whole: true,
      async read() {
        latest = await readDraft(id);
        return latest ? cloneArchivePayload(latest.formPayload) : known.draft;
      },
    });
    return merged && { payload: merged, draft: latest };
  }

  async function save(payload: HrEmployeeArchivePayload, step: number): Promise<DraftedForm | undefined> {
    const latest = draft ? await overDraft(payload, draft) : { payload };
    if (!latest) return undefined;
    const outcome = await saving.run({ ...latest, step });
    if (!outcome.ok) return undefined;
    if (draft && !latest.draft) toast.warning('原草稿已被其他人提交或删除，已另存为新草稿');
    return { payload: latest.payload, draft: outcome.value };
  }

  return {
    draft,
    saving: saving.busy,
    /** Returns undefined after a failure. */
    save,
    /** The form and the draft to submit with it. Returns undefined if the draft can't be read or the user goes back. */
    async toSubmit(payload: HrEmployeeArchivePayload): Promise<DraftedForm | undefined> {
      // Without its id and version, a draft whose response was lost would be left behind, or the submission refused as outdated.
      if (saving.unanswered) return save(payload, saving.unanswered.step);
      if (!draft) return { payload };
      const latest = await overDraft(payload, draft);
      // An earlier submission without a response may have removed the draft; repeating it returns the archive.
      return latest && { payload: latest.payload, draft: latest.draft ?? draft };
    },
  };
}

/** Undefined if the draft has been submitted or deleted. */
async function readDraft(id: string): Promise<HrEmployeeArchiveDraft | undefined> {
  try {
    return (await enterpriseApi.getHrEmployeeArchiveDraft(id)).draft;
  } catch (error) {
    if (statusOf(error) === 404) return undefined;
    throw error;
  }
}
