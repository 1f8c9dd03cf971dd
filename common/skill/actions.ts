import type { StepAction } from './spec';

interface ActionDescription {
  /** Its name in editor and recorder. */
  label: string;
  /** What it does, for the line that tells what a run is doing; by default its name. */
  activity?: string;
  category: '网页操作' | '文件' | '数据' | '验证' | '流程控制' | '高级操作';
  /**
   * What it does to a page: `reveals` (scrolls or moves the pointer), `fills` (only the page's own scripts react), `sets` (sets a field by a
   * click, which may submit the form), `submits` (may submit what was filled in), `confirms` (the same, and the last one in a dialog closes it),
   * `leaves` (opens another document or tab), `reads` (collects data), `checks`, or `nothing`. A container does what its steps do.
   */
  does: 'reveals' | 'fills' | 'sets' | 'submits' | 'confirms' | 'leaves' | 'reads' | 'checks' | 'nothing' | 'contains';
  /** The page that it needs: `none`, one that is `open`, that has `arrived`, or that has also `searched` for what was typed last. */
  page: 'none' | 'open' | 'arrived' | 'searched';
  /** Where the step describes the elements that it works on: `element` is its locator, `optional` one that can be missing, `ends` those of a drag. */
  target: 'none' | 'element' | 'optional' | 'focus' | 'ends' | 'fields' | 'condition' | 'list';
  /** What it uses on the user's computer. The user is asked before it gets its files or runs its code. */
  computer: 'nothing' | 'takes files' | 'saves files' | 'runs code';
  /** It runs other steps: those in its `body`, or an embedded flow. */
  runs?: 'body' | 'flow';
  /** Why it can't be created by a single click on a page. */
  unrecordable?: string;
}

const inLoop = '请在循环内部添加';
/** A step that doesn't touch a page. */
const noPage = { does: 'nothing', page: 'none', target: 'none' } as const;
const container = { does: 'contains', page: 'arrived', computer: 'nothing' } as const;

/** Every action of a step, in the order in which editor and recorder offer them. Runner, editor and recorder read here what it is. */
const descriptions = {
  navigate: { label: '打开网页', category: '网页操作', does: 'leaves', page: 'open', target: 'none', computer: 'nothing' },
  click: { label: '点击', category: '网页操作', does: 'confirms', page: 'searched', target: 'element', computer: 'nothing' },
  check: { label: '勾选/取消勾选', category: '网页操作', does: 'sets', page: 'searched', target: 'element', computer: 'nothing' },
  hover: { label: '鼠标悬停', category: '网页操作', does: 'reveals', page: 'searched', target: 'element', computer: 'nothing' },
  input: { label: '填写', category: '网页操作', does: 'fills', page: 'arrived', target: 'element', computer: 'nothing' },
  select: { label: '选择', category: '网页操作', does: 'sets', page: 'arrived', target: 'element', computer: 'nothing' },
  upload: { label: '上传文件', category: '文件', does: 'sets', page: 'arrived', target: 'element', computer: 'takes files' },
  download: { label: '下载文件', category: '文件', does: 'submits', page: 'searched', target: 'element', computer: 'saves files' },
  extract: { label: '数据采集', category: '数据', does: 'reads', page: 'searched', target: 'optional', computer: 'saves files' },
  extractRecord: { label: '结构化采集', category: '数据', does: 'reads', page: 'searched', target: 'fields', computer: 'saves files' },
  verify: {
    ...{ label: '成果验证', activity: '验证结果', category: '验证' },
    ...{ does: 'checks', page: 'arrived', target: 'optional', computer: 'nothing' },
  },
  assign: { label: '变量赋值', category: '数据', ...noPage, computer: 'nothing', unrecordable: '请在编辑器中选择已有变量' },
  wait: { label: '等待', category: '流程控制', ...noPage, computer: 'nothing' },
  waitFor: { label: '等待条件', category: '流程控制', does: 'checks', page: 'none', target: 'condition', computer: 'nothing' },
  forEach: { label: '批量操作', category: '流程控制', ...container, target: 'list', runs: 'body' },
  if: { label: '条件分支', category: '流程控制', ...container, target: 'condition', runs: 'body' },
  while: { label: '条件循环', category: '流程控制', ...container, target: 'condition', runs: 'body' },
  break: { label: '退出循环', category: '流程控制', ...noPage, computer: 'nothing', unrecordable: inLoop },
  continue: { label: '跳到下一轮', category: '流程控制', ...noPage, computer: 'nothing', unrecordable: inLoop },
  subflow: {
    ...{ label: '调用子流程', activity: '执行子流程', category: '流程控制' },
    ...{ ...container, target: 'none', runs: 'flow', unrecordable: '请在编辑器中选择子流程' },
  },
  drag: {
    ...{ label: '拖拽', category: '高级操作', does: 'submits', page: 'searched', target: 'ends', computer: 'nothing' },
    unrecordable: '直接在网页上完成拖拽即可录制',
  },
  visualClick: { label: '视觉定位点击', category: '高级操作', does: 'submits', page: 'searched', target: 'optional', computer: 'nothing' },
  scroll: {
    ...{ label: '滚动', activity: '滚动页面', category: '高级操作' },
    ...{ does: 'reveals', page: 'arrived', target: 'optional', computer: 'nothing' },
  },
  key: {
    ...{ label: '键盘按键', activity: '键盘操作', category: '高级操作' },
    ...{ does: 'submits', page: 'arrived', target: 'focus', computer: 'nothing' },
  },
  tab: {
    ...{ label: '标签页', activity: '操作标签页', category: '高级操作' },
    ...{ does: 'leaves', page: 'open', target: 'none', computer: 'nothing' },
  },
  browser: { label: '浏览器导航', category: '高级操作', does: 'leaves', page: 'open', target: 'none', computer: 'nothing' },
  script: { label: 'Python 脚本', activity: '执行脚本', category: '数据', ...noPage, computer: 'runs code' },
} satisfies Record<StepAction, ActionDescription>;

