import type { RunRow } from '../../../../../common/api/browser';
import { subjectOf } from '../../../../../common/skill/fieldName';
import { fieldLabel, isAsked, type RunParamField } from '../../../../../common/skill/parameters';
import { textOf } from '../../../../../common/skill/values';

/** An imported sheet, kept so that its header line and its columns can be put right. */
export interface ParsedSheet {
  /** The lines that hold something. */
  lines: string[][];
  /** The number of each of them in the sheet, as the user sees it. */
  numbers: number[];
  /** The place of the header in `lines`, or -1 without one. Undefined until the user has decided: the sheet isn't run before. */
  headerLine?: number;
  /** The names of the columns, each of them once. */
  headers: string[];
}
type HeaderByField = Record<string, string>;

/** Titles, dates and names of departments stand above a header. */
export const maxHeaderLine = 10;

/** Normalises a name for comparison: ignores case, character width, whitespace and punctuation. */
const plain = (name: string) =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{P}]/gu, '');
const namesOf = (field: RunParamField, hints: HeaderByField) =>
  [hints[field.name] ?? '', field.description, subjectOf(field.description), field.name].map(plain).filter(Boolean);

const subject = ({ description }: RunParamField) => plain(subjectOf(description));
/** Whether a header is a part of what a field asks for. A choice is taken from the sheet only by its exact name. */
const isAlike = (field: RunParamField, header: string) =>
  isAsked(field) && plain(header).length > 1 && /\p{L}/u.test(header) && subject(field).includes(plain(header));
/** 客户姓名 for a field that asks for 姓名. */
const isMoreExact = (field: RunParamField, header: string) =>
  isAsked(field) && subject(field).length > 1 && plain(header).includes(subject(field));

/** How many fields a line names. Only a line that stands out from those above it may do so in other words than the fields. */
function countNamed(lines: string[][], place: number, fields: RunParamField[], hints: HeaderByField): number {
  const [line, next] = lines.slice(place);
  const cells = line.map(plain);
  const isNamed = (field: RunParamField) => namesOf(field, hints).some(name => cells.includes(name));
  const widthOf = (one: string[]) => one.filter(Boolean).length;
  if (lines.slice(0, place).some(above => widthOf(above) >= widthOf(line))) return fields.filter(isNamed).length;
  const named = fields.filter(field => isNamed(field) || line.some(cell => isAlike(field, cell))).length;
  // Values such as 测试姓名 may contain these words too, so one column doesn't make a header line, nor do words that the next line repeats.
  const countIn = (one: string[]) => one.filter(cell => fields.some(field => isMoreExact(field, cell))).length;
  return named || (next && countIn(line) > 1 && countIn(next) === 0 ? countIn(line) : 0);
}

function findHeaderLine(lines: string[][], fields: RunParamField[], hints: HeaderByField): number | undefined {
  const counts = lines.slice(0, maxHeaderLine).map((_, place) => countNamed(lines, place, fields, hints));
  const most = Math.max(...counts);
  if (most > 0) return counts.indexOf(most);
  // A header alone would be of no use.
  return lines.length === 1 ? -1 : undefined;
}

/** The sum below the rows, and who has made the sheet, are no rows. */
const maxFooterLines = 3;
const isTotal = (line: string[]) => /^(合计|总计|小计|共计|总和)[:：]?$/.test(line.find(Boolean)?.replace(/\s/g, '') ?? '');

export function readSheetColumns(cells: unknown[][], fields: RunParamField[], hints: HeaderByField): ParsedSheet {
  const texts = cells.map(line => Array.from(line, cell => textOf(cell).trim()));
  const numbers = texts.flatMap((line, place) => (line.some(Boolean) ? place + 1 : []));
  const all = numbers.map(number => texts[number - 1]);
  const total = all.findIndex((line, place) => place > 0 && place >= all.length - maxFooterLines && isTotal(line));
  const lines = total < 0 ? all : all.slice(0, total);
  return withHeaderLine({ lines, numbers }, lines.length > 0 ? findHeaderLine(lines, fields, hints) : -1);
}

