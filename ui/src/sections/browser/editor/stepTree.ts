import { isContainerAction } from '../../../../../common/skill/actions';
import type { BrowserSkillStep } from '../../../../../common/skill/spec';
import { listOf } from '../../../../../common/skill/values';

// A flow is one flat list whose containers name their children by id. These functions see it as a tree.

type Branch = 'body' | 'elseBody';
export const branches: Branch[] = ['body', 'elseBody'];

export interface TreeRow {
  step: BrowserSkillStep;
  /** Its index in the flat list. */
  index: number;
  depth: number;
  /** Empty at the top level, as is `branch`. */
  parentId: string;
  branch: Branch | '';
}

export interface MoveTarget {
  parentId?: string;
  branch?: Branch | '';
  /** When absent, the step goes to the end. */
  beforeId?: string;
}

export interface BranchDropZone {
  container: TreeRow;
  branch: Branch;
}

export const childIds = (step: BrowserSkillStep, branch: Branch) => listOf(step[branch]).map(String);
const allChildIds = (step: BrowserSkillStep) => [...childIds(step, 'body'), ...childIds(step, 'elseBody')];

/** The branches into which steps can be put. */
export function branchesOf({ action }: BrowserSkillStep): Branch[] {
  if (action === 'if') return branches;
  return isContainerAction(action) ? ['body'] : [];
}

export function branchLabel({ action }: BrowserSkillStep, branch: Branch): string {
  if (action === 'if') return branch === 'body' ? '条件成立' : '否则';
  return action === 'forEach' ? '批量步骤' : '条件循环体';
}

/** Every step once, in display order, even when references are missing, duplicated or circular. */
export function flattenStepTree(steps: BrowserSkillStep[]): TreeRow[] {
  const indexById = new Map(steps.map(({ id }, index) => [id, index]));
  const named = new Set(steps.flatMap(allChildIds));
  const visited = new Set<number>();
  const rows: TreeRow[] = [];
  function visit(index: number | undefined, depth = 0, parentId = '', branch: Branch | '' = '') {
    if (index === undefined || visited.has(index)) return;
    visited.add(index);
    const step = steps[index];
    rows.push({ step, index, depth, parentId, branch });
    for (const own of branches) for (const id of childIds(step, own)) visit(indexById.get(id), depth + 1, step.id, own);
  }
  for (const [index, { id }] of steps.entries()) if (!named.has(id)) visit(index);
  for (const index of steps.keys()) visit(index);
  return rows;
}

/** The steps that are reached from some ids, depth first and each once. */
function reachedFrom(steps: BrowserSkillStep[], ids: string[]): Set<BrowserSkillStep> {
  const byId = new Map(steps.map(step => [step.id, step]));
  const reached = new Set<BrowserSkillStep>();
  function visit(id: string) {
    const step = byId.get(id);
    if (!step || reached.has(step)) return;
    reached.add(step);
    allChildIds(step).forEach(visit);
  }
  ids.forEach(visit);
  return reached;
}

/** The list with every container followed by its descendants. */
const orderStepsByTree = (steps: BrowserSkillStep[], rootIds: string[]): BrowserSkillStep[] => [
  ...reachedFrom(steps, [...rootIds, ...steps.map(({ id }) => id)]),
];

export function stepDescendantIds(steps: BrowserSkillStep[], id: string): Set<string> {
  const step = steps.find(candidate => candidate.id === id);
  return new Set(step ? Array.from(reachedFrom(steps, allChildIds(step)), descendant => descendant.id) : []);
}

/** Replaces references in every branch; a step that names none of the ids stays the same object. */
export function replaceReferences(steps: BrowserSkillStep[], ids: Set<string>, replacement: string[] = []): BrowserSkillStep[] {
  return steps.map(step => {
    let changed = step;
    for (const branch of branches) {
      const children = childIds(step, branch);
      if (children.some(id => ids.has(id))) changed = { ...changed, [branch]: children.flatMap(id => (ids.has(id) ? replacement : id)) };
    }
    return changed;
  });
}

function inserted(ids: string[], id: string, beforeId?: string): string[] {
  const place = beforeId === undefined ? -1 : ids.indexOf(beforeId);
  return ids.toSpliced(place < 0 ? ids.length : place, 0, id);
}

/** The list with one step moved; undefined when the move is not allowed. */
export function moveStepInTree(steps: BrowserSkillStep[], id: string, target: MoveTarget): BrowserSkillStep[] | undefined {
  const { parentId, beforeId } = target;
  if (!steps.some(step => step.id === id) || isWithin(steps, id, parentId)) return undefined;
  const rootIds = flattenStepTree(steps).flatMap(({ depth, step }) => (depth === 0 && step.id !== id ? step.id : []));
  const freed = replaceReferences(steps, new Set([id]));
  if (!parentId) return orderStepsByTree(freed, inserted(rootIds, id, beforeId));

  const parent = freed.find(step => step.id === parentId);
  const branch = target.branch === 'elseBody' ? 'elseBody' : 'body';
  if (!parent || !branchesOf(parent).includes(branch)) return undefined;
  const filled = { ...parent, [branch]: inserted(childIds(parent, branch), id, beforeId) };
  return orderStepsByTree(freed.with(freed.indexOf(parent), filled), rootIds);
}

/** Whether `otherId` is the step itself or one of its descendants. */
export const isWithin = (steps: BrowserSkillStep[], id: string, otherId?: string) =>
  !!otherId && (otherId === id || stepDescendantIds(steps, id).has(otherId));

export const siblingsOf = (rows: TreeRow[], { parentId, branch }: TreeRow) =>
  rows.filter(row => row.parentId === parentId && row.branch === branch);

/** The place just before or after a row, in its own branch. */
export function targetBeside(rows: TreeRow[], row: TreeRow, position: 'before' | 'after'): MoveTarget {
  const siblings = siblingsOf(rows, row);
  const before = position === 'before' ? row : siblings[siblings.indexOf(row) + 1];
  return { parentId: row.parentId, branch: row.branch, beforeId: before?.step.id };
}

/** A row and the rows below it. */
export function subtreeOf(rows: TreeRow[], row: TreeRow): TreeRow[] {
  const start = rows.indexOf(row);
  let end = start + 1;
  while (rows[end]?.depth > row.depth) end++;
  return rows.slice(start, end);
}

/** The containers around a row, the nearest first. */
export function ancestorsOf(rows: TreeRow[], row: TreeRow): TreeRow[] {
  const parent = row.parentId ? rows.find(({ step }) => step.id === row.parentId) : undefined;
  return parent ? [parent, ...ancestorsOf(rows, parent)] : [];
}

/** For each row, the drop zones of the branches that end at it, deepest container first. */
export function branchDropZones(rows: TreeRow[]): Map<string, BranchDropZone[]> {
  const byId = new Map(rows.map(row => [row.step.id, row]));
  const zones = new Map<string, BranchDropZone[]>();
  for (const container of rows)
    for (const branch of branchesOf(container.step)) {
      const last = byId.get(childIds(container.step, branch).findLast(id => byId.has(id)) ?? '');
      const anchorId = (last ? subtreeOf(rows, last).at(-1)! : container).step.id;
      const stacked = [...(zones.get(anchorId) ?? []), { container, branch }];
      zones.set(
        anchorId,
        stacked.sort((one, other) => other.container.depth - one.container.depth),
      );
    }
  return zones;
}
