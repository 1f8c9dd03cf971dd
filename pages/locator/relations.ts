import { alignment, itemLevelsIn, type LocatorRelation, maxItemLevels } from '../../common/locator';
import { modalSurfaceOf } from './dialogs';
import { partsOfRow } from './fixedColumns';
import { boxOf } from './readOnce';

export const tableRow = 'tr, [role="row"], .ant-table-row, .el-table__row, .arco-table-tr';
const cellContainer = 'td, th, [role="cell"], [role="gridcell"], [aria-colindex]';

function centreOf(element: Element) {
  const { left, top, width, height } = boxOf(element);
  return { x: left + width / 2, y: top + height / 2 };
}

function columnOf(element: Element): { table: Element; column: number } | undefined {
  const cell = element.closest(cellContainer);
  const table = cell?.closest('table, [role="grid"], [role="table"]');
  if (!cell || !table) return undefined;
  const column = Number(cell.getAttribute('aria-colindex')) || Array.from(cell.parentElement?.children ?? []).indexOf(cell) + 1;
  return column > 0 ? { table, column } : undefined;
}

/** Whether the container so many levels above an element holds another one. */
function isHeldAbove(one: Element, other: Element, levels: number): boolean {
  let container: Element | null = one;
  for (let level = 0; container && level < levels; level++) container = container.parentElement;
  return container?.contains(other) ?? false;
}

/** How many levels above a target the first element is that also holds another one: the distance of a `sameRow` anchor in an item of a list. */
export function levelsToItem(target: Element, auxiliary: Element): number {
  let levels = 1;
  while (levels < maxItemLevels && !isHeldAbove(target, auxiliary, levels)) levels++;
  return levels;
}

/** Whether two elements are in one row of a table or, if the distance is a number of levels, in one item of a list. */
export function inSameRow(one: Element, other: Element, distance = alignment): boolean {
  const levels = itemLevelsIn(distance);
  if (levels !== undefined) return isHeldAbove(one, other, levels);
  const [row, otherRow] = [one.closest(tableRow), other.closest(tableRow)];
  if (!row || !otherRow) return false;
  return row === otherRow || (row.parentElement !== otherRow.parentElement && partsOfRow(otherRow).includes(row));
}

/** Whether an element is in a row above or below another element's cell. Rows can be so low that their centres are close. */
function isAboveOrBelow(one: Element, other: Element): boolean {
  const [row, cell] = [one.closest(tableRow), other.closest(`${cellContainer}, ${tableRow}`)];
  if (!row || !cell || row.contains(cell)) return false;
  const [here, there] = [boxOf(row), boxOf(cell)];
  return Math.min(here.bottom, there.bottom) - Math.max(here.top, there.top) < Math.min(here.height, there.height) / 2;
}

export function inSameColumn(one: Element, other: Element): boolean {
  const here = columnOf(one);
  const otherColumn = columnOf(other);
  return !!here && !!otherColumn && here.table === otherColumn.table && here.column === otherColumn.column;
}

/** A target's relation to an auxiliary element. Containment is checked first: a user who picks a whole row means the container. */
export function relationBetween(target: Element, auxiliary: Element): LocatorRelation {
  if (auxiliary.contains(target)) return 'within';
  if (target.contains(auxiliary)) return 'contains';
  if (inSameRow(target, auxiliary)) return 'sameRow';
  if (inSameColumn(target, auxiliary)) return 'sameColumn';
  const from = centreOf(target);
  const to = centreOf(auxiliary);
  if (Math.abs(from.y - to.y) <= alignment && !isAboveOrBelow(target, auxiliary)) return 'sameRow';
  if (Math.abs(from.x - to.x) <= alignment) return 'sameColumn';
  return 'near';
}

/** A stored distance, where a missing, zero or unreadable one means 300. */
export const readDistance = (value: unknown) => Number(value) || 300;

/** Whether a candidate has the recorded relation to a reference element. */
export function matchesRelation(target: Element, reference: Element, relation: string, maxDistance = 300): boolean {
  const surface = modalSurfaceOf(reference);
  if (surface && modalSurfaceOf(target) !== surface) return false;
  if (relation === 'within') return reference.contains(target);
  if (relation === 'contains') return target.contains(reference);
  if (relation === 'near' && (reference.contains(target) || target.contains(reference))) return true;
  if (relation === 'sameRow' && inSameRow(target, reference, maxDistance)) return true;
  if (relation === 'sameColumn' && inSameColumn(target, reference)) return true;
  const from = centreOf(target);
  const to = centreOf(reference);
  if (relation === 'sameRow')
    return itemLevelsIn(maxDistance) === undefined && Math.abs(from.y - to.y) <= alignment && !isAboveOrBelow(target, reference);
  if (relation === 'sameColumn') return Math.abs(from.x - to.x) <= alignment;
  return Math.hypot(from.x - to.x, from.y - to.y) <= maxDistance;
}
