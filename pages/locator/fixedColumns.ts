import { modalSurfaceOf } from './dialogs';
import { boxOf } from './readOnce';

// Some libraries draw a table's fixed columns a second time, in a table of their own that lies over the whole one. Their buttons are pressed there,
// while the rest of the record is only in the whole table. Other pages put tables side by side that look like one.

/** Such names of a whole table only say that it has a fixed header or fixed columns. */
const wholeTable = '[class*="table-fixed-header"], [class*="table-fixed-column"]';
const fixedPart = `:is([class*="table-fixed"], [class*="table__fixed"]):not(table, ${wholeTable})`;
const sums = '[class*="footer"], [class*="total"]';

/** The part with the fixed columns that an element is in. */
export function fixedPartOf(element: Element): Element | null {
  const part = element.closest(fixedPart);
  return (part?.parentElement && fixedPartOf(part.parentElement)) ?? part;
}

/** Whether a box holds rows of fixed columns, which move when the whole table is scrolled. */
export const isScrolledWithTable = (box: Element) => box.scrollHeight > box.clientHeight && fixedPartOf(box) !== null;

/** Whether a cell of the whole table lies under the fixed columns, where another copy of it is shown. */
export function isUnderFixedColumns(cell: Element): boolean {
  const column = cell.matches('td') && cell.getAttribute('data-key');
  if (!column || fixedPartOf(cell)) return false;
  const table = cell.closest('[class*="table-main"]');
  const parts = Array.from(table?.parentElement?.children ?? []).filter(part => part.matches(fixedPart));
  return parts.some(part => part.querySelector(`td[data-key="${CSS.escape(column)}"]`));
}

/** Pixels by which the rows of two tables may differ in height, and be apart, and still look like one row. */
const tolerance = { height: 2, gap: 10 };

/** Whether a row goes on in another table: both are as high, at the same height, and touch or overlap. */
function goesOnIn(row: Element, other: Element): boolean {
  const [one, next] = [boxOf(row), boxOf(other)];
  const isLevel = [one.top - next.top, one.bottom - next.bottom].every(difference => Math.abs(difference) <= tolerance.height);
  const gap = Math.max(one.left, next.left) - Math.min(one.right, next.right);
  if (!isLevel || gap > tolerance.gap || next.height === 0 || row.contains(other) || other.contains(row)) return false;
  return modalSurfaceOf(row) === modalSurfaceOf(other); // a dialog's table can lie over one of the page
}

/** The parts of a table's row, itself first: the rows in the same place of the tables that make up one. Any other element is whole itself. */
export function partsOfRow(row: Element): Element[] {
  const own = row.matches('tbody > tr') ? (row.parentElement as HTMLTableSectionElement) : undefined;
  const count = own?.rows.length;
  const isAlike = (body: HTMLTableSectionElement) => body !== own && body.rows.length === count;
  const others = own ? Array.from(row.ownerDocument.getElementsByTagName('tbody')).filter(isAlike) : [];
  if (others.length === 0) return [row];
  const place = (row as HTMLTableRowElement).sectionRowIndex;
  const part = fixedPartOf(row);
  const frame = part ? part.parentElement : row.closest('table')?.parentElement?.closest(`:has(> ${fixedPart})`);
  const isInFrame = (body: Element) =>
    frame?.matches('[class*="table"]') && frame.contains(body) && (part || fixedPartOf(body)) && !frame.contains(body.closest(sums)); // a single record isn't the sum below it
  const parts = [row, ...others.filter(isInFrame).map(({ rows }) => rows[place])];
  const beside = new Set<Element>(others.map(({ rows }) => rows[place]).filter(other => !parts.includes(other)));
  // Between the first and the last part there can be another one.
  for (const known of parts) for (const other of beside) if (goesOnIn(known, other) && beside.delete(other)) parts.push(other);
  return parts;
}

/** The parts of a row that hold its whole text, from left to right: fixed columns only repeat some of it. */
export function wholeRowOf(row: Element): Element[] {
  const parts = partsOfRow(row).filter(part => !fixedPartOf(part));
  return parts.length > 0 ? parts.sort((one, other) => boxOf(one).left - boxOf(other).left) : [row];
}

/** The parts of the list's item that an element is in; none if it is in no item. */
export function partsOfItemAround(element: Element, itemCss: string): Element[] {
  const item = element.closest(itemCss);
  if (item) return partsOfRow(item);
  const row = element.closest('tr');
  const parts = row ? partsOfRow(row) : [];
  return parts.some(part => part.matches(itemCss)) ? parts : [];
}
