import { describeAction, isStepAction } from './actions';
import type { BrowserSkillSpec, BrowserSkillStep, FailurePolicy, Variables } from './spec';

/** The result of one step. Fields that only some actions set are documented in those actions' modules. */
export interface TraceEntry {
  stepId: string;
  action: string;
  /** How the step was done: `fast`, `skipped`, `escalated`, `control`, `loop`, `recovered`, `guard`, `effect`, … */
  path: string;
  ok: boolean;
  skipped?: boolean;
  /** A short code, for programs. */
  reason?: string;
  /** A message for the user. */
  error?: string;
  /** A limit has left out more, and nobody knows how much. */
  isCut?: boolean;
  /** Why the site may not have accepted what the step has submitted. */
  doubt?: string;
  /** What the step is for, as the user reads it. */
  intent?: string;
  failurePolicy?: FailurePolicy;
  matchedText?: string;
  control?: 'break' | 'continue';
  children?: TraceEntry[];
  /** 1-based row of a batch. */
  batchItem?: number;
  /** 0-based item of a list loop. */
  item?: number;
  items?: number;
  iterations?: number;
  attempts?: number;
  snapshots?: StepSnapshot[];
  domSnapshots?: DomSnapshotReference[];
  technicalEvidence?: TechnicalEvent[];
  recovery?: Recovery;
  [field: string]: unknown;
}

/** What the web agent did for a step that it took over. */
export interface Recovery {
  intervention: true;
  events: unknown[];
  audit: AgentAudit;
  retried?: boolean;
  error?: string;
}
export interface AgentAudit {
  actions: { tool: string; target: unknown; evidence: string }[];
  actionCount: number;
}

/** Something that a page's network, console or process reported during a run. */
export interface TechnicalEvent {
  at: string;
  type: 'network' | 'network-error' | 'console' | 'page-load-error' | 'renderer-gone';
  level?: string;
  statusCode?: number;
  [field: string]: unknown;
}

export type CapturePhase = 'before' | 'after' | 'failure' | 'breakpoint' | 'debug-after-step';
export interface StepSnapshot {
  id: string;
  phase: CapturePhase;
  stepId: string;
  action: string;
  intent: string;
  localPath: string;
  createdAt: string;
  url: string;
  width: number;
  height: number;
  [field: string]: unknown;
}
export interface DomSnapshotReference {
  id: string;
  localPath: string;
  phase: CapturePhase;
  frameCount: number;
  createdAt: string;
}

/** A page's DOM snapshot, as a run stores it on disk. */
export interface DomSnapshotFile {
  version: 1;
  runId: string;
  stepId: string;
  action: string;
  phase: CapturePhase;
  createdAt: string;
  /** The main frame first. */
  frames: { url: string; html?: string; error?: string }[];
}

/** A file that a run produced. */
export interface RunArtifact {
  kind: 'collected-content' | 'downloaded-file';
  name: string;
  path: string;
  /** The number of values in the file. */
  count: number;
  format: string;
}

export type SkillRunStatus = 'success' | 'partial' | 'failed' | 'needs_confirmation' | 'stopped';

export interface FailedStep {
  stepId: string;
  name: string;
  error: string;
  /** One-based, in a list loop. */
  item?: number;
}

export interface SkillRunSummary {
  status: SkillRunStatus;
  fastSteps: number;
  escalatedSteps: number;
  failedSteps: number;
  skippedSteps: number;
  continuedSteps: number;
  /** Steps that have done something, opening a page excepted. */
  completedSteps?: number;
  interventions: number;
  /** The first failed steps, tolerated ones included. */
  failures?: FailedStep[];
  outcome: {
    goal: string;
    reached: boolean | 'likely' | 'not-checked';
    note: string;
    evidence?: string[];
    finalUrl?: string;
    processedItems?: number;
    succeededItems?: number;
    failedItems?: number;
  };
  hint: string;
  artifacts?: RunArtifact[];
}

