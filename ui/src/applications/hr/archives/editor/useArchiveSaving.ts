import { useRef, useState } from 'react';
import {
  cloneArchivePayload,
  type HrEmployeeArchiveDraft,
  type HrEmployeeArchivePayload,
  type HrLeaderConflict,
} from '../../../../../../common/api/hr';
import { ApiError, enterpriseApi, type RequestKey } from '../../../../api';
import { isEqual, isHrFeatureEnabled, type StoredRecord, statusOf, toast, useOverStored, useSave } from '../../../../kit';
import { archiveChangeTexts } from '../model/archiveChanges';
import { editorStepToDraftStep } from '../model/editorSteps';

interface Submission {
  payload: HrEmployeeArchivePayload;
  confirmed: boolean;
  draft?: HrEmployeeArchiveDraft;
  /** Of the stored archive below the payload. */
  version?: string;
}

/** How often an archive is merged again that others keep changing. */
const maxMerges = 3;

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
export function useArchiveSaving({ archiveId, initialPayload, draft: givenDraft, onMerged }: EditorStart) {
  const [draft, setDraft] = useState(givenDraft);
  const [conflicts, setConflicts] = useState<HrLeaderConflict[]>([]);
  const { layOver, busy: merging } = useOverStored();
  /** What is stored as far as this editor knows: its changes are the differences to that. */
  const known = useRef({
    draft: cloneArchivePayload(givenDraft?.formPayload ?? {}),
    archive: cloneArchivePayload((archiveId ? initialPayload : givenDraft?.archivePayload) ?? {}),
  });

  /** Lays the form over the stored draft or archive. Returns undefined if that can't be read or the user goes back. */
  async function overLatest(
    part: 'draft' | 'archive',
    payload: HrEmployeeArchivePayload,
    stored: Pick<StoredRecord<HrEmployeeArchivePayload>, 'read' | 'whole'>,
  ): Promise<HrEmployeeArchivePayload | undefined> {
    const merged = await layOver(known.current[part], payload, { ...archiveChangeTexts, ...stored });
    if (!merged) return undefined;
    const { value, current } = merged;
    known.current[part] = current;
    if (!isEqual(value, payload)) onMerged(value);
    return value;
  }

  /** The form over the latest version of its draft. A draft that no longer exists is returned as undefined. */
  async function overDraft(payload: HrEmployeeArchivePayload, own: HrEmployeeArchiveDraft) {
    let latest: HrEmployeeArchiveDraft | undefined;
    const merged = await overLatest('draft', payload, {
      whole: true,
      async read() {
        latest = await readDraft(own.id);
        return latest ? cloneArchivePayload(latest.formPayload) : known.current.draft;
      },
    });
    return merged && { payload: merged, draft: latest };
  }

  const draftSave = useSave(
    'hr-archive-drafts',
    async ({ payload, step, draft }: { payload: HrEmployeeArchivePayload; step: number; draft?: HrEmployeeArchiveDraft }, call) => {
      const editedArchive = archiveId ?? givenDraft?.archiveId;
      const archivePayload = editedArchive === undefined ? undefined : known.current.archive;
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
      known.current.draft = cloneArchivePayload(answer.draft.formPayload);
      return answer.draft;
    },
    { failure: '保存草稿失败' },
  );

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

  /** Returns the draft and the form that it was saved from, which includes the changes of others; undefined after a failure. */
  async function saveDraft(payload: HrEmployeeArchivePayload, step: number) {
    const latest = draft ? await overDraft(payload, draft) : { payload, draft };
    if (!latest) return undefined;
    const outcome = await draftSave.run({ ...latest, step });
    if (!outcome.ok) return undefined;
    if (draft && !latest.draft) toast.warning('原草稿已被其他人提交或删除，已另存为新草稿');
    return { payload: latest.payload, draft: outcome.value };
  }

  /** Returns the saved archive's id, or undefined after a failure or a conflict. */
  async function submit({ payload, confirmed }: Submission, merges = 1): Promise<string | undefined> {
    let latest: { payload: HrEmployeeArchivePayload; draft?: HrEmployeeArchiveDraft } | undefined = { payload, draft };
    if (!archiveId && draftSave.unanswered) {
      // That draft's id and version are needed first: without them it would be left behind, or the submission refused as outdated.
      latest = await saveDraft(payload, draftSave.unanswered.step);
    } else if (!archiveId && draft) {
      latest = await overDraft(payload, draft);
      // An earlier submission without a response may have removed the draft; repeating it returns the archive.
      if (latest) latest.draft ??= draft;
    }
    const editedArchive = archiveId ?? draft?.archiveId;
    let version: string | undefined;
    const merged =
      latest && editedArchive !== undefined
        ? await overLatest('archive', latest.payload, {
            async read() {
              const { archive } = await enterpriseApi.getHrEmployeeArchive(editedArchive);
              version = archive.version;
              return cloneArchivePayload(archive);
            },
          })
        : latest?.payload;
    if (!latest || !merged) return undefined;
    setDraft(latest.draft);
    const outcome = await submission.run({ payload: merged, confirmed, draft: latest.draft, version });
    if (outcome.ok) {
      setConflicts([]);
      return outcome.value;
    }
    // Somebody else has saved since the archive was read.
    if (isChangedSince(outcome.cause) && merges < maxMerges) return submit({ payload: merged, confirmed }, merges + 1);
    const found = leaderConflictsOf(outcome.cause);
    if (found.length > 0 && isHrFeatureEnabled('department')) setConflicts(found);
    else toast.error(outcome.error);
    return undefined;
  }

  return {
    draft,
    conflicts,
    dropConflicts: () => setConflicts([]),
    saving: merging || draftSave.busy || submission.busy,
    saveDraft,
    submit,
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

const isChangedSince = (error: unknown) => error instanceof ApiError && error.code === 'VERSION_CONFLICT';

const leaderConflictsOf = (error: unknown): HrLeaderConflict[] =>
  error instanceof ApiError && error.code === 'HR_DEPARTMENT_LEADER_CONFLICT' && Array.isArray(error.conflicts) ? error.conflicts : [];
