import type { RunRow } from '../../../../../common/api/browser';
import { isJson } from '../../../../../common/looseValues';
import { nameRows } from '../../../../../common/skill/batch';
import { fieldLabel, type RunParamField } from '../../../../../common/skill/parameters';
import type { SkillBatchItem } from '../../../../../common/skill/run';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { fileNameOf, materialPrefix, recordOf, textOf } from '../../../../../common/skill/values';

/** The result of the run dialog: each row is one complete run of the flow. */
export interface RunRequest {
  mode: 'single' | 'batch';
  rows: RunRow[];
}

/** An imported sheet, kept so that its columns can be remapped. */
export interface ParsedSheet {
  headers: string[];
  body: string[][];
  hasHeader: boolean;
}
type HeaderByField = Record<string, string>;

export const isPathField = ({ type }: RunParamField) => type === 'file' || type === 'directory';
export const textFieldsOf = (fields: RunParamField[]) => fields.filter(field => !isPathField(field));
export const pathsOf = (value: unknown) => [value].flat().map(textOf).filter(Boolean);
export const shownValue = (value: unknown) => (Array.isArray(value) ? value.map(textOf).join('；') : textOf(value));
/** The name of a file as its owner knows it: one from the library is stored under a longer name. */
export const shownFileName = (path: string) => fileNameOf(path).replace(materialPrefix, '');
export const filePathsOf = (rows: RunRow[], fields: RunParamField[]) => [
  ...new Set(fields.flatMap(({ name, type }) => (type === 'file' ? rows.flatMap(row => pathsOf(row[name])) : []))),
];

export function emptyRunRow(fields: RunParamField[], defaults: RunRow = {}): RunRow {
  const startOf = ({ name, type, multiple }: RunParamField) => {
    const value = defaults[name];
    if (type === 'boolean') return String(textOf(value).toLowerCase() === 'true');
    return Array.isArray(value) && type !== 'json' && (multiple || type === 'file') ? value : textOf(value);
  };
  return Object.fromEntries(fields.map(field => [field.name, startOf(field)]));
}

export const applyFixedValues = (row: RunRow, fixedValues: RunRow): RunRow => ({ ...row, ...fixedValues });

export function validateRunRow(row: RunRow, fields: RunParamField[]): string[] {
  return fields.flatMap(field => {
    const value = row[field.name];
    const label = fieldLabel(field);
    const text = textOf(value).trim();
    if (Array.isArray(value) ? value.length === 0 : !text) return field.required ? `缺少${label}` : [];
    if (field.type === 'number' && !Number.isFinite(Number(text))) return `${label}不是有效数字`;
    return field.type === 'json' && !isJson(text) ? `${label}不是有效 JSON` : [];
  });
}

const maxReasons = 5;

/**
 * What became of rows that are to be run again: one that was interrupted may have been submitted. Of the others, it names those that the user
 * has to check, because they may have to be run again too.
 */
export function describeFailures(items: Partial<SkillBatchItem>[], others: Partial<SkillBatchItem>[] = []): string {
  const reasons = items.flatMap(({ index, label, error }) => (error ? `${label || `第 ${index} 轮`}：${error}` : []));
  const more = reasons.length > maxReasons ? `\n…共 ${reasons.length} 条` : '';
  const unconfirmed = others.filter(item => item.unconfirmed);
  return [
    reasons.length > 0 && `上次执行的结果：\n${reasons.slice(0, maxReasons).join('\n')}${more}`,
    unconfirmed.length > 0 && `待确认的 ${unconfirmed.length} 条（${nameRows(unconfirmed)}）没有列入，请先核对是否已经完成。`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** The spec sent to the runner. The skill's id and name in `meta` identify the run in the local history. */
export function toRunSpec(spec: BrowserSkillSpec, { mode, rows }: RunRequest, skill?: { id: string; name: string }): BrowserSkillSpec {
  const params = recordOf(spec.params);
  const filled = rows.map(row => ({ ...params, ...row }));
  const named = skill ? { ...spec, meta: { ...spec.meta, skillId: skill.id, name: skill.name } } : spec;
  // The runner asks about files that the flow's author names as a default. A stored flow's own `runtime` must not count.
  const runtime = { defaults: params };
  return mode === 'batch'
    ? { ...named, params, runtime: { ...runtime, batchRows: filled } }
    : { ...named, params: filled[0] ?? params, runtime };
}

/** Normalises a name for comparison: ignores case, character width, whitespace and punctuation. */
const plain = (name: string) =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{P}]/gu, '');
const namesOf = (field: RunParamField, hints: HeaderByField) =>
  [hints[field.name] ?? '', field.description, field.name].map(plain).filter(Boolean);

