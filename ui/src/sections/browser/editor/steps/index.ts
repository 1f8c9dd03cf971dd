/*
 * Ties every step action to the React component that edits it, so that one lookup by a step's
 * action yields its editor. The table holds no logic: each editor takes the same StepEditorProps
 * and reports changes as patches through onChange.
 */
import type { ComponentType } from 'react';
import type { StepAction } from '../../../../../../common/skill/spec';
import { ConditionEditor, WaitForStepEditor, WhileStepEditor } from './conditionSteps';
import { AssignStepEditor, ScriptStepEditor, WaitStepEditor } from './dataSteps';
import {
  CheckStepEditor,
  ClickStepEditor,
  DragStepEditor,
  HoverStepEditor,
  InputStepEditor,
  KeyStepEditor,
  SelectStepEditor,
  VisualClickStepEditor,
} from './elementSteps';
import { ExtractRecordEditor, ExtractStepEditor } from './extractSteps';
import { DownloadStepEditor, UploadStepEditor } from './fileSteps';
import { ForEachStepEditor, LeaveLoopStepEditor } from './loopSteps';
import { BrowserStepEditor, NavigateStepEditor, ScrollStepEditor, TabStepEditor, VerifyStepEditor } from './pageSteps';
import { SubflowStepEditor } from './SubflowStepEditor';
import type { StepEditorProps } from './stepEditor';

/**
 * Record over StepAction makes the table exhaustive: adding an action to that union without an
 * entry here fails type checking, and so does an entry for an unknown action. break and continue
 * share one component, which reads step.action to choose its wording.
 */
export const stepEditors: Record<StepAction, ComponentType<StepEditorProps>> = {
  navigate: NavigateStepEditor,
  click: ClickStepEditor,
  check: CheckStepEditor,
  hover: HoverStepEditor,
  input: InputStepEditor,
  select: SelectStepEditor,
  upload: UploadStepEditor,
  download: DownloadStepEditor,
  extract: ExtractStepEditor,
  extractRecord: ExtractRecordEditor,
  verify: VerifyStepEditor,
  assign: AssignStepEditor,
  wait: WaitStepEditor,
  waitFor: WaitForStepEditor,
  forEach: ForEachStepEditor,
  if: ConditionEditor,
  while: WhileStepEditor,
  break: LeaveLoopStepEditor,
  continue: LeaveLoopStepEditor,
  subflow: SubflowStepEditor,
  drag: DragStepEditor,
  visualClick: VisualClickStepEditor,
  scroll: ScrollStepEditor,
  key: KeyStepEditor,
  tab: TabStepEditor,
  browser: BrowserStepEditor,
  script: ScriptStepEditor,
};
