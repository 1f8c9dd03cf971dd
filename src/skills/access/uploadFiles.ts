/*
 * Works out which local files an upload step hands over. The step's mode decides between a file
 * dialog, a folder whose entries are filtered and sorted, and paths given directly or through a
 * variable. Whatever the origin, the paths then pass the same checks, so a returned list is not
 * empty and holds absolute paths of regular files. Failures, including a cancelled dialog, reach
 * the caller as thrown errors.
 */
import { readdirSync } from 'node:fs';
import { extname, join, resolve } from 'node:path';
import { uploadPlace } from '../../../common/skill/computerAccess';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { recordOf } from '../../../common/skill/values';
import { statOf } from '../../pathKinds';
import { globRegExp } from '../records/fileNames';
import type { SkillRun } from '../skillRun';
import { variableValue } from '../variables';
import { chooseFiles } from './permission';

interface UploadSource {
  title?: string;
  multiple?: boolean;
  pattern?: string;
  extensions?: string[];
  sortBy?: string;
  direction?: string;
  limit?: number;
}

/** The files that a step names, or that the user chooses for it. All of them exist. Whether the site may get them is asked when it is known. */
export async function filesToUpload(step: BrowserSkillStep, run: SkillRun): Promise<string[]> {
  const source = recordOf<UploadSource>(step.source);
  const { mode, named, parameter } = uploadPlace(step);
  // `slice` with an undefined end keeps the whole list, so only an explicit `multiple: false` cuts
  // it to one. The cut comes before the existence check: a missing second path then raises no
  // error.
  const files = (await choose()).map(file => resolve(file)).slice(0, source.multiple === false ? 1 : undefined);
  const missing = files.filter(file => !statOf(file)?.isFile());
  if (missing.length > 0) throw new Error(`上传文件不存在：${missing.slice(0, 3).join('、')}`);
  if (files.length === 0) throw new Error('没有匹配到可上传的文件');
  return files;

  async function choose(): Promise<string[]> {
    if (mode === 'prompt') return ask(source.title || defaultTitle, source.multiple !== false);
    if (mode === 'folder') return filesOfFolder(source, String(named ?? '').trim());
    const files = listOf(parameter ? variableValue(parameter, run.vars) : named);
    // An empty parameter falls back to the dialog, which here takes several files only if
    // `multiple` is true, whereas prompt mode takes several unless it is false.
    return files.length === 0 && mode === 'parameter' ? ask(defaultTitle, source.multiple === true) : files;
  }
  function listOf(value: unknown): string[] {
    // Only `multiple: true` splits a text into lines: "a.csv\n\nb.csv" gives two paths, as the
    // blank line is dropped below.
    const texts = Array.isArray(value) ? value : source.multiple === true ? String(value ?? '').split(/\r?\n/) : [value];
    return texts.map(text => String(text ?? '').trim()).filter(Boolean);
  }
  async function ask(title: string, several: boolean): Promise<string[]> {
    const files = await chooseFiles(run, {
      title,
      properties: several ? ['openFile', 'multiSelections'] : ['openFile'],
    });
    if (files.length === 0) throw new Error('已取消选择上传文件');
    return files;
  }
}
const defaultTitle = '选择本次要上传的文件';

/**
 * Numeric collation puts "2.csv" before "10.csv", which a plain comparison of characters would
 * not.
 */
const inNaturalOrder = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' }).compare;

function filesOfFolder({ pattern, extensions, sortBy, direction, limit }: UploadSource, directory: string): string[] {
  // An empty folder would resolve to the application's working directory.
  if (!directory) throw new Error('上传目录不存在：');
  const folder = resolve(directory);
  let names: string[];
  try {
    names = readdirSync(folder);
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
    throw new Error(`${isMissing ? '上传目录不存在' : '没有权限读取上传目录'}：${folder}`);
  }

  const matches = globRegExp(pattern || '*');
  const endings = (Array.isArray(extensions) ? extensions : []).map(ending => String(ending).toLowerCase().replace(/^\./, ''));
  const found = names
    .filter(name => matches.test(name) && (endings.length === 0 || endings.includes(extname(name).slice(1).toLowerCase())))
    .map(name => ({ name, path: join(folder, name), stat: statOf(join(folder, name)) }))
    .filter(({ stat }) => stat?.isFile())
    .sort((one, other) => {
      if (sortBy === 'modifiedTime') return one.stat!.mtimeMs - other.stat!.mtimeMs;
      if (sortBy === 'createdTime') return one.stat!.birthtimeMs - other.stat!.birthtimeMs;
      return inNaturalOrder(one.name, other.name);
    });
  if (direction === 'desc') found.reverse();
  // A missing, zero, negative or non-numeric limit means no limit, and 2.7 becomes 2. The cut
  // follows the reversal, so `desc` by `modifiedTime` with limit 1 yields the newest file.
  const max = Math.floor(Number(limit) || 0);
  return (max > 0 ? found.slice(0, max) : found).map(({ path }) => path);
}