export function withHeaderLine({ lines, numbers }: Pick<ParsedSheet, 'lines' | 'numbers'>, headerLine?: number): ParsedSheet {
  const names = lines[headerLine ?? -1] ?? [];
  const width = lines.reduce((most, line) => Math.max(most, line.length), 0);
  const headers = Array.from({ length: width }, (_, index) => {
    const name = names[index];
    const earlier = name ? names.slice(0, index).filter(one => one === name).length : 0;
    return name ? `${name}${earlier ? `（${earlier + 1}）` : ''}` : `第 ${index + 1} 列`;
  });
  return { lines, numbers, headerLine, headers };
}

/** The place in the sheet of the first row. */
export const firstRowOf = ({ headerLine = -1 }: ParsedSheet) => headerLine + 1;

export function readSheetRows(sheet: ParsedSheet, fields: RunParamField[], hints: HeaderByField) {
  const { headers, headerLine = -1, lines } = sheet;
  const written = headers.filter((_, index) => lines[headerLine]?.[index]);
  const named = (field: RunParamField) => namesOf(field, hints).flatMap(name => written.find(header => plain(header) === name) ?? [])[0];
  const chosen: (string | undefined)[] = fields.map(named);
  const byLength = written.toSorted((one, other) => plain(other).length - plain(one).length);
  for (const [index, field] of fields.entries())
    chosen[index] ??= byLength.find(header => !chosen.includes(header) && isAlike(field, header));
  for (const [index, field] of fields.entries())
    chosen[index] ??= byLength.findLast(header => !chosen.includes(header) && isMoreExact(field, header));
  // Last time's column without a name is taken only if no other fits.
  for (const [index, field] of fields.entries()) chosen[index] ??= headers.find(header => header === hints[field.name]);
  const inOrder = fields.filter(isAsked);
  const columnOf = (field: RunParamField, index: number) => (headerLine < 0 ? headers[inOrder.indexOf(field)] : chosen[index]);
  const headerByField = Object.fromEntries(
    fields.map((field, index) => [field.name, columnOf(field, index) ?? (isAsked(field) ? fieldLabel(field) : '')]),
  );
  return { rows: remapSheetRows(sheet, fields, headerByField), headerByField };
}

const on = /^(true|是|1|y|yes|on|有|开|开启|启用|√|✓|✔)$/i;
const off = /^(false|否|0|n|no|off|无|关|关闭|停用|×|✗|x)$/i;
/** The state of a switch; empty if the cell says neither. */
const readState = (cell: string) => (on.test(cell) ? 'true' : off.test(cell) ? 'false' : '');

export function remapSheetRows(sheet: ParsedSheet, fields: RunParamField[], headerByField: HeaderByField): RunRow[] {
  const columns = fields
    .map(field => ({ field, column: sheet.headers.indexOf(headerByField[field.name]) }))
    .filter(({ field, column }) => isAsked(field) || column >= 0);
  const read = (field: RunParamField, cell = '') => (field.type === 'boolean' ? readState(cell || (isAsked(field) ? '否' : '')) : cell);
  return sheet.lines
    .slice(firstRowOf(sheet))
    .map(line => Object.fromEntries(columns.map(({ field, column }) => [field.name, read(field, line[column])])));
}

/** The columns with a name and data that no field is read from. */
export function unusedColumns(sheet: ParsedSheet, fields: RunParamField[], headerByField: HeaderByField): string[] {
  const { headers, headerLine = -1, lines } = sheet;
  const used = new Set(fields.map(({ name }) => headerByField[name]));
  const holdsData = (index: number) => lines.slice(firstRowOf(sheet)).some(line => line[index]);
  const isNumbering = (header: string) => /^(序号|行号|no\.?|#)$/i.test(header);
  return headers.filter((header, index) => lines[headerLine]?.[index] && !used.has(header) && !isNumbering(header) && holdsData(index));
}
