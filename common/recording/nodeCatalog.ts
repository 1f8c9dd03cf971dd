import { stepActionLabels, stepActions } from '../skill/actions';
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

const [page, file, data, check, flow, more] = ['网页操作', '文件', '数据', '验证', '流程控制', '高级操作'];

/** The category of each action, and the reason if it can't be recorded. */
const placements: Record<StepAction, [category: string, reason?: string]> = {
  navigate: [page],
  click: [page],
  check: [page],
  hover: [page],
  input: [page],
  select: [page],
  upload: [file],
  download: [file],
  extract: [data],
  extractRecord: [data],
  verify: [check],
  assign: [data, '请在编辑器中选择已有变量'],
  wait: [flow],
  waitFor: [flow],
  forEach: [flow],
  if: [flow],
  while: [flow],
  break: [flow, '请在循环内部添加'],
  continue: [flow, '请在循环内部添加'],
  subflow: [flow, '请在编辑器中选择子流程'],
  drag: [more, '直接在网页上完成拖拽即可录制'],
  visualClick: [more],
  scroll: [more],
  key: [more],
  tab: [more],
  browser: [more],
  script: [data],
};

/** Every step action of the workflow editor, in the editor's order. */
export const RECORDING_NODE_CATALOG: readonly RecordingNode[] = stepActions.map(action => {
  const [category, reason] = placements[action];
  return { action, label: stepActionLabels[action], category, ...(reason && { recordable: false as const, reason }) };
});
