import type { WebContents } from 'electron';
import type { SkillProgressEvent } from '../../common/bridge/browser';
import type { LoadingBaseline } from '../../common/locator';
import type {
  ListItem,
  LoadingState,
  PageAnswer,
  PageOperation,
  PageOperationKind,
  StepLocator,
  TypedField,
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
import { type BrowserViewFacade, createTaskPage } from '../browser';
import { createTechnicalDiagnostics, type ObserveRequests, type TechnicalDiagnostics } from './diagnostics';
import type { KeptDownloads } from './downloads';
import { createPageRequests, type RunRequests } from './pageRequests';
import { createProgress } from './progress';
import type { CollectionState } from './records/collectionState';
import { createRunControl, type RunControl } from './runControl';
import type { StepServices } from './stepServices';
import { actingKinds, runOp } from './transport';
import { type Concealer, createConcealer, secretParameterNames } from './variables';
import { waitMs } from './waitTimes';
import type { WebAgent } from './webAgent';

/** Options of a run. */
export interface SkillRunOptions {
  taskId?: string;
  /** Runs on this browser, concurrently with other runs. */
  browserViewFacade?: BrowserViewFacade;
  params?: Variables;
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
/** Whether an operation may submit what the user has taught. Typing only makes the page check the text. */
const submits = (operation: { kind: string; action?: string }) =>
  ['key', 'visualClick'].includes(operation.kind) || (operation.kind === 'act' && operation.action === 'click');

export const toFlow = (spec: BrowserSkillSpec): Flow => ({ spec, ...indexSteps(spec) });

/** An intermediate result of a run, saved in case the application exits before the run ends. */
export type RunNote = { entry: TraceEntry } | { artifact: RunArtifact } | { begunRow: number } | { failedRow: number; error: string };

/** Stores a run's output: its folder, files, screenshots and history entry. */
export interface RunRecords {
  /** Throws if the folder can't be created; the run then doesn't start. */
  createRunOutputDirectory(runId: string, meta: NonNullable<BrowserSkillSpec['meta']>): string;
  startCollections(): CollectionState;
  begin(run: SkillRun): void;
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
  steps: StepServices;
}

export type PageState = LoadingBaseline | LoadingState;

/** A field that a step has filled, with what is needed to fill it again. */
export interface RetypedField extends TypedField {
  intent: string;
}

/** The state of one skill run, passed to every step. Steps run sequentially, so they can share its mutable fields. */
export interface SkillRun extends Pick<RunControl, 'signal' | 'gate' | 'taskBoundaryGate' | 'waitDuration' | 'withRunAbort'> {
  readonly id: string;
  readonly options: SkillRunOptions;
  readonly browser: BrowserViewFacade;
  readonly services: RunnerServices;
  readonly control: RunControl;
  readonly meta: NonNullable<BrowserSkillSpec['meta']>;
  readonly secretNames: ReadonlySet<string>;
  /** The flow that is running: the skill's own, or that of a sub-flow. */
  flow: Flow;
  readonly only: Narrowing;
  vars: Variables;
  readonly conceal: Concealer;
  readonly outputDirectory: string;

  /** The current page; throws if there is none. */
  page(): WebContents;
  readonly taskPage: ReturnType<typeof createTaskPage>;
  /** A target whose scope is the list item is searched in the current one. */
  operate<Kind extends PageOperationKind>(page: WebContents, operation: PageOperation<Kind>): Promise<PageAnswer<Kind>>;
  /** Runs an operation, and retries it once after a short wait if it found no match or several. */
  fastStep<Kind extends PageOperationKind>(page: WebContents, operation: PageOperation<Kind>): Promise<PageAnswer<Kind>>;
  /** What the pages have requested after an action. */
  readonly requests: RunRequests;
  /** Notifies the listeners; never throws. */
  progress(event: Omit<SkillProgressEvent, 'runId'>): void;
  readonly lastProgress: () => SkillProgressEvent | undefined;
  /** Adds a result to a trace and notifies the listeners. */
  appendTrace(entries: TraceEntry[], result: TraceEntry): TraceEntry;
  log(message: string): void;

  /** The current step's nesting depth. */
  depth: number;
  /** The current item of the enclosing list loop. */
  listItem?: ListItem;
  /** The number of the current top-level step; `total` is how many will run. */
  index: number;
  total: number;
  /** The target of the next top-level step that has one. */
  nextLocator?: StepLocator;
  /** The page's address before the last successful interaction. */
  lastInteractionUrl: string;
  /** When text was last typed into the page. */
  lastTypedAt: number;
  /** The fields filled since the last click or key. */
  typedFields: RetypedField[];
  /** How often the texts that later steps expect stood on the page before the last action. */
  textsBefore: Map<string, { times: number; document: string }>;
  /** What the user should know although the run has succeeded. */
  readonly remarks: Set<string>;
  /** Downloads that no step waits for. */
  readonly keptDownloads: KeptDownloads;
  /** The loading state before the last successful interaction. */
  pendingLoadingBaseline?: PageState;
  automationTabIds: string[];
  batchInitialTabIds: Set<string>;
  batchPrimaryTabId: string;

  breakpointHits: number;
  breakpointReached: boolean;
  readonly pauseOnFailure: boolean;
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
  const tabs = browser.listAutomationTabs();
  const { progress, lastProgress, stepIntent } = createProgress({
    runId: id,
    conceal: event => run.conceal(event),
    onProgress: options.onProgress,
    broadcast: options.broadcastProgressToMainWindow === false ? undefined : services.broadcast,
  });
  const control = createRunControl({ report: progress, signal: options.signal });

  const requests = createPageRequests(control);
  const pages = new WeakSet<WebContents>();
  const taskPage = createTaskPage();
  taskPage.follow(browser.getActiveWebContents());
  const aboutStep = () => {
    const item = run.listItem ? `第 ${run.listItem.index + 1} 条` : '';
    return `${item}“${stepIntent()}”`;
  };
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
    flow: toFlow(spec),
    only: options.only && typeof options.only === 'object' ? options.only : {},
    vars,
    conceal: createConcealer(vars, secretNames),
    outputDirectory,

    page() {
      const page = browser.getActiveWebContents();
      if (!page) throw new Error('没有可操作的浏览器标签页');
      pages.add(page);
      taskPage.follow(page);
      return page;
    },
    taskPage,
    async operate(page, operation) {
      const ask = () => runOp(page, { item: run.listItem, ...operation }, control);
      if (!actingKinds.has(operation.kind)) return ask();
      const answer = await requests.during(page, ask, waitMs.target, submits(operation) ? aboutStep() : undefined);
      const opened = browser.getActiveWebContents();
      if (opened && opened !== page) await requests.followLoad(opened); // its data is on the way before the next step begins
      return answer;
    },
    requests,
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

    depth: 0,
    index: 0,
    total: 0,
    lastInteractionUrl: '',
    lastTypedAt: 0,
    typedFields: [],
    textsBefore: new Map(),
    remarks: new Set(),
    keptDownloads: services.steps.downloads.keepOthers(page => pages.has(page), outputDirectory),
    automationTabIds: tabs.map(tab => tab.id),
    batchInitialTabIds: new Set(tabs.map(tab => tab.id)),
    batchPrimaryTabId: (tabs.find(tab => tab.active) ?? tabs[0])?.id ?? '',
    breakpointHits: 0,
    breakpointReached: false,
    pauseOnFailure: options.pauseOnFailure === true || meta.pauseOnFailure === true,
    diagnostics: createTechnicalDiagnostics({
      technicalLogPolicy: String(meta.technicalLogPolicy ?? 'errors'),
      observeRequests: services.observeRequests,
      conceal: event => run.conceal(event),
    }),
    collections: services.records.startCollections(),
  };
  return run;
}
