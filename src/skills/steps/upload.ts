import { readdirSync } from 'node:fs';
import { link, mkdir, rm } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import type { WebContents } from 'electron';
import { uploadPlace } from '../../../common/skill/computerAccess';
import type { PageAnswer } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { materialPrefix, recordOf } from '../../../common/skill/values';
import { statOf } from '../../pathKinds';
import { withDebugger } from '../../withDebugger';
import { act } from '../act';
import { choosePaths, noteOwnFiles, permit } from '../permission';
import { progressIntent } from '../progress';
import { waitForTarget } from '../ready';
import { globRegExp } from '../records/fileNames';
import type { SkillRun } from '../skillRun';
import { variableValue } from '../variables';
import { waitMs } from '../waitTimes';
import { findInEveryDocument } from './debuggerSearch';
import { entryOf, outcomeOf } from './entry';
import type { PageStepHandler } from './handler';

/** Sets the files of a page's file field, as if the user had chosen them in its dialog. */
export const upload: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  run.progress({ stage: 'step', stepId: step.id, action: step.action, intent: progressIntent(step) });
  const chosen = await resolveUploadFiles(step, run).catch((error: Error) => {
    if (run.signal.aborted) throw error;
    return { error: error.message };
  });
  if ('error' in chosen) return entry({ ok: false, error: chosen.error });
  const files = await Promise.all(chosen.files.map(underOwnName));
  const names = files.map(file => basename(file));
  const failure = '未找到上传文件的输入框';
  return act(step, run, page, {
    locator: null, // most pages hide the file field
    perform: () => run.withRunAbort(uploadFiles(step, run, page, files)),
    failure,
    recover: async answer =>
      entry({ ...outcomeOf(answer, failure), uploadedFiles: 0, files: names, ...('error' in answer && { detail: answer.error }) }),
    conclude() {
      if (step.into) run.vars[step.into] = files;
      noteOwnFiles(run, files);
      return { uploadedFiles: files.length, files: names };
    },
  });
};

/** The site gets a file of the library under the name that its owner knows, not under the one that it is stored with. */
async function underOwnName(file: string): Promise<string> {
  const [prefix] = materialPrefix.exec(basename(file)) ?? [];
  if (!prefix) return file;
  const own = join(dirname(file), prefix.slice(0, -1), basename(file).slice(prefix.length));
  try {
    // Another task may be sending the same file, so its link stays, unless it belongs to an older download.
    if (statOf(own)?.ino === statOf(file)?.ino) return own;
    await mkdir(dirname(own), { recursive: true });
    await rm(own, { force: true });
    await link(file, own);
    return own;
  } catch {
    return file; // not every file system has links; the content is what matters
  }
}

async function uploadFiles(
  step: BrowserSkillStep,
  run: SkillRun,
  page: WebContents,
  files: string[],
): Promise<PageAnswer<'markFileInput'> | { status: 'miss' }> {
  const mark = () => run.operate(page, { kind: 'markFileInput', locator: step.locator });
  let marked = await mark();
  // The field may not have appeared yet. If a button was found, it has already been clicked and must not be clicked again.
  const isAwaited = marked.status === 'miss' && !('reason' in marked && marked.reason === 'not-file-input');
  if (isAwaited && (await waitForTarget(run, page, step, step.locator))) marked = await mark();
  if (marked.status !== 'ok') return marked;
  try {
    return await withDebugger(page, async () => {
      const found = await findInEveryDocument(page, marked.selector);
      if (!found) return { status: 'miss' };
      // Pages often send the files at once, and refer to them when the form is submitted.
      const send = () => found.send('DOM.setFileInputFiles', { nodeId: found.nodeId, files });
      await run.perform(page, send, waitMs.transfer);
      return marked;
    });
  } catch (error) {
    return { status: 'error', error: (error as Error).message };
  }
}

interface UploadSource {
  title?: string;
  multiple?: boolean;
  pattern?: string;
  extensions?: string[];
  sortBy?: string;
  direction?: string;
  limit?: number;
}
type Files = { files: string[] } | { error: string };

/** The files that the step names, all of which exist. */
async function resolveUploadFiles(step: BrowserSkillStep, run: SkillRun): Promise<Files> {
  const source = recordOf<UploadSource>(step.source);
  const { mode, named, parameter } = uploadPlace(step);
  const chosen = await choose();
  if ('error' in chosen) return chosen;

  const files = chosen.files.map(file => resolve(file)).slice(0, source.multiple === false ? 1 : undefined);
  const missing = files.filter(file => !statOf(file)?.isFile());
  if (missing.length > 0) return { error: `上传文件不存在：${missing.slice(0, 3).join('、')}` };
  return files.length > 0 ? { files } : { error: '没有匹配到可上传的文件' };

  async function choose(): Promise<Files> {
    if (mode === 'prompt') return ask(source.title || defaultTitle, source.multiple !== false);
    if (mode === 'folder') {
      const folder = String(named ?? '').trim();
      if (folder) permit(run, { kind: 'upload', text: folder });
      return filesOfFolder(source, folder);
    }
    const files = listOf(parameter ? variableValue(parameter, run.vars) : named);
    if (files.length === 0 && mode === 'parameter') return ask(defaultTitle, source.multiple === true);
    for (const text of files) permit(run, { kind: 'upload', text });
    return { files };
  }
  function listOf(value: unknown): string[] {
    const texts = Array.isArray(value) ? value : source.multiple === true ? String(value ?? '').split(/\r?\n/) : [value];
    return texts.map(text => String(text ?? '').trim()).filter(Boolean);
  }
  async function ask(title: string, several: boolean): Promise<Files> {
    const files = await choosePaths(run, {
      title,
      properties: several ? ['openFile', 'multiSelections'] : ['openFile'],
    });
    return files.length > 0 ? { files } : { error: '已取消选择上传文件' };
  }
}
const defaultTitle = '选择本次要上传的文件';

const inNaturalOrder = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' }).compare;

function filesOfFolder({ pattern, extensions, sortBy, direction, limit }: UploadSource, directory: string): Files {
  // An empty folder would resolve to the application's working directory.
  if (!directory) return { error: '上传目录不存在：' };
  const folder = resolve(directory);
  let names: string[];
  try {
    names = readdirSync(folder);
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
    return { error: `${isMissing ? '上传目录不存在' : '没有权限读取上传目录'}：${folder}` };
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
  const max = Math.floor(Number(limit) || 0);
  return { files: (max > 0 ? found.slice(0, max) : found).map(({ path }) => path) };
}
