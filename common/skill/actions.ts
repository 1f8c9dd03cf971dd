import type { StepAction } from './spec';

interface ActionDescription {
  /** Its name in editor and recorder. */
  label: string;
  /** What it does, for the line that tells what a run is doing; by default its name. */
  activity?: string;
  category: '网页操作' | '文件' | '数据' | '验证' | '流程控制' | '高级操作';
  /** It runs other steps: those in its `body`, or an embedded flow. */
  runs?: 'body' | 'flow';
  /** Why it can't be created by a single click on a page. */
  unrecordable?: string;
}

const inLoop = '请在循环内部添加';

/** Every action of a step, in the order in which editor and recorder offer them. */
const descriptions = {
  navigate: { label: '打开网页', category: '网页操作' },
  click: { label: '点击', category: '网页操作' },
  check: { label: '勾选/取消勾选', category: '网页操作' },
  hover: { label: '鼠标悬停', category: '网页操作' },
  input: { label: '填写', category: '网页操作' },
  select: { label: '选择', category: '网页操作' },
  upload: { label: '上传文件', category: '文件' },
  download: { label: '下载文件', category: '文件' },
  extract: { label: '数据采集', category: '数据' },
  extractRecord: { label: '结构化采集', category: '数据' },
  verify: { label: '成果验证', activity: '验证结果', category: '验证' },
  assign: { label: '变量赋值', category: '数据', unrecordable: '请在编辑器中选择已有变量' },
  wait: { label: '等待', category: '流程控制' },
  waitFor: { label: '等待条件', category: '流程控制' },
  forEach: { label: '批量操作', category: '流程控制', runs: 'body' },
  if: { label: '条件分支', category: '流程控制', runs: 'body' },
  while: { label: '条件循环', category: '流程控制', runs: 'body' },
  break: { label: '退出循环', category: '流程控制', unrecordable: inLoop },
  continue: { label: '跳到下一轮', category: '流程控制', unrecordable: inLoop },
  subflow: { label: '调用子流程', activity: '执行子流程', category: '流程控制', runs: 'flow', unrecordable: '请在编辑器中选择子流程' },
  drag: { label: '拖拽', category: '高级操作', unrecordable: '直接在网页上完成拖拽即可录制' },
  visualClick: { label: '视觉定位点击', category: '高级操作' },
  scroll: { label: '滚动', activity: '滚动页面', category: '高级操作' },
  key: { label: '键盘按键', activity: '键盘操作', category: '高级操作' },
  tab: { label: '标签页', activity: '操作标签页', category: '高级操作' },
  browser: { label: '浏览器导航', category: '高级操作' },
  script: { label: 'Python 脚本', activity: '执行脚本', category: '数据' },
} satisfies Record<StepAction, ActionDescription>;

export const stepActions = Object.keys(descriptions) as StepAction[];

export const stepActionLabels = Object.fromEntries(stepActions.map(action => [action, descriptions[action].label])) as Record<
  StepAction,
  string
>;

export const isStepAction = (action: string): action is StepAction => Object.hasOwn(descriptions, action);

export const describeAction = (action: StepAction): ActionDescription => descriptions[action];

/** An action that a newer version has added is shown by its key. */
export const stepActionLabel = (action: string) => (isStepAction(action) ? descriptions[action].label : action);

/** The actions whose steps hold other steps in `body`, and `if` also in `elseBody`. */
export type ContainerAction = Extract<StepAction, 'forEach' | 'if' | 'while'>;

export const isContainerAction = (action: string): action is ContainerAction =>
  isStepAction(action) && describeAction(action).runs === 'body';

/** Whether an action runs other steps, its own or those of an embedded flow. */
export const runsOtherSteps = (action: string) => isStepAction(action) && describeAction(action).runs !== undefined;

/** The runner processes one list at a time. */
export const nestedLoop = '“批量操作”里不能直接放另一个“批量操作”，请用“条件分支”包住里面的那个';

export function failurePolicyLabel(policy: string | undefined): string {
  if (policy === 'continue') return '失败后继续下一步';
  return policy === 'ai' || policy === 'ask' ? '失败时让 AI 介入' : '失败时停止流程';
}
