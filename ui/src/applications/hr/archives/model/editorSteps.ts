import type { HrEmployeeArchiveDraft } from '../../../../../../common/api/hr';

export const editorStepTitles = ['个人与证件', '任职与薪资', '联系人与经历', '银行与附件', '确认提交'];

/** The step that shows a field which is required on submit. */
export const stepOfRequired = (key: string): number => (key === 'realName' ? 0 : 1);

// A draft stores its step as a number from 1 to 7, which maps onto the editor's five steps.
const storedSteps = [2, 3, 5, 6, 7];
const stepsOfStored = [0, 0, 1, 1, 2, 3, 4];

export const editorStepToDraftStep = (step: number): number => storedSteps[step];

export function draftStepToEditorStep(draft?: Pick<HrEmployeeArchiveDraft, 'currentStep' | 'formPayload'>): number {
  const step = draft && stepsOfStored[draft.currentStep - 1];
  if (!draft || step === undefined) return 0;
  return (draft.formPayload.schemaVersion ?? 1) < 2 ? Math.min(draft.currentStep - 1, 4) : step;
}
