/*
 * Runs the archive wizard: it holds the current step, the errors of the last submit and the
 * question whether anything is unsaved. The payload comes from `useArchiveForm` and the requests
 * go through `useArchiveSaving`; both are joined into one `form` object that every editing step
 * receives. Saving a draft skips validation, while submitting validates first and may come back
 * with departments that already have a leader, which the user must confirm before a second
 * attempt.
 */
import { useEffect, useRef, useState } from 'react';
import { type HrEmployeeArchiveDraft, type HrEmployeeArchivePayload, validateArchivePayload } from '../../../../../../common/api/hr';
import { Box, Button, ConfirmDialog, guardFields, NoticeAlert, toast, useChanges, useUnsavedEdits } from '../../../../kit';
import { openArchivePayload, setEmploymentStatus } from '../model/archivePayload';
import { draftStepToEditorStep, editorStepTitles, stepOfRequired } from '../model/editorSteps';
import { ArchiveEmploymentStep } from './ArchiveEmploymentStep';
import { ArchiveIdentityStep } from './ArchiveIdentityStep';
import { ArchiveListEditor } from './ArchiveListEditor';
import { ArchiveMaterialsStep } from './ArchiveMaterialsStep';
import { ArchiveReviewStep } from './ArchiveReviewStep';
import { type ArchiveForm, useArchiveForm } from './useArchiveForm';
import { useArchiveSaving } from './useArchiveSaving';
import { useOrganisation } from './useOrganisation';
import { EmployeeArchiveStepBar, EmployeeArchiveWizardFooter, EmployeeArchiveWizardShell } from './wizardPieces';

export interface EmployeeArchiveEditorProps {
  /** A loaded archive, or the intake's result. */
  initialPayload?: HrEmployeeArchivePayload;
  /** The archive that is edited. */
  archiveId?: string;
  /** The draft that is continued. */
  draft?: HrEmployeeArchiveDraft;
  /**
   * Counts as true when left out.
   */
  canManage?: boolean;
  onReturnToArchiveManagement(): void;
  onDone(archiveId: string): void;
  onOpenDrafts?(): void;
}

/**
 * The lists of the third step, in the order in which they appear. Contracts are not among them.
 */
const historyLists = ['emergencyContacts', 'educations', 'workExperiences'] as const;

