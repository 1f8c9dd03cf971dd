/*
 * Writes a run's extraction notes as a JSON file into the folders that hold its collected files,
 * or into its output folder if there are none. Engine names in keys and strings are shortened
 * first. A failure ends up in the run's log.
 */
import { execFile } from 'node:child_process';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { SkillRun } from '../skillRun';
import { collectionArtifacts, makeFolder, replaceJsonFile } from './collections';

const note = '本文件仅用于本地采集排障，不属于采集结果，也不会作为采集内容发送给 AI。';

const nameKey = (key: string) =>
  key
    .replace(/scrapling/gi, 'sc')
    .replaceAll('browserDom', 'do')
    .replace(/\bdom\b/gi, 'do');
/**
 * The compound goes first, or `browser-dom` would become `browser-DO` instead of `DO`. `domain`
 * stays, as `dom` must be a whole word.
 */
const nameText = (text: string) =>
  text
    .replace(/browser[\s_-]*dom/gi, 'DO')
    .replace(/scrapling/gi, 'SC')
    .replace(/\bdom\b/gi, 'DO');

/** Replaces the engine names with short ones, because users may share this file. */
function withShortNames(value: unknown): unknown {
  if (typeof value === 'string') return nameText(value);
  if (Array.isArray(value)) return value.map(withShortNames);
  if (!value || typeof value !== 'object') return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [nameKey(key), withShortNames(field)]));
}

/** Writes a file next to the collection files that records which engine read each page. Never rejects. */
export async function writeExtractionDiagnostics(run: SkillRun): Promise<void> {
  const { extractionDiagnostics } = run.collections;
  if (extractionDiagnostics.length === 0) return;
  const folders = new Set(collectionArtifacts(run).map(({ path }) => dirname(path)));
  const attempts = withShortNames(extractionDiagnostics);
  for (const folder of folders.size > 0 ? folders : [run.outputDirectory]) {
    // Caught inside the loop, so that the next folder is still tried after one fails.
    try {
      await makeFolder(folder);
      const file = join(folder, '.采集诊断.json');
      await replaceJsonFile(file, { note, generatedAt: new Date().toISOString(), attempts });
      // A leading dot doesn't hide a file on Windows, so the attribute is set once the file
      // exists.
      if (process.platform === 'win32') await promisify(execFile)('attrib.exe', ['+H', file], { windowsHide: true });
    } catch (error) {
      run.log(`写入采集诊断失败：${(error as Error).message}`);
    }
  }
}
