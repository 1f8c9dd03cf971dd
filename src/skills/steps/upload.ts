import { link, mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { WebContents } from 'electron';
import type { PageAnswer } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { materialPrefix } from '../../../common/skill/values';
import { statOf } from '../../pathKinds';
import { withDebugger } from '../../withDebugger';
import { refuseFiles } from '../access/permission';
import { act } from '../act';
import { findInEveryDocument } from '../debuggerSearch';
import { waitForTarget } from '../ready';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';
import { entryOf, replyResult } from './entry';
import type { HandlerOf } from './handler';

/** Sets the files of a page's file field, as if the user had chosen them in its dialog. */
export const upload: HandlerOf<'upload'> = async (step, run, page, taken) => {
  const entry = entryOf(step);
  const files = await Promise.all(taken.map(underOwnName));
  const names = files.map(file => basename(file));
  const failure = '未找到上传文件的输入框';
  return act(step, run, page, {
    locator: null, // most pages hide the file field
    perform: () => run.withRunAbort(uploadFiles(step, run, page, taken, files)),
    failure,
    recover: async answer =>
      entry({ ...replyResult(answer, failure), uploadedFiles: 0, files: names, ...('error' in answer && { detail: answer.error }) }),
    conclude() {
      if (step.into) run.vars[step.into] = taken;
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
  taken: string[],
  files: string[],
): Promise<PageAnswer<'markFileInput'> | { status: 'miss' }> {
  const mark = () => run.operate(page, { kind: 'markFileInput', locator: step.locator }, site => refuseFiles(run, taken, site));
  let marked = await mark();
  // The field, or the site that an earlier one leads to, may not have appeared yet. If a button was found, it has already been clicked and must not
  // be clicked again.
  const isAwaited =
    marked.status === 'foreign-site' || (marked.status === 'miss' && !('reason' in marked && marked.reason === 'not-file-input'));
  if (isAwaited) {
    await waitForTarget(run, page, step, step.locator);
    marked = await mark(); // also says why there is none: the page may have left for another site meanwhile
  }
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
