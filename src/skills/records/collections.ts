import { constants } from 'node:fs';
import { access, appendFile, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, parse, resolve } from 'node:path';
import type { RunArtifact } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { fileErrorOf } from '../../fileErrors';
import { withTimeout } from '../../withTimeout';
import { destinationFolder, noteMadeFile } from '../access/permission';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';
import type { CollectionDestination, ExtractCollection } from './collectionState';
import { safeArtifactName } from './fileNames';

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;
const textOf = (value: unknown) => (isObject(value) ? JSON.stringify(value) : String(value ?? ''));
/** A text of a web page that a spreadsheet would run as a formula. Phone numbers, temperatures and names with such a first sign are none. */
const isFormula = (text: string) => /^(=|[+\-@\t\r].*[(|!])/s.test(text);
const csvArtifactCell = (value: unknown) => {
  const text = textOf(value);
  return `"${isFormula(text) ? "'" : ''}${text.replaceAll('"', '""')}"`;
};
const csvLine = (cells: unknown[]) => `${cells.map(csvArtifactCell).join(',')}\n`;

/** Without an output mode, only whole-page extraction writes a file, matching what the editor shows. */
export const extractWritesFile = ({ outputMode, sourceMode }: BrowserSkillStep) =>
  outputMode === 'file' || (outputMode !== 'variable' && sourceMode === 'page');

/** Keeps a value for the preview of what the run has collected. */
export function rememberCollectedValue(step: BrowserSkillStep, { collections }: SkillRun, value: unknown) {
  const key = String(step.outputKey || step.id || 'collected-data');
  let dataset = collections.collectedData.get(key);
  if (!dataset) {
    const format = step.sourceMode === 'page' || step.outputFormat === 'json' ? 'json' : String(step.outputFormat || 'txt');
    dataset = { stepId: String(step.id ?? ''), intent: String(step.intent || '数据采集'), format, values: [] };
    collections.collectedData.set(key, dataset);
  }
  dataset.values.push(value);
}

type NewCollection = Pick<ExtractCollection, 'format'> & Partial<Pick<ExtractCollection, 'headers' | 'record'>>;

/** Appends a value to the step's file, creating it on the first value. Rejects if the user chooses no folder or the write fails. */
export async function collectIntoFile(step: BrowserSkillStep, run: SkillRun, key: string, value: unknown, kind: NewCollection) {
  await appendExtractArtifact(step, run, collectionFor(step, run, key, kind), value);
}

/** Creates a step's file before there is anything to write, so that the user is asked for its folder in time. */
export async function prepareCollection(step: BrowserSkillStep, run: SkillRun, key: string, kind: NewCollection) {
  const collection = collectionFor(step, run, key, kind);
  if (collection.destination.mode === 'prompt') collection.chosen ??= await resolveExtractDirectory(collection.destination, run);
}

function collectionFor(step: BrowserSkillStep, run: SkillRun, key: string, kind: NewCollection): ExtractCollection {
  const { extractCollections } = run.collections;
  let collection = extractCollections.get(key);
  if (!collection) {
    const destination: CollectionDestination = isObject(step.destination) ? { ...step.destination } : {};
    collection = { values: [], headers: [], record: false, fileName: String(step.fileName ?? ''), destination, ...kind };
    extractCollections.set(key, collection);
  }
  return collection;
}

async function appendExtractArtifact(step: BrowserSkillStep, run: SkillRun, collection: ExtractCollection, value: unknown) {
  const filePath = await ensureExtractArtifact(run, collection);
  if (!filePath) return;
  const stored = isObject(value) ? JSON.parse(JSON.stringify(value)) : textOf(value);
  if (collection.format === 'json') await replaceJsonFile(filePath, [...collection.values, stored]);
  else if (collection.format === 'txt') await inTime(appendFile(filePath, `${textOf(value)}\n`));
  else {
    // A single value in a file of records gets its own line.
    const isRecord = collection.record && isObject(value);
    await inTime(appendFile(filePath, csvLine(isRecord ? collection.headers.map(header => stored[header]) : [value])));
  }
  collection.values.push(stored);
  const artifact = toArtifact(collection, filePath);
  run.services.records.note(run, { artifact });
  run.progress({ stage: 'artifact-updated', stepId: step.id, artifact });
}

/** The path to write to; undefined if the collection is skipped. */
async function ensureExtractArtifact(run: SkillRun, collection: ExtractCollection): Promise<string | undefined> {
  if (collection.filePath || collection.skipped) return collection.filePath;
  const chosen = collection.chosen ?? (await resolveExtractDirectory(collection.destination, run));
  if (!chosen) throw new Error('数据采集结果没有配置保存文件夹');
  const directory = await usableFolder(resolve(chosen), run);

  const day = new Date().toISOString().slice(0, 10);
  const name = safeArtifactName(collection.fileName || `${run.meta.name || '网页采集结果'}_${day}`);
  const ending = `.${collection.format}`;
  const fileName = name.toLowerCase().endsWith(ending) ? name : name + ending;
  // Never overwrite this run's own files: two steps with the same file name would destroy each other's data.
  const written = new Set(Array.from(run.collections.extractCollections.values(), ({ filePath }) => filePath));
  const { format, record, headers, destination } = collection;
  const filePath = await inTime(
    createFile(join(directory, fileName), {
      content: format === 'csv' ? csvLine(record ? headers : ['内容']) : format === 'json' ? '[]\n' : '',
      collision: destination.collision,
      isOwn: path => written.has(path),
    }),
  );
  if (filePath) noteMadeFile(run, filePath);
  collection.skipped = !filePath;
  collection.filePath = filePath;
  return filePath;
}

/** What has been read must not be lost because its folder can't be used: the run's own folder takes it. */
async function usableFolder(wanted: string, run: SkillRun): Promise<string> {
  try {
    await makeFolder(wanted);
    return wanted;
  } catch (error) {
    const message = `保存位置不能使用（${fileErrorOf(error)}），已保存到本次执行的文件夹`;
    run.log(`${message}：${wanted}`);
    run.remarks.add(message);
    return run.outputDirectory;
  }
}

interface NewFile {
  content: string;
  collision: unknown;
  /** Whether this run has written the file itself. */
  isOwn(path: string): boolean;
}

/** Creates a file under a free name. Undefined if the name is taken and the collision policy is to skip. */
async function createFile(wanted: string, { content, collision, isOwn }: NewFile): Promise<string | undefined> {
  const { dir, name, ext } = parse(wanted);
  for (let number = 1; ; number++) {
    const path = number === 1 ? wanted : join(dir, `${name}_${number}${ext}`);
    const replaces = number === 1 && collision === 'overwrite' && !isOwn(path);
    try {
      await writeFile(path, content, { flag: replaces ? 'w' : 'wx' });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      if (collision === 'skip') return undefined;
    }
  }
}

/** A network drive that has gone may never answer. */
const inTime = <Value>(work: Promise<Value>) => withTimeout(work, waitMs.files, { sentence: '保存位置没有响应' });

/** Creates a folder where it is missing. Rejects unless files can be written there. */
export const makeFolder = (path: string) => inTime(mkdir(path, { recursive: true }).then(() => access(path, constants.W_OK)));

/** Replaces a JSON file atomically, so that readers never see a partial file. */
export const replaceJsonFile = (path: string, value: unknown) => inTime(replaceJson(path, `${JSON.stringify(value, null, 2)}\n`));

async function replaceJson(path: string, text: string) {
  const temporary = join(dirname(path), `.${basename(path)}.new`);
  await writeFile(temporary, text);
  try {
    await rename(temporary, path);
  } catch {
    // Windows can't replace a file that another program has open.
    await rm(temporary, { force: true });
    await writeFile(path, text);
  }
}

const resolveExtractDirectory = (destination: CollectionDestination, run: SkillRun) =>
  destinationFolder(
    run,
    { action: 'extract', destination },
    { title: '选择数据采集结果保存位置', cancelled: '已取消选择数据采集结果保存位置' },
  );

const toArtifact = ({ values, format }: ExtractCollection, path: string): RunArtifact => ({
  kind: 'collected-content',
  name: basename(path),
  path,
  count: values.length,
  format,
});

/** A run's collection files, in order of creation. */
export const collectionArtifacts = ({ collections }: SkillRun): RunArtifact[] =>
  Array.from(collections.extractCollections.values()).flatMap(collection =>
    collection.filePath ? [toArtifact(collection, collection.filePath)] : [],
  );
