import type { WebContents } from 'electron';
import type { SkillProgressEvent } from '../../common/bridge/browser';
import {
  type ListItem,
  operationActs,
  type PageAnswer,
  type PageOperation,
  type PageOperationKind,
  type StepLocator,
} from '../../common/skill/pageOperations';
import {
  type CapturePhase,
  type DebugSessionState,
  type DomSnapshotReference,
  indexSteps,
  type LocalRunRecord,
  type RunArtifact,
  type SkillRunResult,
  type StepSnapshot,
  type TraceEntry,
} from '../../common/skill/run';
import type { BrowserSkillSpec, BrowserSkillStep, Variables } from '../../common/skill/spec';
import { type BrowserViewFacade, createTaskPage, type DialogAnswers, type RunDialogs } from '../browser';
import { guardSecrets } from './access/secretSites';
import type { TrustedAccess } from './access/trusted';
import { holdBackPrinting } from './printing';
import { createProgress } from './progress';
import type { CollectionState } from './records/collectionState';
import { createTechnicalDiagnostics, type ObserveRequests, type TechnicalDiagnostics } from './records/diagnostics';
import type { KeptDownloads } from './records/downloads';
import { createRunControl, type RunControl } from './runControl';
import { createPageRequests, type RunRequests } from './site/pageRequests';
import type { StepServices } from './steps/services';
import { type RefuseSite, runOp } from './transport';
import { type Concealer, createConcealer, secretParameterNames } from './variables';
import { waitMs } from './waitTimes';
import type { WebAgent } from './webAgent';

/** Options of a run. */
export interface SkillRunOptions {
  taskId?: string;
  /** Runs on this browser, concurrently with other runs. */
  browserViewFacade?: BrowserViewFacade;
  params?: Variables;
  /** Whether its user has started it by hand, and so can be asked what sites ask. */
  isAttended?: boolean;
  /** Only some steps of a task are tried. */
  isPart?: boolean;
  /** Narrows the list loops, see `Narrowing`. */
  only?: unknown;
  signal?: AbortSignal;
  onProgress?(event: SkillProgressEvent): void;
  /** If false, no progress is sent to the main window. */
  broadcastProgressToMainWindow?: boolean;
  breakBeforeStepId?: string;
  breakpointCondition?: Record<string, unknown>;
  breakpointHitCount?: number;
  pauseOnFailure?: boolean;
  startAtStepId?: string;
  captureSnapshots?: boolean;
  snapshotPolicy?: string;
  domSnapshotPolicy?: string;
  /** Awaited before each step. */
  inspectStep?(step: BrowserSkillStep, run: SkillRun): Promise<void> | void;
  /** Watches the pauses of a debug session. */
  debug?: DebugHooks;
}

/** The list page to start on and the items to process, both one-based. */
export interface Narrowing {
  page?: unknown;
  indexes?: unknown;
}

interface DebugHooks {
  /** Whether the run should pause after a step with this result. */
  pausesAfter(result: TraceEntry, pauseOnFailure: boolean): boolean;
  onPause(state: DebugSessionState): void;
  onResume(): void;
}

export interface Flow {
  spec: BrowserSkillSpec;
  byId: Map<string, BrowserSkillStep>;
  /** The steps that no container runs, in order. */
  topLevel: BrowserSkillStep[];
  bodyIds: Set<string>;
}
export const toFlow = (spec: BrowserSkillSpec): Flow => ({ spec, ...indexSteps(spec) });

/** An intermediate result of a run, saved in case the application exits before the run ends. */
export type RunNote = { entry: TraceEntry } | { artifact: RunArtifact } | { begunRow: number } | { failedRow: number; error: string };

/** Stores a run's output: its folder, files, screenshots and history entry. */
export interface RunRecords {
  /** Throws if the folder can't be created; the run then doesn't start. */
  createRunOutputDirectory(runId: string, meta: NonNullable<BrowserSkillSpec['meta']>): string;
  startCollections(): CollectionState;
  /** Returns why the run's progress can't be stored, if so. */
  begin(run: SkillRun): string | undefined;
  /** Saves an intermediate result, in case the application exits before the run ends. */
  note(run: SkillRun, note: RunNote): void;
  /** Null if the run's policy disables the screenshot, or if it couldn't be taken. */
  captureStepSnapshot(
    step: BrowserSkillStep,
    phase: CapturePhase,
    run: SkillRun,
    extra?: Record<string, unknown>,
  ): Promise<StepSnapshot | null>;
  captureDomSnapshot(step: BrowserSkillStep, phase: CapturePhase, run: SkillRun): Promise<DomSnapshotReference | null>;
  downloadArtifactsFromTrace(trace: TraceEntry[]): RunArtifact[];
  /** The collection files, then the downloads, each path once. */
  runArtifacts(run: SkillRun, trace: TraceEntry[]): RunArtifact[];
  writeExtractionDiagnostics(run: SkillRun): Promise<void>;
  buildCollectedDataPreview(run: SkillRun): unknown;
  /** Completes the record that `begin` started. Never throws. */
  persistLocalRun(run: SkillRun, result: SkillRunResult): void;
  listLocalRuns(query?: Record<string, unknown>): LocalRunRecord[];
  /** Whether a path leads to a file that `captureStepSnapshot` has written. */
  isSnapshot(path: string): boolean;
}

