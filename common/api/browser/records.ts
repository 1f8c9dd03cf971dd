import type { RunArtifact, SkillBatchOutcome, SkillRunStatus, SkillRunSummary, TraceEntry } from '../../skill/run';

/** A browser skill, as the server shows it to one user. */
export interface BrowserSkill {
  id: string;
  name: string;
  description: string;
  triggers: string;
  notes: string;
  siteOrigin: string;
  /** The steps, as JSON text. */
  spec: string;
  /** Counts the saves of `spec`. */
  version?: number;
  /** Whether the assistant and schedules may run it. */
  isEnabled: boolean;
  isCreator: boolean;
  canManage: boolean;
  /** `personal`, `global` for the platform's skills, or the scope of a team. */
  scope: string;
  /** `platform` for the skill square. */
  source: string;
  category: string;
  /** The user id of its creator. */
  memberId: string;
  memberName: string;
  updatedAt: string;
  runCount: number;
  sharedMemberCount: number;
  sharedDepartmentCount: number;
}

export interface BrowserSkillVersion {
  version: number;
  spec: string;
  reason: string;
  memberName: string;
  createdAt: string;
}

export type BrowserShareMode = 'private' | 'enterprise' | 'department' | 'member';

/** Who may use a skill besides its creator. Only the list that belongs to the mode counts. */
export interface BrowserSkillGrant {
  mode: BrowserShareMode;
  departmentIds: string[];
  memberIds: string[];
}
export interface BrowserSkillShares extends BrowserSkillGrant {
  departments: { id: string; name: string; parentId: string | null; memberUserIds: string[]; source?: string }[];
  members: { userId: string; displayName: string; avatarUrl: string; departmentNames: string[] }[];
}

/** The values of one run of a flow, by parameter name. */
export type RunRow = Record<string, unknown>;

/** What the user has set for the runs of a skill: its rows and values. */
export interface BrowserRunPlan {
  /** Other versions are ignored. */
  version: 2;
  id: string;
  name: string;
  mode: 'single' | 'batch';
  /** Maps each parameter to a sheet column. */
  headerByField: Record<string, string>;
  /** Values for every row. */
  fixedValues: RunRow;
  imageMatchField?: string;
  rows: RunRow[];
  /** The step id of each recorded input, since input names change when steps are added or moved. Older plans lack it. */
  stepIdByField?: Record<string, string>;
  updatedAt: string;
}
/** A plan as the server keeps it for the user's other computers: without paths of files and without passwords. */
export interface ServerRunPlanEntry {
  planId: string;
  name: string;
  plan: Omit<BrowserRunPlan, 'version'> & { version: number };
  isActive: boolean;
  updatedAt: string;
}

/** The result of a run, as far as it is known; a run that could not start has only an error. */
export interface ReportedRunResult {
  ok?: boolean;
  status?: string;
  error?: string;
  aborted?: boolean;
  startedAt?: string;
  finishedAt?: string;
  outputDirectory?: string;
  executionDevice?: { id?: string; name?: string };
  summary?: Partial<SkillRunSummary>;
  artifacts?: RunArtifact[];
  collectionPreview?: unknown;
  batch?: SkillBatchOutcome;
  runTrace?: TraceEntry[];
  /** The runner's raw response, when it could not be parsed. */
  rawResult?: string;
  /** Given by the server once the run is reported. */
  runId?: string;
  recoveryIds?: string[];
}

export interface BrowserSkillRun {
  id: string;
  skillId: string;
  skillName: string;
  status: string;
  startedAt?: string;
  createdAt: string;
  finishedAt?: string;
  summary: Partial<SkillRunSummary> & Pick<ReportedRunResult, 'executionDevice' | 'batch'>;
  trace: TraceEntry[];
}
/** A run that the server has sent to a device and that has not ended. */
export interface RunningBrowserTask {
  taskId: string;
  skillId: string;
  skillName: string;
  status: string;
  startedAt: string;
  deviceName: string;
}

export type RunCardStatus = 'awaiting_confirmation' | 'awaiting_parameters' | 'running' | SkillRunStatus;
export type RunCardAction = 'start' | 'cancel' | 'pause' | 'resume' | 'stop' | 'stop_and_analyze';

/** A run that is proposed and followed in a chat: `browserRunCard` in the metadata of a message. */
export interface BrowserRunCard {
  /** May be empty: the skill is then found by its name. */
  skillId: string;
  skillName: string;
  status: RunCardStatus;
  /** A secret parameter is listed without its value. */
  parameters?: { name: string; value: unknown; label?: string; secret?: boolean }[];
  startedAt?: string;
  finishedAt?: string;
  currentIntent?: string;
  currentStep?: number;
  totalSteps?: number;
  outcomeNote?: string;
  /** The user has paused the running run. */
  paused?: boolean;
  /** The web agent has taken over a step. */
  tendrilActive?: boolean;
  tendrilStepId?: string;
  tendrilReason?: string;
  fastSteps?: number;
  escalatedSteps?: number;
  failedSteps?: number;
  processedItems?: number;
  artifacts?: RunArtifact[];
  runTrace?: Record<string, unknown>[];
  runSummary?: Record<string, unknown>;
  collectionPreview?: Record<string, unknown>;
  outputDirectory?: string;
  runError?: string;
  traceTruncated?: boolean;
  recoveryIds?: string[];
}
