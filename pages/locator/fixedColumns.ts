import { queryAll } from './paths';

// Some libraries draw a table's fixed columns a second time, in a table of their own that lies over the whole one. Their buttons are pressed there,
// while the rest of the record is only in the whole table.

const fixedPart = '[class*="table-fixed"], [class*="table__fixed"]';
const wholeTable = '[class*="table-main"]';

/** The part with the fixed columns that an element is in. */
export const fixedPartOf = (element: Element) => element.closest(fixedPart);

/** Whether a box holds rows of fixed columns, which move when the whole table is scrolled. */
export const isScrolledWithTable = (box: Element) => box.scrollHeight > box.clientHeight && fixedPartOf(box) !== null;

/** Whether a cell of the whole table lies under the fixed columns, where another copy of it is shown. */
export function isUnderFixedColumns(cell: Element): boolean {
  const column = cell.matches('td') && cell.getAttribute('data-key');
  if (!column || fixedPartOf(cell)) return false;
  const table = cell.closest(wholeTable);
  const parts = Array.from(table?.parentElement?.children ?? []).filter(part => part.matches(fixedPart));
  return parts.some(part => part.querySelector(`td[data-key="${CSS.escape(column)}"]`));
}

/** All that a table shows of one of its rows: with fixed columns, rows of several tables. Any other element is whole itself. */
export function partsOfRow(row: Element): Element[] {
  const part = row.matches('tr') ? (fixedPartOf(row) ?? row.closest(wholeTable)) : null;
  const rows = row.parentElement?.children;
  if (!part?.parentElement || !rows) return [row];
  const bodies = queryAll(part.parentElement, 'tbody').filter(({ children }) => children.length === rows.length);
  const place = Array.from(rows).indexOf(row);
  return bodies.map(({ children }) => children[place]);
}

/** The row of the whole table that continues a row of the fixed columns. */
export const wholeRowOf = (row: Element) => (fixedPartOf(row) ? (partsOfRow(row).find(part => !fixedPartOf(part)) ?? row) : row);
