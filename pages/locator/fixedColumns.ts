import { queryAll } from './paths';

// Some libraries draw a table's fixed columns a second time, in a table of their own that lies over the whole one. Their buttons are pressed there,
// while the rest of the record is only in the whole table.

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

/** The parts of a table's row, itself first: the rows in the same place of the tables in one frame. Any other element is whole itself. */
export function partsOfRow(row: Element): Element[] {
  const rows = row.matches('tr') ? row.parentElement?.children : undefined;
  const part = rows && fixedPartOf(row);
  const frame = part ? part.parentElement : row.closest('table')?.parentElement?.closest(`:has(> ${fixedPart})`);
  if (!rows || !frame?.matches('[class*="table"]')) return [row];
  const place = Array.from(rows).indexOf(row);
  const others = queryAll(frame, 'tbody').filter(
    body =>
      body.children !== rows && body.children.length === rows.length && (part || fixedPartOf(body)) && !frame.contains(body.closest(sums)), // a single record isn't the sum below it
  );
  return [row, ...others.map(({ children }) => children[place])];
}

const textOf = (row: Element | undefined) => row?.textContent?.replace(/\s+/g, ' ').trim();

/**
 * For a row that says the same as its neighbour, such as one with only buttons: the row at its height in another table, whatever the tables'
 * names are.
 */
function rowBeside(row: Element): Element | undefined {
  const rows = row.matches('tr') ? Array.from(row.parentElement?.children ?? []) : [];
  const place = rows.indexOf(row);
  const text = textOf(row);
  if (rows.length < 2 || text !== textOf(rows[place + 1] ?? rows[place - 1])) return undefined;
  const { top } = row.getBoundingClientRect();
  let frame = row.closest('table')?.parentElement;
  for (let level = 0; frame && level < maxFrames; level++, frame = frame.parentElement) {
    const beside = queryAll(frame, 'tbody').flatMap(({ children }) => (children.length === rows.length ? children[place] : []));
    const whole = beside.find(other => textOf(other) !== text && Math.abs(other.getBoundingClientRect().top - top) < 3);
    if (whole) return whole;
  }
  return undefined;
}
const maxFrames = 6;

/** The row of the whole table that a row belongs to. */
export const wholeRowOf = (row: Element): Element =>
  (fixedPartOf(row) && partsOfRow(row).find(part => !fixedPartOf(part))) || rowBeside(row) || row;

/** The parts of the list's item that an element is in; none if it is in no item. */
export function partsOfItemAround(element: Element, itemCss: string): Element[] {
  const item = element.closest(itemCss);
  if (item) return partsOfRow(item);
  const row = element.closest('tr');
  const parts = row ? partsOfRow(row) : [];
  return parts.some(part => part.matches(itemCss)) ? parts : [];
}