export interface RunnerServices {
  agent: WebAgent;
  records: RunRecords;
  deviceToken(): string | undefined;
  llmProxyBaseUrl(): string;
  log(message: string): void;
  observeRequests?: ObserveRequests;
  /** Sends an event to the main window. */
  broadcast?(event: SkillProgressEvent): void;
  trustedAccess: Pick<TrustedAccess, 'assertTrusted' | 'refuse'>;
  answerDialogs: DialogAnswers;
  steps: StepServices;
}

/** What changes from flow to flow, from row to row and from item to item. */
interface Place {
  /** The flow that is running: the skill's own, or that of a sub-flow. */
  flow: Flow;
  vars: Variables;
  /** The current item of the enclosing list loop. */
  listItem?: ListItem;
  /** The target of the next step that has one. */
  nextLocator?: StepLocator;
}

/**
 * One skill run, passed to every step. Steps run sequentially. What a module has to remember between them it keeps itself, see `perRun`; steps
 * share only the variables.
 */
export interface SkillRun
  extends Readonly<Place>,
    Pick<RunControl, 'signal' | 'gate' | 'taskBoundaryGate' | 'waitDuration' | 'withRunAbort'> {
  readonly id: string;
  readonly options: SkillRunOptions;
  readonly browser: BrowserViewFacade;
  readonly services: RunnerServices;
  readonly control: RunControl;
  readonly meta: NonNullable<BrowserSkillSpec['meta']>;
  readonly secretNames: ReadonlySet<string>;
  /** The whole skill, with the values of this run. */
  readonly skill: BrowserSkillSpec;
  readonly only: Narrowing;
  readonly conceal: Concealer;
  readonly outputDirectory: string;
  /** Runs steps at another place. */
  at<Result>(place: Partial<Place>, work: () => Promise<Result>): Promise<Result>;

  /** The current page; throws if there is none. */
  page(): WebContents;
  readonly taskPage: ReturnType<typeof createTaskPage>;
  /**
   * A target whose scope is the list item is searched in the current one. Steps that act do so inside `act`. `refuseSite` is asked before the page
   * learns of the operation.
   */
  operate<Kind extends PageOperationKind>(
    page: WebContents,
    operation: PageOperation<Kind>,
    refuseSite?: RefuseSite,
  ): Promise<PageAnswer<Kind>>;
  /** Runs an operation, and retries it once after a short wait if it found no match or several. */
  fastStep<Kind extends PageOperationKind>(page: WebContents, operation: PageOperation<Kind>): Promise<PageAnswer<Kind>>;
  /** Does something to a page that is no operation. What the page then requests is awaited for `limitMs`. */
  perform<Result>(page: WebContents, work: () => Promise<Result>, limitMs?: number): Promise<Result>;
  /** What the pages have requested after an action. */
  readonly requests: RunRequests;
  /** What the pages have shown with `alert`, `confirm` or `prompt`. */
  readonly dialogs: RunDialogs;
  readonly printing: ReturnType<typeof holdBackPrinting>;
  /** The windows that its pages have opened, also those that have closed again. */
  readonly openedWindows: WebContents[];
  /** When the last of them has opened or loaded. */
  windowArrivedAt: number;
  /** Notifies the listeners; never throws. */
  progress(event: Omit<SkillProgressEvent, 'runId'>): void;
  readonly lastProgress: () => SkillProgressEvent | undefined;
  /** Adds a result to a trace and notifies the listeners. */
  appendTrace(entries: TraceEntry[], result: TraceEntry): TraceEntry;
  log(message: string): void;

  /** What the user should know although the run has succeeded. */
  readonly remarks: Set<string>;
  /** Downloads that no step waits for. */
  readonly keptDownloads: KeptDownloads;
  readonly diagnostics: TechnicalDiagnostics;
  /** What the collecting steps have gathered. */
  readonly collections: CollectionState;
}

