import type { ListIterationConfig } from '../../../../../common/browser/elementPicker';
import type { UiSnapshot } from '../../../../../common/locator';
import { describeAction, isStepAction } from '../../../../../common/skill/actions';
import { shownNameOf } from '../../../../../common/skill/fieldName';
import type { StepLocator } from '../../../../../common/skill/pageOperations';
import type { BrowserSkillSpec, BrowserSkillStep, StepAction } from '../../../../../common/skill/spec';
import { listOf, recordOf, textOf } from '../../../../../common/skill/values';
import { toValuesText, withoutKeys } from './dynamicValues';
import { summaryOf } from './locatorEdits';
import {
  ancestorsOf,
  branches,
  branchesOf,
  branchLabel,
  childIds,
  flattenStepTree,
  isWithin,
  type MoveTarget,
  moveStepInTree,
  replaceReferences,
  siblingsOf,
  subtreeOf,
  targetBeside,
} from './stepTree';
import { createStep, stepTitle, unusedId } from './workflowSpec';

// Every change in the editor is one of these functions, whether a button, a menu, a key or a drag triggers it.

export interface EditorState {
  spec: BrowserSkillSpec;
  /** The defaults of the dynamic values, as the JSON text that the user may edit. */
  valuesText: string;
  selectedId: string;
  breakpointId: string;
  /** Steps as they were before their action was changed, the latest first. */
  before: BrowserSkillStep[];
  notice: string;
  error: string;
}
export type Edit = (state: EditorState) => EditorState;

export const startEditing = (spec: BrowserSkillSpec): EditorState => ({
  spec,
  valuesText: toValuesText(spec.params ?? {}),
  selectedId: spec.steps[0]?.id ?? '',
  breakpointId: '',
  before: [],
  notice: '',
  error: '',
});

export const set =
  (fields: Partial<EditorState>): Edit =>
  state => ({ ...state, ...fields });

const withSteps = (state: EditorState, steps: BrowserSkillStep[], more?: Partial<EditorState>): EditorState => ({
  ...state,
  ...more,
  spec: { ...state.spec, steps },
});
const idsOf = (steps: BrowserSkillStep[]) => new Set(steps.map(({ id }) => id));

function locate({ spec }: EditorState, id: string) {
  const rows = flattenStepTree(spec.steps);
  return { rows, row: rows.find(({ step }) => step.id === id) };
}

function newStep(steps: BrowserSkillStep[], action: StepAction): BrowserSkillStep {
  const step = createStep(action, steps.length);
  return { ...step, id: unusedId(step.id, idsOf(steps)) };
}

export const patchMeta =
  (patch: BrowserSkillSpec['meta']): Edit =>
  state => ({ ...state, spec: { ...state.spec, meta: { ...recordOf(state.spec.meta), ...patch } } });

export const patchStep =
  (id: string, patch: Partial<BrowserSkillStep>): Edit =>
  state =>
    withSteps(
      state,
      state.spec.steps.map(step => (step.id === id ? { ...step, ...patch } : step)),
    );

/** A title such as 点击「保存」, with the name of the new element. Whatever else the user has called the step stays. */
function titleFor({ locator, ui, intent }: BrowserSkillStep, target: StepLocator, caption?: string): string {
  const title = textOf(intent);
  const name = /[「“](.+)[」”]/s.exec(title)?.[1];
  // What a step reads changes from run to run, so its locator lacks the text.
  const ownText = listOf<NonNullable<UiSnapshot['siblings']>[number]>(ui?.siblings).find(({ isTarget }) => isTarget)?.text;
  if (!name || !JSON.stringify([locator, ui?.caption, ownText]).includes(name)) return title;
  const isField = /^(input|select|textarea)$/.test(target.tag ?? ''); // its text is what it holds
  const newName = (isField && shownNameOf(target, { caption })) || summaryOf(target) || textOf(caption);
  return newName && title.replace(name, () => newName);
}

/**
 * What changes in a step that gets another element. All that its recording tells of the old one would lead a run back there: the field's caption,
 * its surroundings, the answer of the site. `around` is the page around the new one.
 */