export const stepActions = Object.keys(descriptions) as StepAction[];

export const isStepAction = (action: string): action is StepAction => Object.hasOwn(descriptions, action);

export const describeAction = (action: StepAction): ActionDescription => descriptions[action];

export const stepActionLabels = Object.fromEntries(stepActions.map(action => [action, describeAction(action).label])) as Record<
  StepAction,
  string
>;

/** Whether an action does one of these things. One that only a newer version knows does none. */
const does =
  (...kinds: ActionDescription['does'][]) =>
  (action: string) =>
    isStepAction(action) && kinds.includes(describeAction(action).does);

export const maySubmit = does('sets', 'submits', 'confirms');
/** Whether what was filled in before is done with afterwards. */
export const endsForm = does('submits', 'confirms');
export const closesDialog = does('confirms');
export const readsData = does('reads');
/** Whether a page can show something else after a step, or after the steps that it runs. */
export const changesPage = does('reveals', 'fills', 'sets', 'submits', 'confirms', 'leaves', 'contains');

/** Whether an action uses something of the user's computer. */
export const uses = (action: string, what: ActionDescription['computer']) =>
  isStepAction(action) && describeAction(action).computer === what;

/** An action that a newer version has added is shown by its key. */
export const stepActionLabel = (action: string) => (isStepAction(action) ? describeAction(action).label : action);

type Descriptions = typeof descriptions;
/** The actions that have one of these values in a column. */
type ActionWith<Column extends keyof ActionDescription, Value> = {
  [Action in keyof Descriptions]: Descriptions[Action] extends Record<Column, Value> ? Action : never;
}[keyof Descriptions];

/** The actions whose steps run without a page. */
export type ActionWithoutPage = ActionWith<'page', 'none'>;
/** Those for which `maySubmit` is true. */
export type SubmittingAction = ActionWith<'does', 'sets' | 'submits' | 'confirms'>;
/** What the steps of an action use on the user's computer. */
export type ComputerUseOf<Action extends StepAction> = Descriptions[Action]['computer'];

/** The actions whose steps hold other steps in `body`, and `if` also in `elseBody`. */
export type ContainerAction = Extract<StepAction, 'forEach' | 'if' | 'while'>;

export const isContainerAction = (action: string): action is ContainerAction =>
  isStepAction(action) && describeAction(action).runs === 'body';

/** Whether a step of this kind is recorded by a click on the element that it works on. */
export function picksElement(action: string): boolean {
  if (!isStepAction(action)) return false;
  const { target, runs, unrecordable } = describeAction(action);
  return !runs && !unrecordable && ['element', 'optional', 'fields', 'condition'].includes(target);
}

/** Whether an action runs other steps, its own or those of an embedded flow. */
export const runsOtherSteps = (action: string) => isStepAction(action) && describeAction(action).runs !== undefined;

/** The runner processes one list at a time. */
export const nestedLoop = '“批量操作”里不能直接放另一个“批量操作”，请用“条件分支”包住里面的那个';

export function failurePolicyLabel(policy: string | undefined): string {
  if (policy === 'continue') return '失败后继续下一步';
  return policy === 'ai' || policy === 'ask' ? '失败时让 AI 介入' : '失败时停止流程';
}
