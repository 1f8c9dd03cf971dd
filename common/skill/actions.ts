import type { StepAction } from './spec';

/** The label of each action, in the order in which editor and recorder offer them. */
export const stepActionLabels: Record<StepAction, string> = {
  navigate: '打开网页',
  click: '点击',
  check: '勾选/取消勾选',
  hover: '鼠标悬停',
  input: '填写',
  select: '选择',
  upload: '上传文件',
  download: '下载文件',
  extract: '数据采集',
  extractRecord: '结构化采集',
  verify: '成果验证',
  assign: '变量赋值',
  wait: '等待',
  waitFor: '等待条件',
  forEach: '批量操作',
  if: '条件分支',
  while: '条件循环',
  break: '退出循环',
  continue: '跳到下一轮',
  subflow: '调用子流程',
  drag: '拖拽',
  visualClick: '视觉定位点击',
  scroll: '滚动',
  key: '键盘按键',
  tab: '标签页',
  browser: '浏览器导航',
  script: 'Python 脚本',
};

export const stepActions = Object.keys(stepActionLabels) as StepAction[];

export const isStepAction = (action: string): action is StepAction => Object.hasOwn(stepActionLabels, action);

/** An action that a newer version has added is shown by its key. */
export const stepActionLabel = (action: string) => (isStepAction(action) ? stepActionLabels[action] : action);

/** The actions whose steps hold other steps in `body`, and `if` also in `elseBody`. */
export type ContainerAction = Extract<StepAction, 'forEach' | 'if' | 'while'>;

export const isContainerAction = (action: string): action is ContainerAction =>
  action === 'forEach' || action === 'if' || action === 'while';

export function failurePolicyLabel(policy: string | undefined): string {
  if (policy === 'continue') return '失败后继续下一步';
  return policy === 'ai' || policy === 'ask' ? '失败时让 AI 介入' : '失败时停止流程';
}