export function withTarget(step: BrowserSkillStep, target: StepLocator, around?: UiSnapshot): Partial<BrowserSkillStep> {
  const { ui } = step;
  const old = recordOf<StepLocator>(step.locator);
  if (old.css === target.css && old.xpath === target.xpath) return { locator: target };
  // In a list, the caption can be the name of one record.
  const caption = target.scope === 'loopItem' ? undefined : around?.caption;
  const isDoubleClick = ui?.doubleClick && old.tag === target.tag;
  // A plain click would untick a box that is already ticked.
  const setsState = old.toggle && /^(checkbox|switch|radio)$/.test(around?.inputType ?? '');
  return {
    intent: titleFor(step, target, caption),
    locator: { ...target, ...(setsState && { toggle: old.toggle, wantChecked: old.wantChecked }) },
    ...(ui && { ui: { ...(around ?? { url: ui.url }), caption, ...(isDoubleClick && { doubleClick: true }) } as UiSnapshot }),
  };
}

/** Without a target the step follows the selected one. */
export const addStep =
  (action: StepAction, target?: MoveTarget): Edit =>
  state => {
    const { rows, row } = locate(state, state.selectedId);
    const step = newStep(state.spec.steps, action);
    const steps = moveStepInTree([...state.spec.steps, step], step.id, target ?? (row ? targetBeside(rows, row, 'after') : {}));
    return steps ? withSteps(state, steps, { selectedId: step.id, notice: '' }) : state;
  };

/** Removes a step with the steps that the tree shows below it. */
export const removeStep =
  (id: string): Edit =>
  state => {
    const { rows, row } = locate(state, id);
    if (!row) return state;
    const removed = idsOf(subtreeOf(rows, row).map(({ step }) => step));
    const place = rows.indexOf(row);
    const kept = state.spec.steps.filter(step => !removed.has(step.id));
    return withSteps(state, replaceReferences(kept, removed), {
      selectedId: (rows[place + removed.size] ?? rows[place - 1])?.step.id ?? '',
      breakpointId: removed.has(state.breakpointId) ? '' : state.breakpointId,
      notice: `已删除节点“${stepTitle(row.step)}”`,
    });
  };

/** Puts a copy of a step, with copies of the steps below it, right after it. */
export const duplicateStep =
  (id: string): Edit =>
  state => {
    const { rows, row } = locate(state, id);
    if (!row) return state;
    const { steps } = state.spec;
    const originals = subtreeOf(rows, row).map(({ step }) => step);
    const taken = idsOf(steps);
    const copyIds = new Map(originals.map((step, place) => [step.id, unusedId(createStep(step.action, steps.length + place).id, taken)]));
    const copies = originals.map(step => {
      const copy: BrowserSkillStep = { ...structuredClone(step), id: copyIds.get(step.id)! };
      for (const branch of branches) if (step[branch]) copy[branch] = childIds(step, branch).map(child => copyIds.get(child) ?? child);
      return copy;
    });
    const next = moveStepInTree([...steps, ...copies], copies[0].id, targetBeside(rows, row, 'after'));
    return next ? withSteps(state, next, { selectedId: copies[0].id, notice: `已复制节点“${stepTitle(row.step)}”` }) : state;
  };

const targetOf = (action: string) => (isStepAction(action) ? describeAction(action).target : 'none');
const actsOnElement = (action: string) => ['element', 'ends'].includes(targetOf(action));
const asksCondition = (action: string) => targetOf(action) === 'condition';

/**
 * Changes a step's action. Children in a branch that the new action lacks are moved after the step. Whoever only looks at another action and goes
 * back finds all as it was.
 */
