import { describeAction, stepActions } from '../skill/actions';
import type { StepAction } from '../skill/spec';

/** One kind of step that the user can choose while recording, named as in the workflow editor. */
export interface RecordingNode {
  action: StepAction;
  label: string;
  category: string;
  /** Present, as false, only if the node can't be created from a single click on a page. */
  recordable?: false;
  reason?: string;
}

/** Every step action of the workflow editor, in the editor's order. */
export const RECORDING_NODE_CATALOG: readonly RecordingNode[] = stepActions.map(action => {
  const { label, category, unrecordable: reason } = describeAction(action);
  return { action, label, category, ...(reason && { recordable: false as const, reason }) };
});