/** Edits an archive in five steps. The form is validated only on submit. */
export function EmployeeArchiveEditor(props: EmployeeArchiveEditorProps) {
  const { archiveId, canManage = true, onOpenDrafts } = props;
  // `initialPayload` wins over the draft's form if both are given.
  const { uploading, ...editing } = useArchiveForm(props.initialPayload ?? props.draft?.formPayload);
  const { draft, conflicts, dropConflicts, saving, saveDraft, submit } = useArchiveSaving({
    ...props,
    // A merged payload replaces the whole form, not single fields.
    onMerged: payload => editing.dispatch({ type: 'payload-replace', payload }),
  });
  // The function form reads the draft's step once, on mount. Later changes of the draft don't move
  // the user to another step.
  const [step, setStep] = useState(() => draftStepToEditorStep(props.draft));
  // Filled by a submit and left alone while the user types, so a message stays until the next
  // attempt.
  const [errors, setErrors] = useState<ArchiveForm['errors']>({});
  const fields = useRef<HTMLDivElement>(null);
  // Runs after the errors have been drawn, when the fields already carry `aria-invalid`. If the
  // faulty field belongs to a step that isn't open, nothing matches and the focus stays where it
  // is; the step bar then shows where to look.
  useEffect(() => {
    // Its message may be far down in a long step.
    if (Object.keys(errors).length > 0) fields.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
  }, [errors]);
  // Uploading and saving are one `busy` to the steps. It also locks the step bar and the footer,
  // so changing steps can't unmount an image slot in the middle of its upload.
  const form: ArchiveForm = { ...editing, errors, busy: uploading || saving };
  const organisation = useOrganisation(form);
  const { payload, busy } = form;
  // What the intake has read and uploaded is stored nowhere yet.
  const blank = () => setEmploymentStatus(openArchivePayload(), payload.employment.employmentStatus);
  // An existing archive or a draft is compared with its own form, a new archive with a blank one.
  // The blank form takes over the current employment status, so the status alone doesn't count as
  // an edit.
  const { changed, settle } = useChanges(payload, archiveId || draft ? payload : blank());
  const leave = useUnsavedEdits(changed, { staysOpen: true });

  // Settles on the payload that came back, not on the one that was sent. The result is handed on
  // because a falsy one tells the caller that nothing was stored.
  async function storeDraft() {
    const saved = await saveDraft(payload, step);
    if (saved) settle(saved.payload);
    return saved;
  }

  // Called with `false` from the footer and with `true` from the dialog about existing leaders;
  // both go through validation. Without an id from `submit` the wizard stays open, which covers a
  // conflict that waits for confirmation.
  async function checkAndSubmit(confirmed: boolean) {
    const found = validateArchivePayload(payload);
    setErrors(found);
    if (Object.keys(found).length > 0) return toast.warning('请补全必填信息后提交');
    const savedId = await submit(payload, confirmed);
    if (savedId) props.onDone(savedId);
  }

  // What was missing at the last submit and still is.
  const missing = validateArchivePayload(payload);
  // Validating again on each render clears the mark of a step as soon as its gaps are filled. If a
  // submit found two missing fields and one has been filled since, just the step of the other
  // stays marked. A field emptied after the submit is not marked until the next one, as it isn't
  // in `errors`.
  const incompleteSteps = Object.keys(errors)
    .filter(key => key in missing)
    .map(stepOfRequired);
  const leaders = conflicts.map(conflict => `${conflict.departmentName}（${conflict.currentLeaderName}）`).join('、');
  // The drafts button moves on if nothing has changed or the draft was stored; a failed save keeps
  // the user here with the edits. One step is mounted at a time, so whatever must outlive a step
  // change has to be in `form` or in this component.
  return (
    <EmployeeArchiveWizardShell
      activeStep={step}
      title={archiveId ? '编辑员工档案' : draft ? '继续填写员工档案' : '添加员工档案'}
      description="完整填写员工资料，支持随时保存至草稿箱"
      actions={
        <>
          <Button variant="outlined" onClick={() => leave(props.onReturnToArchiveManagement)}>
            返回档案管理
          </Button>
          {onOpenDrafts && (
            <Button
              variant="outlined"
              disabled={busy}
              onClickCapture={guardFields}
              onClick={async () => (!changed || (await storeDraft())) && onOpenDrafts()}
            >
              草稿箱
            </Button>
          )}
        </>
      }
      navigation={
        <EmployeeArchiveStepBar
          steps={editorStepTitles}
          activeStep={step}
          incomplete={incompleteSteps}
          disabled={busy}
          onStepChange={setStep}
        />
      }
      footer={
        <EmployeeArchiveWizardFooter
          isEditMode={!!archiveId}
          step={step}
          totalSteps={editorStepTitles.length}
          disabled={busy}
          onStepChange={setStep}
          onSaveDraft={storeDraft}
          onSubmit={() => checkAndSubmit(false)}
        />
      }
    >
      {uploading && <NoticeAlert severity="info">图片上传中，请稍候</NoticeAlert>}
      {/* What is typed now would be lost when the saved form takes its place. */}
      <Box ref={fields} inert={saving} sx={{ display: 'contents' }}>
        {step === 0 && <ArchiveIdentityStep form={form} />}
        {step === 1 && (
          <ArchiveEmploymentStep form={form} organisation={organisation} canManage={canManage} archiveId={archiveId ?? draft?.archiveId} />
        )}
        {step === 2 && historyLists.map(name => <ArchiveListEditor key={name} form={form} name={name} />)}
        {step === 3 && <ArchiveMaterialsStep form={form} />}
        {step === 4 && <ArchiveReviewStep payload={payload} organisation={organisation} />}
      </Box>
      {conflicts.length > 0 && (
        <ConfirmDialog
          open
          title="替换部门负责人"
          message={`以下部门已有负责人：${leaders}。确认后将替换为当前员工。`}
          confirmText="确认替换并保存"
          loading={saving}
          onConfirm={() => checkAndSubmit(true)}
          onCancel={dropConflicts}
        />
      )}
    </EmployeeArchiveWizardShell>
  );
}
