import { queryAll } from './paths';

// Some libraries draw a table's fixed columns a second time, in a table of their own that lies over the whole one. Their buttons are pressed there,
// while the rest of the record is only in the whole table.

const fixedPart = '[class*="table-fixed"], [class*="table__fixed"]';

/** The part with the fixed columns that an element is in. */
export const fixedPartOf = (element: Element) => element.closest(fixedPart);

/** Whether a cell of the whole table lies under the fixed columns, where another copy of it is shown. */
export function isUnderFixedColumns(cell: Element): boolean {
  const column = cell.matches('td') && cell.getAttribute('data-key');
  if (!column || fixedPartOf(cell)) return false;
  const table = cell.closest('[class*="table-main"]');
  const parts = Array.from(table?.parentElement?.children ?? []).filter(part => part.matches(fixedPart));
  return parts.some(part => part.querySelector(`td[data-key="${CSS.escape(column)}"]`));
}

/** The row of the whole table that continues a row of the fixed columns; any other element is whole itself. */
export function wholeRowOf(row: Element): Element {
  const part = row.matches('tr') ? fixedPartOf(row) : null;
  const rows = row.parentElement?.children;
  if (!part?.parentElement || !rows) return row;
  const bodies = queryAll(part.parentElement, 'tbody').filter(body => !fixedPartOf(body));
  return bodies.find(({ children }) => children.length === rows.length)?.children[Array.from(rows).indexOf(row)] ?? row;
}