/** What a recorded field's placeholder asks for: 请输入客户名称（如：青岚茶业） becomes 客户名称. */
function subjectOf({ description }: RunParamField): string {
  const text = description.normalize('NFKC').replace(/[([【].*?[)\]】]|(例如|比如|示例|如[:“"]).*$/g, '');
  return plain(text).replace(/^请?(输入|填写|录入|选择)?(您的|你的)?/, '');
}
const isAlike = (field: RunParamField, header: string) =>
  plain(header).length > 1 && /\p{L}/u.test(header) && subjectOf(field).includes(plain(header));
/** 客户姓名 for a field that asks for 姓名. */
const isMoreExact = (field: RunParamField, header: string) => subjectOf(field).length > 1 && plain(header).includes(subjectOf(field));

/** Values such as 测试姓名 may contain these words too, so one column doesn't make a header line, nor do words that the next line repeats. */
function isMoreExactHeader([first = [], second]: string[][], fields: RunParamField[]): boolean {
  const countIn = (line: string[]) => line.filter(cell => fields.some(field => isMoreExact(field, cell))).length;
  return second !== undefined && countIn(first) > 1 && countIn(second) === 0;
}

export function readSheetColumns(cells: unknown[][], fields: RunParamField[], hints: HeaderByField): ParsedSheet {
  const lines = cells.map(line => Array.from(line, cell => textOf(cell).trim())).filter(line => line.some(Boolean));
  const [first = []] = lines;
  const isNamed = (field: RunParamField) =>
    namesOf(field, hints).some(name => first.map(plain).includes(name)) || first.some(cell => isAlike(field, cell));
  const hasHeader = fields.some(isNamed) || isMoreExactHeader(lines, fields);
  // Columns are selected by name, so empty and duplicate headers get a generated one.
  const headers = first.map((cell, index) => (hasHeader && cell && first.indexOf(cell) === index ? cell : `第 ${index + 1} 列`));
  return { headers, body: hasHeader ? lines.slice(1) : lines, hasHeader };
}

export function readSheetRows(sheet: ParsedSheet, fields: RunParamField[], hints: HeaderByField) {
  const { headers, hasHeader } = sheet;
  const named = (field: RunParamField) => namesOf(field, hints).flatMap(name => headers.find(header => plain(header) === name) ?? [])[0];
  const chosen: (string | undefined)[] = fields.map(named);
  const byLength = headers.toSorted((one, other) => plain(other).length - plain(one).length);
  for (const [index, field] of fields.entries())
    chosen[index] ??= byLength.find(header => !chosen.includes(header) && isAlike(field, header));
  for (const [index, field] of fields.entries())
    chosen[index] ??= byLength.findLast(header => !chosen.includes(header) && isMoreExact(field, header));
  const headerByField = Object.fromEntries(
    fields.map((field, index) => [field.name, (hasHeader ? chosen[index] : headers[index]) ?? fieldLabel(field)]),
  );
  return { rows: remapSheetRows(sheet, fields, headerByField), headerByField };
}

export function remapSheetRows({ headers, body }: ParsedSheet, fields: RunParamField[], headerByField: HeaderByField): RunRow[] {
  const columns = fields.map(field => [field, headers.indexOf(headerByField[field.name])] as const);
  const read = ({ type }: RunParamField, cell = '') => (type === 'boolean' ? String(/^(true|是|1|y|yes)$/i.test(cell)) : cell);
  return body.map(line => Object.fromEntries(columns.map(([field, column]) => [field.name, read(field, line[column])])));
}

/** For each row, the files whose name is the row's value (optionally with a suffix) or whose folder has that name. */
export function matchImagesToRows(rows: RunRow[], files: string[], field: string): string[][] {
  const fold = (text: string) => text.normalize('NFKC').trim().toLowerCase();
  const wanted = rows.map(row => fold(textOf(row[field])));
  const found = new Map(wanted.filter(Boolean).map(value => [value, [] as string[]]));
  const stemOf = (file: string) => fold(fileNameOf(file)).replace(/\.[^.]*$/, '');
  // A row that takes only one file gets the first: the one with exactly its name, not a numbered one.
  const isExact = (file: string) => Number(found.has(stemOf(file)));
  const inOrder = (one: string, other: string) => isExact(other) - isExact(one) || one.localeCompare(other, 'zh', { numeric: true });
  for (const file of files.toSorted(inOrder)) {
    const stem = stemOf(file);
    // The longest prefix that ends at a separator wins, so that A1 never gets the images of A10 or A1-2.
    const prefixes = [...stem.matchAll(/[\s_\-(（.]/g)].map(({ index }) => stem.slice(0, index)).reverse();
    const owner = [stem, ...prefixes, fold(file.split(/[\\/]/).at(-2) ?? '')].find(name => found.has(name));
    if (owner) found.get(owner)?.push(file);
  }
  return wanted.map(value => found.get(value) ?? []);
}
