/*
 * Checks how many elements the locators of a skill's steps find, and reports a status for each
 * checked step plus totals. probeWorkflow picks one of two paths: probeLive runs the skill and
 * checks a step just before it acts, while probeReadOnly walks the list against the open page or
 * against saved snapshots. Both paths take their locators from locatorsForProbe and build results
 * with toStepProbe, so statuses mean the same in each mode. A failed check becomes an error entry
 * for its step and the remaining steps go on.
 */
import { readFileSync } from 'node:fs';
import { gunzipSync } from 'node:zlib';
import type { WebContents } from 'electron';
import { describeAction, isStepAction } from '../../../common/skill/actions';
import type { OfflineMatch, OfflineProbe, ProbeMatch, StepLocator } from '../../../common/skill/pageOperations';
import type { DomSnapshotFile, DomSnapshotReference, SkillRunResult, TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../common/skill/spec';
import type { BrowserViewFacade } from '../../browser';
import { callInPage, nextLoadEnd } from '../../callInPage';
import { pageCall } from '../../pageScript';
import { withTimeout } from '../../withTimeout';
import { openMenuOf } from '../nativePointer';
import { progressIntent } from '../progress';
import { type BrowserRunner, invalidSpec } from '../runner';
import { askUntil } from '../settle';
import type { RunRecords, SkillRun, SkillRunOptions } from '../skillRun';
import { runOp } from '../transport';
import { waitMs } from '../waitTimes';

type FindStatus = 'unique' | 'ambiguous' | 'miss';
interface LocatorEntry {
  part: string;
  locator: StepLocator;
  count: number;
  status: FindStatus;
  url: string;
  matches: (ProbeMatch | OfflineMatch)[];
}
interface StepProbe {
  stepId: string;
  action: string;
  intent?: string;
  /**
   * Skipped and navigated come only from the read-only path; a live run checks the locators of
   * disabled and navigate steps like those of other steps.
   */
  status: FindStatus | 'not-applicable' | 'navigated' | 'skipped' | 'error';
  reason?: string;
  count?: number;
  url?: string;
  probes?: LocatorEntry[];
  error?: string;
  /**
   * Set when a read-only or offline check throws, so that the report still shows what was looked
   * for although there are no probes.
   */
  locators?: { part: string; locator: StepLocator }[];
}
interface WorkflowProbeReport {
  mode: 'live-step-by-step' | 'read-only-current-page' | 'read-only-navigate-pages' | 'offline-dom-snapshot';
  offlineRunId?: string;
  url: string;
  checkedAt: string;
  /**
   * Number of steps by status. A status that didn't occur has no key, rather than a zero.
   */
  summary: Record<string, number>;
  steps: StepProbe[];
  execution?: { status: string; error: string };
}
interface ProbeOptions extends Pick<SkillRunOptions, 'onProgress'> {
  /** Actually runs the skill, checking the locators before each step. */
  executeSteps?: boolean;
  /**
   * Opens the address of enabled navigate steps, so that later steps are checked on the page they
   * belong to. Ignored when executeSteps is true.
   */
  navigatePages?: boolean;
  /** Checks the pages saved by a past run; takes precedence over the other two options. */
  offlineRunId?: string;
}

const needsNoLocator = '该节点不依赖网页定位器';

/** The locators that a step depends on, labelled by purpose. */
function locatorsForProbe(step: BrowserSkillStep): { part: string; locator: StepLocator }[] {
  const parts: [part: string, locator?: StepLocator][] = (() => {
    // An unknown action makes this false, which falls to the default case, so its plain locator is
    // still checked.
    switch (isStepAction(step.action) && describeAction(step.action).target) {
      case 'condition':
        return [['condition', step.condition?.locator]];
      case 'list':
        return [
          ['list', step.over],
          ['next-page', step.until?.next],
        ];
      case 'fields':
        // Unnamed fields are labelled by position counted from one: the second becomes field-2. A
        // missing list or an empty entry yields nothing to check instead of throwing.
        return (Array.isArray(step.fields) ? step.fields : []).map((field, place) => [field?.name || `field-${place + 1}`, field?.locator]);
      case 'ends':
        // The locator and targetLocator properties take precedence; from and to are read only when
        // those are absent.
        return [
          ['source', step.locator ?? step.from],
          ['target', step.targetLocator ?? step.to],
        ];
      default:
        return [['target', step.locator]];
    }
  })();
  // An empty locator object counts as absent. A step left without any locator is later reported as
  // not applicable, not as a miss.
  return parts.flatMap(([part, locator]) => (locator && Object.keys(locator).length > 0 ? [{ part, locator }] : []));
}

const statusOf = (count: number): FindStatus => (count === 1 ? 'unique' : count > 1 ? 'ambiguous' : 'miss');
const about = ({ id, action }: BrowserSkillStep) => ({ stepId: id, action });

function toStepProbe(step: BrowserSkillStep, url: string, probes: LocatorEntry[]): StepProbe {
  const described = { ...about(step), intent: progressIntent(step) };
  if (probes.length === 0) return { ...described, status: 'not-applicable', reason: needsNoLocator, url };
  // The step is only as good as its worst locator: a source found once and a target found twice
  // give ambiguous with count 3. The assertion holds because the empty list has returned above and
  // each probe has one of these three statuses.
  const worst = (['miss', 'ambiguous', 'unique'] as const).find(status => probes.some(probe => probe.status === status))!;
  return { ...described, status: worst, count: probes.reduce((sum, { count }) => sum + count, 0), url, probes };
}

interface Deps {
  main: BrowserRunner;
  browser: BrowserViewFacade;
  records: RunRecords;
  log(message: string): void;
}

/** Checks before a run whether each step's locators still find exactly one element. */
export function createInspection(deps: Deps) {
  const { browser } = deps;
  return {
    async probeWorkflow(spec: BrowserSkillSpec, options: ProbeOptions = {}): Promise<WorkflowProbeReport> {
      if (!Array.isArray(spec?.steps)) throw new Error(invalidSpec);
      // Called only for its error. Offline checks need an open page as well, since the saved HTML
      // is searched by a script called in that page.
      currentPage(browser);
      const { offlineRunId = '', navigatePages } = options;
      // Called after probing has finished, so the address is that of the page where a navigating
      // or live check ended up.
      const report = (steps: StepProbe[]) => {
        const summary: Record<string, number> = {};
        for (const { status } of steps) summary[status] = (summary[status] ?? 0) + 1;
        const url = offlineRunId ? '' : (browser.getActiveWebContents()?.getURL() ?? '');
        return { url, checkedAt: new Date().toISOString(), summary, steps };
      };
      // Running a skill has real effects, so only the literal true starts it; another truthy value
      // falls through to the read-only check.
      if (options.executeSteps === true && !offlineRunId) {
        const { steps, execution } = await probeLive(deps, spec, options);
        return { mode: 'live-step-by-step', ...report(steps), execution };
      }
      const steps = await probeReadOnly(deps, spec, options);
      const mode = offlineRunId ? 'offline-dom-snapshot' : navigatePages ? 'read-only-navigate-pages' : 'read-only-current-page';
      return { mode, offlineRunId, ...report(steps) };
    },
  };
}

/**
 * Looked up again for each use instead of being kept, because a step may change which page is
 * active.
 */
function currentPage(browser: BrowserViewFacade): WebContents {
  const page = browser.getActiveWebContents();
  if (!page) throw new Error('没有可用于元素检查的浏览器页面');
  return page;
}

async function probeStepOnCurrentPage(browser: BrowserViewFacade, step: BrowserSkillStep): Promise<StepProbe> {
  const page = currentPage(browser);
  const probes: LocatorEntry[] = [];
  for (const { part, locator } of locatorsForProbe(step)) {
    const answer = await runOp(page, { kind: 'probe', locator });
    // An answer other than ok counts as zero matches, so the step shows a miss rather than an
    // error.
    const found = answer.status === 'ok' ? answer : { count: 0, url: '', matches: [] };
    probes.push({
      part,
      locator,
      count: found.count,
      status: statusOf(found.count),
      url: found.url || page.getURL(),
      matches: found.matches,
    });
  }
  return toStepProbe(step, page.getURL(), probes);
}

const probeBeforeStep = (browser: BrowserViewFacade, step: BrowserSkillStep, run: SkillRun): Promise<StepProbe> =>
  askUntil(run, {
    limitMs: waitMs.dialog,
    everyMs: waitMs.look,
    ask: () => probeStepOnCurrentPage(browser, step),
    // Only a miss is worth waiting for: an ambiguous result or a step without locators is accepted
    // at once. A disabled step won't use its element, so its miss is accepted too.
    isGood: ({ status }) => status !== 'miss' || step.enabled === false,
    async onWait() {
      for (const { locator } of locatorsForProbe(step)) await openMenuOf(run, currentPage(browser), locator);
    },
  });

async function probeStepOffline(browser: BrowserViewFacade, step: BrowserSkillStep, snapshots: DomSnapshotFile[]): Promise<StepProbe> {
  const page = currentPage(browser);
  const parts = locatorsForProbe(step);
  // A step that has several snapshots uses its first. A step with none uses the last one
  // collected, which exists because loadOfflineSnapshots refuses an empty list.
  const { frames } = snapshots.find(({ stepId }) => stepId === step.id) ?? snapshots.at(-1)!;
  // All locators go to the page in one call, and the answers are matched to the parts by position
  // below. Without locators the call is left out.
  const found: OfflineMatch[][] =
    parts.length > 0
      ? await callInPage(page, pageCall('probeOffline', { frames, locators: parts.map(({ locator }) => locator) } satisfies OfflineProbe))
      : [];
  const url = page.getURL();
  const probes = parts.map((part, place): LocatorEntry => {
    const matches = found[place];
    return { ...part, count: matches.length, status: statusOf(matches.length), url, matches };
  });
  return toStepProbe(step, url, probes);
}

function loadOfflineSnapshots({ records, log }: Deps, localRunId: string): DomSnapshotFile[] {
  const record = records.listLocalRuns({ localRunId, limit: 1 })[0];
  if (!record) throw new Error('没有找到指定的本地执行记录');
  // A file that can't be read or parsed is logged and dropped, so one damaged snapshot doesn't
  // prevent the check. Only when none is left does the function throw.
  const snapshots = collectDomSnapshotReferences((record.runTrace as TraceEntry[]) ?? []).flatMap(({ localPath }) => {
    try {
      return [JSON.parse(gunzipSync(readFileSync(localPath)).toString('utf8')) as DomSnapshotFile];
    } catch (error) {
      log(`读取页面结构快照失败：${(error as Error).message}`);
      return [];
    }
  });
  if (snapshots.length === 0) throw new Error('该次执行没有可用的页面结构快照');
  return snapshots;
}

async function openAddress(browser: BrowserViewFacade, step: BrowserSkillStep): Promise<StepProbe> {
  const url = String(step.url).trim();
  const described = { ...about(step), intent: progressIntent(step) };
  try {
    await browser.navigateActiveOrNew(url, false);
    // Fetched after navigating, as the navigation may have opened a new page.
    const page = currentPage(browser);
    // A wait that times out is swallowed, so a slow page still counts as navigated and can't hold
    // up the remaining steps for longer than waitMs.target.
    if (page.isLoading()) await withTimeout(nextLoadEnd(page), waitMs.target).catch(() => {}); // what has arrived can still be checked
    return { ...described, status: 'navigated', url: page.getURL() };
  } catch (error) {
    return { ...described, status: 'error', url, error: (error as Error).message };
  }
}

/** Checks every step in list order, without acting on the page. */
async function probeReadOnly(deps: Deps, spec: BrowserSkillSpec, { navigatePages, offlineRunId }: ProbeOptions): Promise<StepProbe[]> {
  const { browser } = deps;
  // Loaded once, outside the per-step error handling, so an unknown run fails the whole check
  // instead of marking every step as an error.
  const snapshots = offlineRunId ? loadOfflineSnapshots(deps, offlineRunId) : undefined;
  const steps: StepProbe[] = [];
  for (const step of spec.steps) {
    // Empty entries leave no trace in the report, so match results to the skill by stepId and not
    // by index.
    if (!step) continue;
    const notApplicable = (reason: string): StepProbe => ({
      ...about(step),
      intent: progressIntent(step),
      status: 'not-applicable',
      reason,
    });
    // Tested before the action, so a disabled navigate step opens nothing and the following steps
    // are checked on the page already open.
    if (step.enabled === false) steps.push({ ...about(step), status: 'skipped', reason: 'disabled' });
    else if (step.action === 'navigate') {
      if (snapshots) steps.push(notApplicable('离线快照不执行导航'));
      else if (!navigatePages) steps.push(notApplicable('未启用跨页面探测'));
      else if (!String(step.url ?? '').trim()) steps.push(notApplicable('没有网址'));
      else steps.push(await openAddress(browser, step));
    } else {
      try {
        // The await has to stay inside the try: a returned promise that rejected later would
        // escape the per-step handling.
        steps.push(await (snapshots ? probeStepOffline(browser, step, snapshots) : probeStepOnCurrentPage(browser, step)));
      } catch (error) {
        const { message } = error as Error;
        steps.push({ ...about(step), intent: progressIntent(step), status: 'error', error: message, locators: locatorsForProbe(step) });
      }
    }
  }
  return steps;
}

/** Replays the skill, continuing after failed steps and never handing them to the web agent. */
async function probeLive({ main, browser }: Deps, spec: BrowserSkillSpec, { onProgress }: ProbeOptions) {
  // Filled by inspectStep in the order the run reaches the steps. A step inspected twice gets two
  // entries, and one never reached gets none.
  const steps: StepProbe[] = [];
  // Works on copies, so the caller's skill keeps its own name and failure policies.
  const tolerant: BrowserSkillSpec = {
    ...spec,
    meta: { ...spec.meta, name: `元素检查 · ${spec.meta?.name || '浏览器技能'}` },
    steps: spec.steps.map(step => (step && typeof step === 'object' ? { ...step, failurePolicy: 'continue' } : step)),
  };
  const result: SkillRunResult = JSON.parse(
    await main.run(tolerant, {
      captureSnapshots: false,
      domSnapshotPolicy: 'off',
      onProgress,
      async inspectStep(step, run) {
        // Caught here so that a failed check is recorded without the error reaching the runner.
        try {
          steps.push(await probeBeforeStep(browser, step, run));
        } catch (error) {
          steps.push({ ...about(step), intent: progressIntent(step), status: 'error', error: (error as Error).message });
        }
      },
    }),
  );
  return { steps, execution: { status: result.status ?? '', error: result.error ?? '' } };
}

/** The DOM snapshots in a run's trace, each with its step. */
function collectDomSnapshotReferences(trace: TraceEntry[]): DomSnapshotReference[] {
  // An entry's own snapshots come before those of its children: A on the parent and B on its child
  // give A, B. The offline fallback takes the last item, so this order decides which page it sees.
  return trace.flatMap(({ domSnapshots, children }) => [
    ...(domSnapshots ?? []).filter(({ localPath }) => localPath),
    ...collectDomSnapshotReferences(children ?? []),
  ]);
}
