import type { SavedSecurity, SecuritySettings } from '../../common/bridge/topLevel';
import type { ZaruSubagentEvent } from './zaruSubagentEvents';

export type { SavedSecurity, SecuritySettings };

type LogLevel = 'info' | 'warn' | 'error';
export type Log = (level: LogLevel, message: string) => void;

export type SandboxArg = 'off' | 'qiwu-desktop' | 'qiwu-desktop-code';

/** The settings that a session was created with; a later task resumes it only if they still match. */
export interface ZaruSessionEntry {
  id: string;
  /** Absent on entries of older versions. */
  sandbox?: string;
  cwd?: string;
  modelId?: string;
  codeMode?: string;
  workspaceKey?: string;
  capabilityKey?: string;
}

/** Tells when a run's engine waits for the user's answer. */
export interface UserWait {
  isWaiting(): boolean;
  /** Calls the listener whenever a wait begins or ends; returns the end of the subscription. */
  onChange(listener: () => void): () => void;
}

export interface ZaruTaskOptions {
  deviceToken: string;
  userDataDir: string;
  /** Address at which computer-use actions are confirmed; empty disables confirmation. */
  confirmUrl?: string;
  /** Key under which the engine's session is kept for the next task; without it nothing is resumed or saved. */
  conversationId?: string;
  usage?: string;
  codeMode?: 'standard' | 'full';
  modelId?: string;
  maxTurns?: number;
  cwd?: string;
  workspacePaths?: string[];
  readOnlyWorkspacePaths?: string[];
  extraReadOnlyPaths?: string[];
  environment?: Record<string, string | undefined>;
  signal?: AbortSignal;
  userWait?: UserWait;
  onProgress?(event: ZaruProgressEvent): void;
  log?: Log;
  structuredResult?: boolean;
  interactionUrl?: string;
  sessionId?: string;
  executionId?: string;
  projectId?: string;
  /** Bearer token of the bridge at `interactionUrl`. */
  publishSecret?: string;
  releaseHistoryToolEnabled?: boolean;
  publishProjectToolEnabled?: boolean;
  collaborationToolEnabled?: boolean;
  templateSubmissionToolEnabled?: boolean;
  templateHistoryToolEnabled?: boolean;
}

export type ZaruProgressEvent =
  | { stream: 'text' | 'thought' | 'stdout' | 'stderr'; text: string }
  | { stream: 'response_end'; stopReason: string }
  | { stream: 'tool_call' | 'tool_call_update'; name: string; toolCallId: string; status: string }
  | { stream: 'engine_event'; name: string }
  | ZaruSubagentEvent;

export interface ZaruTaskResult {
  text: string;
  status: 'completed' | 'loop_limit' | 'failed';
  /** Set only if the turn limit was reached. */
  maxTurns?: number;
  /** Set only for a failure that has a code. */
  failureCode?: string;
}

/** The result of one engine start. */
export interface ZaruRunOutcome {
  text: string;
  sessionId: string;
  overflow: boolean;
  status?: 'loop_limit' | 'failed';
  maxTurns?: number;
  failureCode?: string;
  /** The engine was ended before it wrote anything. */
  startupStuck?: boolean;
}

/** What kind of run the options ask for; sandbox, tools and rules differ by it. */
export interface RunKind {
  isCode: boolean;
  standardCode: boolean;
  fullCode: boolean;
  /** Full code with workspaces that must not be changed. */
  enforceReadOnly: boolean;
}

export function runKind({ usage, codeMode, readOnlyWorkspacePaths }: Partial<ZaruTaskOptions>): RunKind {
  const isCode = usage === 'code';
  const fullCode = isCode && codeMode === 'full';
  return { isCode, fullCode, standardCode: isCode && !fullCode, enforceReadOnly: fullCode && !!readOnlyWorkspacePaths?.length };
}
