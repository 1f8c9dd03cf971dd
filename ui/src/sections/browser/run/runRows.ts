import type { RunRow } from '../../../../../common/api/browser';
import { isJson } from '../../../../../common/looseValues';
import { amountDigits, amountLike, holdsSeveralNumbers } from '../../../../../common/skill/amounts';
import { nameRows, repeatedRow } from '../../../../../common/skill/batch';
import { levelsOf, withRowChoices } from '../../../../../common/skill/choices';
import { inFormOf } from '../../../../../common/skill/dateForm';
import { subjectOf } from '../../../../../common/skill/fieldName';
import { toFieldDate } from '../../../../../common/skill/notation';
import { fieldLabel, isAsked, type RunParamField } from '../../../../../common/skill/parameters';
import type { SkillBatchItem } from '../../../../../common/skill/run';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { fileNameOf, materialPrefix, recordOf, textOf } from '../../../../../common/skill/values';

/** The result of the run dialog: each row is one complete run of the flow. */
export interface RunRequest {
  mode: 'single' | 'batch';
  rows: RunRow[];
}

export const isPathField = ({ type }: RunParamField) => type === 'file' || type === 'directory';
export const textFieldsOf = (fields: RunParamField[]) => fields.filter(field => !isPathField(field));
export const pathsOf = (value: unknown) => [value].flat().map(textOf).filter(Boolean);
export const shownValue = (value: unknown) => (Array.isArray(value) ? value.map(textOf).join('；') : textOf(value));
/** The file or folder to choose, for texts that begin with 选择 or 添加: the field itself may be called 选择图片. */
export const chosenThing = (field: RunParamField) => subjectOf(field.description) || fieldLabel(field);
export const chosenFolder = (field: RunParamField, otherwise: string) =>
  `${subjectOf(field.description).replace(/文件$/, '') || otherwise}文件夹`;
/** The name of a file as its owner knows it: one from the library is stored under a longer name. */
export const shownFileName = (path: string) => fileNameOf(path).replace(materialPrefix, '');
export const filePathsOf = (rows: RunRow[], fields: RunParamField[]) => [
  ...new Set(fields.flatMap(({ name, type }) => (type === 'file' ? rows.flatMap(row => pathsOf(row[name])) : []))),
];

/** The fields that these rows are filled in by: what the dialog asks for, and the choices that a sheet has given. */
export const fieldsInUse = (fields: RunParamField[], rows: RunRow[]) =>
  fields.flatMap(field => {
    if (isAsked(field)) return field;
    return rows.some(row => row[field.name] !== undefined) ? { ...field, required: true } : [];
  });

export function emptyRunRow(fields: RunParamField[], defaults: RunRow = {}): RunRow {
  const startOf = ({ name, type, multiple }: RunParamField) => {
    const value = defaults[name];
    if (type === 'boolean') return String(textOf(value).toLowerCase() === 'true');
    return Array.isArray(value) && type !== 'json' && (multiple || type === 'file') ? value : textOf(value);
  };
  return Object.fromEntries(fields.filter(isAsked).map(field => [field.name, startOf(field)]));
}

/** What a user has set for a run. The rest is the flow's own, and follows when its steps are corrected. */
export const withoutDefaults = (row: RunRow, defaults: RunRow): RunRow =>
  Object.fromEntries(Object.entries(row).filter(([name, value]) => String(value) !== String(defaults[name])));

export const applyFixedValues = (row: RunRow, fixedValues: RunRow): RunRow => ({ ...row, ...fixedValues });

const dateNames: Record<string, string> = { date: '日期', month: '月份', time: '时间', 'datetime-local': '日期和时间' };

/** What a field of the page can't hold although it is a text. */
function unfitFor({ choice, inputType = '' }: RunParamField, text: string): string {
  const type = choice === 'date' ? choice : inputType;
  if (type === 'number') return amountDigits(text) === undefined && !Number.isFinite(Number(text)) ? '有效数字' : '';
  // What libraries draw for numbers may take a unit.
  if (type === 'spinbutton') return holdsSeveralNumbers(text) ? '有效数字' : '';
  return dateNames[type] && toFieldDate(type, text) === undefined ? dateNames[type] : '';
}

export function validateRunRow(row: RunRow, fields: RunParamField[]): string[] {
  return fields.flatMap(field => {
    const value = row[field.name];
    const label = fieldLabel(field);
    const text = textOf(value).trim();
    if (Array.isArray(value) ? value.length === 0 : !text) return field.required ? `缺少${label}` : [];
    const missed = unfitFor(field, text);
    if (missed) return `${label}不是${missed}`;
    const { levels = 1 } = field;
    if (levels > 1 && levelsOf(text).length !== levels) return `${label}要分 ${levels} 级填写，用“/”隔开`;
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
export function toRunSpec(given: BrowserSkillSpec, request: RunRequest, skill?: { id: string; name: string }): BrowserSkillSpec {
  const isRepeated = request.rows.some(row => row[repeatedRow]); // a single row counts for its batch, too
  const mode = isRepeated ? 'batch' : request.mode;
  const { spec, rows } = withRowChoices(given, request.rows);
  const params = recordOf(spec.params);
  const likeTaught = (taught: unknown, value: unknown) => (value === taught ? value : amountLike(taught, inFormOf(taught, value)));
  const asTaught = (row: RunRow) => Object.fromEntries(Object.entries(row).map(([name, value]) => [name, likeTaught(params[name], value)]));
  const filled = rows.map(row => ({ ...params, ...asTaught(row) }));
  const named = skill ? { ...spec, meta: { ...spec.meta, skillId: skill.id, name: skill.name } } : spec;
  // The runner asks about files and sites that the flow's author names as a default, also as a choice that is made in several lists. A stored
  // flow's own `runtime` must not count.
  const runtime = { defaults: withRowChoices(given, [params]).rows[0] };
  return mode === 'batch'
    ? { ...named, params, runtime: { ...runtime, batchRows: filled } }
    : { ...named, params: filled[0] ?? params, runtime };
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
