import { resolve } from 'node:path';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { downloadErrors } from '../downloads';
import { makeFolder } from '../records/collections';
import { fileErrorOf } from '../records/fileErrors';
import type { SkillRun } from '../skillRun';
import { subst } from '../variables';
import { locatorFailureEvidence, prepareInteractiveTarget, waitForTarget } from '../waits';
import { waitMs } from '../waitTimes';
import { entryOf, outcomeOf } from './entry';
import type { PageStepHandler } from './handler';
import { keepTypedFields } from './typedFields';

interface Destination {
  mode?: string;
  directory?: string;
  value?: unknown;
  parameter?: string;
  fileName?: string;
  collision?: string;
}
const destinationOf = ({ destination }: BrowserSkillStep): Destination =>
  destination && typeof destination === 'object' ? destination : {};

/** Clicks the element that starts a download and saves the file to the step's destination. */
export const download: PageStepHandler = async (step, run, page) => {
  const entry = entryOf(step);
  const locator = step.locator ?? {};
  const folder = await run.withRunAbort(resolveDownloadDestination(step, run));
  if ('error' in folder) return entry({ ok: false, error: folder.error });

  const lostText = await keepTypedFields(run, page);
  if (lostText) return entry({ ok: false, reason: 'input-overwritten', error: lostText });
  let readiness = await prepareInteractiveTarget(run, page, locator);
  if (readiness.status === 'miss' && (await waitForTarget(run, page, step, locator))) {
    readiness = await prepareInteractiveTarget(run, page, locator);
  }
  const fail = async (reason: string, error: string) =>
    entry({ ok: false, reason, evidence: await locatorFailureEvidence(run, page, locator, readiness), error });
  if (readiness.status === 'occluded') return fail(readiness.status, '下载按钮已找到，但被其他元素遮挡');
  if (readiness.status !== 'ok') return fail(readiness.status, '下载按钮尚未进入可点击状态');

  const { fileName, collision } = destinationOf(step);
  const { outcome, end } = run.services.steps.downloads.observeNextDownload(page, Number(step.timeoutMs) || waitMs.transfer, {
    directory: folder.directory,
    fileName: String(subst(fileName, run.vars) ?? '').trim(),
    collision,
  });
  try {
    const click = await run.fastStep(page, { kind: 'act', action: 'click', locator });
    if (click.status === 'timeout') return entry(outcomeOf(click, '未找到下载按钮'));
    if (click.status !== 'ok') return await fail(click.status, '未找到下载按钮');
    const result = await run.withRunAbort(outcome);
    const { state, path } = result;
    const ok = state === 'completed';
    if (ok) run.vars[step.into || 'downloadedFilePath'] = path;
    return entry({ ok, matchedText: click.matchedText, download: result, error: ok ? '' : `下载未完成：${downloadErrors[state]}` });
  } finally {
    end();
  }
};

async function resolveDownloadDestination(step: BrowserSkillStep, run: SkillRun): Promise<{ directory: string } | { error: string }> {
  const { mode, directory, value, parameter } = destinationOf(step);
  const filled = (text: unknown) => String(subst(text, run.vars) ?? '').trim();
  let chosen = run.outputDirectory;
  if (mode === 'fixed') chosen = filled(directory) || chosen;
  else if (mode === 'parameter' || mode === 'prompt') {
    chosen = mode === 'parameter' ? filled(value || `{{${parameter || 'downloadDirectory'}}}`) : '';
    chosen ||= (await askForFolder(run)) ?? '';
    if (!chosen) return { error: '已取消选择下载目录' };
  }
  try {
    const absolute = resolve(chosen);
    await makeFolder(absolute);
    return { directory: absolute };
  } catch (error) {
    return { error: `无法创建下载目录：${fileErrorOf(error)}` };
  }
}

const askForFolder = async (run: SkillRun) =>
  (
    await run.services.steps.choosePaths(run.browser, {
      title: '选择下载文件保存位置',
      properties: ['openDirectory', 'createDirectory'],
    })
  )[0];