interface Setup {
  id: string;
  spec: BrowserSkillSpec;
  vars: Variables;
  options: SkillRunOptions;
  browser: BrowserViewFacade;
  services: RunnerServices;
}

export function createSkillRun({ id, spec, vars, options, browser, services }: Setup): SkillRun {
  const meta = spec.meta ?? {};
  const secretNames = secretParameterNames(spec);
  const outputDirectory = services.records.createRunOutputDirectory(id, meta);
  const { progress, lastProgress } = createProgress({
    runId: id,
    conceal: event => run.conceal(event),
    onProgress: options.onProgress,
    broadcast: options.broadcastProgressToMainWindow === false ? undefined : services.broadcast,
  });
  const control = createRunControl({ report: progress, signal: options.signal });

  const requests = createPageRequests(control);
  const asking = { withRunAbort: control.withRunAbort, isSending: requests.isPending };
  const dialogs = services.answerDialogs({
    task: String(meta.skillId ?? ''),
    isAttended: options.isAttended === true,
    signal: control.signal,
    onWaited: requests.addTime,
  });
  const noteWindow = (page: WebContents) => {
    const arrived = () => {
      run.windowArrivedAt = Date.now();
    };
    run.openedWindows.push(page);
    arrived();
    page.on('did-navigate', arrived);
  };
  const printing = holdBackPrinting({ onPrint: remark => run.remarks.add(remark), onWindow: noteWindow });
  const pages = new WeakSet<WebContents>();
  const taskPage = createTaskPage();
  taskPage.follow(browser.getActiveWebContents());
  let place: Place = { flow: toFlow(spec), vars };
  const run: SkillRun = {
    id,
    options,
    browser,
    services,
    control,
    signal: control.signal,
    gate: control.gate,
    taskBoundaryGate: control.taskBoundaryGate,
    waitDuration: control.waitDuration,
    withRunAbort: control.withRunAbort,
    meta,
    secretNames,
    skill: spec,
    only: options.only && typeof options.only === 'object' ? options.only : {},
    conceal: createConcealer(vars, secretNames),
    outputDirectory,
    get flow() {
      return place.flow;
    },
    get vars() {
      return place.vars;
    },
    get listItem() {
      return place.listItem;
    },
    get nextLocator() {
      return place.nextLocator;
    },
    async at(change, work) {
      const outer = place;
      place = { ...outer, ...change };
      try {
        return await work();
      } finally {
        place = outer;
      }
    },

    page() {
      const page = browser.getActiveWebContents();
      if (!page) throw new Error('没有可操作的浏览器标签页');
      pages.add(page);
      taskPage.follow(page);
      dialogs.follow(page);
      printing.follow(page);
      return page;
    },
    taskPage,
    async operate(page, operation, refuseSite) {
      const ask = () => runOp(page, { item: run.listItem, ...operation }, asking, guardSecrets(run, operation, refuseSite));
      return operationActs[operation.kind] ? run.perform(page, ask) : ask();
    },
    async perform(page, work, limitMs) {
      const result = await requests.during(page, work, limitMs);
      const opened = browser.getActiveWebContents();
      if (opened && opened !== page) await requests.followLoad(opened); // its data is on the way before the next step begins
      return result;
    },
    requests,
    dialogs,
    printing,
    openedWindows: [],
    windowArrivedAt: 0,
    async fastStep(page, operation) {
      const first = await run.operate(page, operation);
      if (first.status !== 'miss' && first.status !== 'ambiguous') return first;
      await control.waitDuration(waitMs.beforeRetry);
      return run.operate(page, operation);
    },
    progress,
    lastProgress,
    appendTrace(entries, result) {
      const entry = run.conceal(result);
      entries.push(entry);
      services.records.note(run, { entry });
      progress({ stage: 'trace-entry', stepId: entry.stepId, action: entry.action, intent: entry.intent, result: entry });
      return entry;
    },
    log: services.log,

    remarks: new Set(),
    keptDownloads: services.steps.downloads.keepOthers(page => pages.has(page), outputDirectory),
    diagnostics: createTechnicalDiagnostics({
      technicalLogPolicy: String(meta.technicalLogPolicy ?? 'errors'),
      observeRequests: services.observeRequests,
      conceal: event => run.conceal(event),
    }),
    collections: services.records.startCollections(),
  };
  return run;
}
