/*
 * Clicks an element that starts a download and records where the file was saved. The folder is
 * chosen and created first, so a problem there ends the step before the page is touched. The other
 * phases are handed to `act` and share `observed`, which stays undefined until the target is ready
 * for the click.
 */
import { resolve } from 'node:path';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { fileErrorOf } from '../../fileErrors';
import { destinationFolder, noteMadeFile } from '../access/permission';
import { act } from '../act';
import { locatorFailureEvidence, prepareInteractiveTarget } from '../ready';
import { makeFolder } from '../records/collections';
import { downloadErrors } from '../records/downloads';
import { settle } from '../settle';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';
import { entryOf, replyResult } from './entry';
import type { PageStepHandler } from './handler';

interface Destination {
  fileName?: string;
  collision?: string;
}
/**
 * Anything but an object counts as a destination without a name or a collision policy.
 */
const destinationOf = ({ destination }: BrowserSkillStep): Destination =>
  destination && typeof destination === 'object' ? destination : {};

const cancelled = '已取消选择下载目录';
const failure = '未找到下载按钮';

/** Clicks the element that starts a download and saves the file to the step's destination. */
export const download: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  const locator = step.locator ?? {};
  const folder = await folderOf(step, run);
  if ('error' in folder) return entry({ ok: false, error: folder.error });

  const { fileName, collision } = destinationOf(step);
  const place = { directory: folder.directory, fileName: String(fileName ?? '').trim(), collision };
  // A missing, zero or non-numeric timeout falls back to `waitMs.transfer`.
  const timeoutMs = Number(step.timeoutMs) || waitMs.transfer;
  const observe = () => run.services.steps.downloads.observeNextDownload(page, timeoutMs, place);
  let observed: ReturnType<typeof observe> | undefined;
  try {
    return await act(step, run, page, {
      async perform() {
        const readiness = await prepareInteractiveTarget(run, page, locator);
        // Returning here leaves `observed` undefined, which tells `recover` that no click was
        // tried.
        if (readiness.status !== 'ok') return readiness;
        // Listening must start before the click, or a download that begins at once could be
        // missed.
        observed = observe();
        return run.fastStep(page, { kind: 'act', action: 'click', locator });
      },
      failure,
      answerMs: timeoutMs,
      async recover(answer) {
        // Used only if the click was never tried; after a click the message is `failure` instead.
        const unprepared = answer.status === 'occluded' ? '下载按钮已找到，但被其他元素遮挡' : '下载按钮尚未进入可点击状态';
        const evidence = await locatorFailureEvidence(run, page, locator, answer);
        return entry({ ...replyResult(answer, observed ? failure : unprepared), evidence });
      },
      async conclude() {
        const { hasBegun, end, outcome } = observed!;
        const latest = Date.now() + timeoutMs;
        await settle(run, {
          limitMs: Math.min(timeoutMs, waitMs.downloadStart),
          everyMs: waitMs.lookAtLoading,
          look: async () => (hasBegun() ? { found: true } : undefined),
          // A site can need a long time to make the file.
          isUnderWay: () => Date.now() < latest && !page.isDestroyed() && (page.isWaitingForResponse() || run.requests.isPending(page)),
        });
        end();
        const result = await run.withRunAbort(outcome);
        const { state, path } = result;
        const ok = state === 'completed';
        // The variable and the record of made files change only for a completed download with a
        // path, so a failed one leaves an earlier path in place.
        if (ok && path) {
          run.vars[step.into || 'downloadedFilePath'] = path;
          noteMadeFile(run, path);
        }
        return { ok, download: result, error: ok ? '' : `下载未完成：${downloadErrors[state]}` };
      },
    });
  } finally {
    // Runs on success, failure and abort alike, so that this step doesn't go on listening and take
    // a later step's download.
    observed?.end();
  }
};

/**
 * Returns problems as values, which the caller turns into a failed entry, and throws only if the
 * run was stopped. The two blocks keep the messages apart: an error from choosing is shown as it
 * is, one from creating the folder gets a prefix.
 */
async function folderOf(step: BrowserSkillStep, run: SkillRun): Promise<{ directory: string } | { error: string }> {
  let chosen: string;
  try {
    chosen = await destinationFolder(run, step, { title: '选择下载文件保存位置', cancelled });
  } catch (error) {
    if (run.signal.aborted) throw error;
    return { error: (error as Error).message };
  }
  try {
    // An empty choice falls back to the run's output folder.
    const directory = resolve(chosen || run.outputDirectory);
    await run.withRunAbort(makeFolder(directory));
    return { directory };
  } catch (error) {
    if (run.signal.aborted) throw error;
    return { error: `无法创建下载目录：${fileErrorOf(error)}` };
  }
}