export const changeAction =
  (id: string, action: StepAction): Edit =>
  state => {
    const { rows, row } = locate(state, id);
    if (!row || row.step.action === action) return state;
    const old = row.step;
    const keeps = (needs: (action: string) => boolean) => needs(old.action) && needs(action);
    const { intent, enabled, failurePolicy, locator, condition } = old;
    const earlier = state.before.find(step => step.id === id && step.action === action);
    const start = earlier ?? createStep(action, 0);
    const step: BrowserSkillStep = {
      ...start,
      ...(keeps(actsOnElement) && locator && withTarget(start, locator)),
      ...{ id, intent, enabled, failurePolicy },
      ...(keeps(asksCondition) && condition && { condition }),
    };
    for (const branch of branchesOf(step)) step[branch] = childIds(old, branch);

    const after = targetBeside(rows, row, 'after');
    const freed = rows.filter(({ parentId, branch }) => parentId === id && branch && !branchesOf(step).includes(branch));
    const siblings = new Set(siblingsOf(rows, row).map(sibling => sibling.step.id));
    // Steps that an earlier change has moved out of their branch.
    const returning = branchesOf(step).flatMap(branch =>
      childIds(start, branch).flatMap(child => (siblings.has(child) ? { child, target: { parentId: id, branch } } : [])),
    );
    const moves = [...freed.map(row => ({ child: row.step.id, target: after })), ...returning];
    const changed = state.spec.steps.with(row.index, step);
    const moved = moves.reduce((steps, { child, target }) => moveStepInTree(steps, child, target) ?? steps, changed);
    return withSteps(state, moved, { before: [old, ...state.before] });
  };

export const moveStepToTarget =
  (id: string, target: MoveTarget): Edit =>
  state => {
    const { steps } = state.spec;
    if (id === target.beforeId) return state;
    if (isWithin(steps, id, target.parentId)) return { ...state, notice: '不能把容器节点移动到自身或它的子节点中' };
    const moved = moveStepInTree(steps, id, target);
    if (!moved) return state;
    const parent = steps.find(step => step.id === target.parentId);
    const place = parent ? `${stepTitle(parent)} / ${branchLabel(parent, target.branch || 'body')}` : '顶层流程';
    const notice = target.beforeId ? `已移动节点并调整顺序，当前位于“${place}”` : `已将节点移到“${place}”`;
    return withSteps(state, moved, { selectedId: id, notice });
  };

/** One place up (-1) or down (1) among its siblings; at either end it stays. */
export const shiftStep =
  (id: string, by: -1 | 1): Edit =>
  state => {
    const { rows, row } = locate(state, id);
    const siblings = row ? siblingsOf(rows, row) : [];
    const neighbour = row && siblings[siblings.indexOf(row) + by];
    return neighbour ? moveStepToTarget(id, targetBeside(rows, neighbour, by < 0 ? 'before' : 'after'))(state) : state;
  };

/** Wraps a step in a loop over the list that the picker found around its element. */
export const wrapStepInForEach =
  (id: string, listIteration: Partial<ListIterationConfig>, around?: UiSnapshot): Edit =>
  state => {
    const css = textOf(listIteration.over?.css).trim();
    if (!css || !listIteration.locator) return { ...state, error: '无法创建批量操作：没有识别到稳定的重复元素范围，请重新选择元素。' };
    const { rows, row } = locate(state, id);
    if (!row) return { ...state, error: '无法创建批量操作：原操作节点已被删除或变更，请重新选择。' };

    const own = withoutKeys(listIteration.locator, 'anchors', 'matchIndex', 'rect');
    const target = withTarget(row.step, { ...own, scope: 'loopItem', matchPolicy: 'unique' }, around);
    const aimed = patchStep(id, target)(state);
    const settings = { over: { ...listIteration.over, css }, mode: 'all' };
    const count = Math.max(2, Number(listIteration.count) || 0);
    const messages = {
      error: '',
      notice: `流程已更新：已创建“批量操作”，当前步骤将按页面顺序处理 ${count} 个元素。保存新版本后正式生效。`,
    };

    const loop = ancestorsOf(rows, row).find(({ step }) => step.action === 'forEach')?.step;
    if (loop?.id === row.parentId) return { ...patchStep(loop.id, settings)(aimed), ...messages, selectedId: loop.id };
    // In a branch within a loop, a second loop would go through the whole list again for each item.
    if (loop) return { ...aimed, error: '', notice: `这一步已在“${stepTitle(loop)}”中，将操作当前列表项里的这个元素。` };

    const made = {
      ...newStep(state.spec.steps, 'forEach'),
      ...settings,
      intent: `按顺序处理${stepTitle({ ...row.step, ...target })}`,
      body: [id],
    };
    const steps = replaceReferences(aimed.spec.steps, new Set([id]), [made.id]).toSpliced(row.index, 0, made);
    return withSteps(state, steps, { ...messages, selectedId: made.id });
  };