export interface SkillBatchItem {
  index: number;
  /** The row's own text by which the user recognises it. */
  label?: string;
  /** Names this row among those of all runs. */
  id?: string;
  /** The row of an earlier run that it repeats, be it with corrected values. */
  repeats?: string;
  /** A digest of what the row was run with, without secrets. Only the local history has it. */
  digest?: string;
  /** What the row was run with, without secrets. Only the local history has it, for rows that may have to be run again. */
  values?: Variables;
  ok: boolean;
  startedAt: string;
  finishedAt: string;
  completedSteps: number;
  failedSteps: number;
  artifactCount: number;
  artifacts: RunArtifact[];
  error?: string;
  /** The row went through (`ok` is true), but may not have been done, or not wholly: the user has to check it. */
  unconfirmed?: true;
  /** What there is to know about a row that went through. */
  note?: string;
  /** The run was stopped before this row; `ok` is false then. */
  notBegun?: true;
}
export interface SkillBatchOutcome {
  total: number;
  succeeded: number;
  failed: number;
  /** Rows that went through and that the user has to check. They count neither as succeeded nor as failed. */
  unconfirmed?: number;
  /** Rows that the run didn't reach. */
  notBegun?: number;
  items: SkillBatchItem[];
  /** The steps that the names in `values` come from. */
  stepIdByField?: Record<string, string>;
}

export interface SkillRunResult {
  ok: boolean;
  status: SkillRunStatus;
  error?: string;
  aborted?: boolean;
  startedAt: string;
  finishedAt: string;
  name: string;
  outputDirectory: string;
  executionDevice: { id: string; name: string };
  summary: SkillRunSummary;
  artifacts: RunArtifact[];
  collectionPreview: unknown;
  batch?: SkillBatchOutcome;
  runTrace: TraceEntry[];
  technicalEvidence: TechnicalEvent[];
}

/** A run in the history of this computer. */
export type LocalRunRecord = {
  localRunId: string;
  skillId: string;
  name: string;
  status: string;
  startedAt: string;
  finishedAt: string;
  summary: SkillRunSummary | null;
  artifacts: RunArtifact[];
  outputDirectory: string;
  batch: SkillBatchOutcome | null;
  runTrace: TraceEntry[];
  technicalEvidence: TechnicalEvent[];
  error: string;
  /** Who was signed in when the run began. */
  userId?: string;
  enterpriseId?: string;
};

/** A debug session that is paused before or after a step. */
export interface DebugSessionState {
  sessionId: string;
  status: 'paused';
  phase?: 'after-step' | 'failure';
  stepId: string;
  action: string;
  intent: string;
  result?: TraceEntry;
  snapshot: StepSnapshot | null;
  domSnapshot: DomSnapshotReference | null;
  url: string;
}

const interruptsRun = ({ ok, failurePolicy }: TraceEntry) => ok === false && failurePolicy !== 'continue';
/** A failure that stops its list of steps. */
export const isBlockingFailure = (entry?: TraceEntry) => Boolean(entry && interruptsRun(entry));
export const controlChildrenSucceeded = (entries: TraceEntry[]) => !entries.some(interruptsRun);

export function failurePolicyOf(step: Pick<BrowserSkillStep, 'failurePolicy'> | string | undefined): FailurePolicy {
  const policy = typeof step === 'string' ? step : step?.failurePolicy;
  if (policy === 'ai' || policy === 'ask') return 'ai';
  return policy === 'continue' ? 'continue' : 'stop';
}

/** Whether a flow begins by opening its page. Its window then starts empty: an address that does something must not be opened twice. */
export function opensFirstPage(spec: Pick<BrowserSkillSpec, 'steps'>): boolean {
  const first = indexSteps(spec).topLevel.find(
    ({ enabled, action }) => enabled !== false && !(isStepAction(action) && describeAction(action).does === 'nothing'),
  );
  return first?.action === 'navigate' && first.navigationEffect !== true && String(first.url ?? '').trim() !== '';
}

/** The steps of a flow by id, and which of them a container runs. */
export function indexSteps({ steps }: Pick<BrowserSkillSpec, 'steps'>) {
  const present = steps.filter(step => step && typeof step === 'object');
  const bodyIds = new Set(
    present.flatMap(({ body, elseBody }) => [body, elseBody].flatMap(ids => (Array.isArray(ids) ? ids.map(String) : []))),
  );
  return {
    byId: new Map(present.map(step => [String(step.id), step])),
    topLevel: present.filter(({ id }) => !bodyIds.has(String(id))),
    bodyIds,
  };
}
