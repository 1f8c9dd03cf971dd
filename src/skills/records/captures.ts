/*
 * Saves what a page looked like around a step: a JPEG screenshot, and a gzipped JSON file with the
 * HTML of the page's frames. Both captures go the same way: check the run's policy, find a live
 * page, take the next number, read the page, and store the result in the run's folder. A failure
 * while reading or storing is logged and gives null, as do a policy that wants no capture and a
 * missing page.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import type { WebContents, WebFrameMain } from 'electron';
import type { CapturePhase, DomSnapshotFile, DomSnapshotReference, StepSnapshot } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { callInFrame } from '../../callInPage';
import { pictureOf } from '../../pagePicture';
import { pageCall } from '../../pageScript';
import { withTimeout } from '../../withTimeout';
import { progressIntent } from '../progress';
import type { SkillRun } from '../skillRun';
import { diagnosticUrl } from './diagnostics';

const compress = promisify(gzip);
const maxFrames = 20;
/** A page that isn't being painted, or a frame that is unloading, may never respond. */
const answerMs = 8000;
const criticalActions = new Set('navigate click check input select upload download extract extractRecord verify'.split(' '));
/**
 * These phases are captured under every policy unless captures are switched off, by
 * captureSnapshots false for screenshots or by domSnapshotPolicy 'off' for structures.
 */
const alwaysTaken = new Set<CapturePhase>(['failure', 'breakpoint', 'debug-after-step']);

/** Captures screenshots and DOM snapshots before and after the steps of a run. */
export function createCaptures({ snapshotRoot, log }: { snapshotRoot: string; log(message: string): void }) {
  // Counts the captures begun in each run. The weak keys let the counts go together with their
  // run.
  const taken = new WeakMap<SkillRun, { pictures: number; structures: number }>();
  const countersOf = (run: SkillRun) => {
    const counters = taken.get(run) ?? { pictures: 0, structures: 0 };
    taken.set(run, counters);
    return counters;
  };

  // Writes one capture to the run's own folder, with permissions for the owner alone. The step's
  // id is reduced to characters that file names allow: step lost/1 with sequence 1 and name
  // failure.jpg gives 0001-lost_1-failure.jpg.
  async function store(run: SkillRun, step: BrowserSkillStep, sequence: number, name: string, data: Uint8Array): Promise<string> {
    const folder = join(snapshotRoot, run.id);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const id = String(step.id || 'step')
      .replace(/[^A-Za-z0-9_.-]/g, '_')
      .slice(0, 80);
    const path = join(folder, `${String(sequence).padStart(4, '0')}-${id}-${name}`);
    await writeFile(path, data, { mode: 0o600 });
    return path;
  }
  const livePage = (run: SkillRun) => {
    const page = run.browser.getActiveWebContents();
    return page && !page.isDestroyed() ? page : undefined;
  };

  return {
    async captureStepSnapshot(
      step: BrowserSkillStep,
      phase: CapturePhase,
      run: SkillRun,
      extra: Record<string, unknown> = {},
    ): Promise<StepSnapshot | null> {
      const { captureSnapshots, snapshotPolicy = 'failure' } = run.options;
      // 'failure' makes this false, 'critical' looks at the action, and any other policy wants
      // every phase.
      const isWanted = snapshotPolicy === 'critical' ? criticalActions.has(step.action) : snapshotPolicy !== 'failure';
      if (captureSnapshots === false || !(isWanted || alwaysTaken.has(phase))) return null;
      const page = livePage(run);
      if (!page) return null;
      // The number is taken before the first await, so overlapping captures of a run can't get the
      // same one. A capture that then fails leaves a gap.
      const sequence = ++countersOf(run).pictures;
      try {
        const image = await withTimeout(pictureOf(page), answerMs);
        if (image.isEmpty()) throw new Error('页面没有画面');
        const localPath = await store(run, step, sequence, `${phase}.jpg`, image.toJPEG(72));
        // The fields of extra come last, so they can add to the ones above and also replace them.
        const snapshot: StepSnapshot = {
          id: `${run.id}:${sequence}`,
          phase,
          stepId: String(step.id ?? ''),
          action: String(step.action ?? ''),
          intent: progressIntent(step),
          localPath,
          createdAt: new Date().toISOString(),
          url: page.getURL(),
          ...image.getSize(),
          ...extra,
        };
        run.progress({ stage: 'step-snapshot', stepId: step.id, action: step.action, snapshot });
        return snapshot;
      } catch (error) {
        log(`保存步骤快照失败：${(error as Error).message || '页面没有回应'}`);
        return null;
      }
    },

    async captureDomSnapshot(step: BrowserSkillStep, phase: CapturePhase, run: SkillRun): Promise<DomSnapshotReference | null> {
      const policy = String(run.options.domSnapshotPolicy ?? run.meta.domSnapshotPolicy ?? 'failure');
      // Unlike for screenshots, a tab step counts as critical here.
      const isWanted = policy === 'all' || (policy === 'critical' && (criticalActions.has(step.action) || step.action === 'tab'));
      if (policy === 'off' || !(isWanted || alwaysTaken.has(phase))) return null;
      const page = livePage(run);
      if (!page) return null;
      const sequence = ++countersOf(run).structures;
      try {
        const address = page.getURL();
        // A frame whose reading fails or takes too long becomes an entry with an error instead of
        // html, so it doesn't cost the others their snapshot. Such entries count in frameCount;
        // frames after the first 20 are left out.
        const frames = await Promise.all(
          page.mainFrame.framesInSubtree.slice(0, maxFrames).map(frame => readStructure(page, frame, address)),
        );
        const createdAt = new Date().toISOString();
        const about = { stepId: String(step.id ?? ''), action: String(step.action ?? ''), phase, createdAt };
        const content: DomSnapshotFile = { version: 1, runId: run.id, ...about, frames };
        const localPath = await store(run, step, sequence, `${phase}.dom.json.gz`, await compress(JSON.stringify(content)));
        return { id: `${run.id}:dom:${sequence}`, localPath, phase, frameCount: frames.length, createdAt };
      } catch (error) {
        log(`保存页面结构快照失败：${(error as Error).message}`);
        return null;
      }
    },
  };
}

async function readStructure(page: WebContents, frame: WebFrameMain, pageUrl: string): Promise<DomSnapshotFile['frames'][number]> {
  const url = diagnosticUrl(frame.url || pageUrl);
  try {
    const reading = callInFrame<string>(page, pageCall('readStructure', null), { frame });
    return { url, html: await withTimeout(reading, answerMs) };
  } catch (error) {
    return { url, error: (error as Error).message || '页面没有回应' };
  }
}
