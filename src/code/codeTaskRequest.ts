/*
 * Builds a complete task from a partial, loosely typed request. `readCodeTaskRequest` passes the
 * fields through small readers that trim, cap or default them, while an error from a folder check
 * goes straight to the caller. No state is kept, but the folders depend on order: the main one is
 * checked first, then joined with the workspaces, and the read-only ones are matched against that
 * list.
 */
import type { CodeTaskAttachment, CodeTaskRequest } from '../../common/codeTask';
import { listOf, trimmed } from '../../common/looseValues';
import { type OpenApiApplication, readOpenApiApplication } from './openApiApplication';
import { assertProjectDirectory } from './projectDirectory';

/** A normalized request: folders validated, texts trimmed and defaults applied. */
export interface CodeTask {
  cwd: string;
  /** The main folder first. */
  workspacePaths: string[];
  readOnlyWorkspacePaths: string[];
  task: string;
  sessionId: string;
  /** Empty if the page didn't provide one. */
  executionId: string;
  projectId: string;
  mode: 'standard' | 'full';
  apiManifest: unknown[];
  allowedDomains: unknown[];
  openApiApplication?: OpenApiApplication;
  attachments: CodeTaskAttachment[];
  maxTurns: number;
  instructions: string;
  modelId: string;
  mediaUnderstandingEnabled: boolean;
  templateWorkspace: boolean;
  tools: CodeTaskTools;
}

/** Which of the platform's tools the model gets. */
interface CodeTaskTools {
  /**
   * Release history and publishing are on unless the request says `false`; the two template tools
   * need an explicit `true`.
   */
  releaseHistoryToolEnabled: boolean;
  publishProjectToolEnabled: boolean;
  collaborationToolEnabled: boolean;
  templateSubmissionToolEnabled: boolean;
  templateHistoryToolEnabled: boolean;
}

const maxWorkspaces = 12;
const defaultMaxTurns = 40;
const maxMaxTurns = 80;

/** Throws a user-facing error if a folder can't be used. */
export function readCodeTaskRequest(request: Partial<CodeTaskRequest> = {}): CodeTask {
  const cwd = assertProjectDirectory(request.cwd);
  // The cut comes before the check and the deduplication, so duplicates use up places: with the
  // main folder in front, at most 11 further entries are looked at and the rest are dropped
  // without an error.
  const foldersOf = (paths: unknown[]) => [...new Set(paths.slice(0, maxWorkspaces).map(assertProjectDirectory))];
  const workspacePaths = foldersOf([cwd, ...listOf(request.workspacePaths)]);
  // Read-only paths can only restrict workspaces, not add folders. The check runs before this
  // filter, so an unusable folder throws even if it would have been dropped here.
  const readOnlyWorkspacePaths = foldersOf(listOf(request.readOnlyWorkspacePaths)).filter(path => workspacePaths.includes(path));
  const templateWorkspace = request.templateWorkspace === true;
  return {
    cwd,
    workspacePaths,
    readOnlyWorkspacePaths,
    task: trimmed(request.task),
    sessionId: trimmed(request.sessionId),
    executionId: trimmed(request.executionId),
    projectId: trimmed(request.projectId),
    mode: trimmed(request.mode) === 'full' ? 'full' : 'standard',
    apiManifest: listOf(request.apiManifest),
    allowedDomains: listOf(request.allowedDomains),
    openApiApplication: readOpenApiApplication(request.externalApiApplication),
    attachments: listOf(request.attachments) as CodeTaskAttachment[],
    maxTurns: readMaxTurns(request.maxTurns),
    instructions: trimmed(request.instructions).slice(0, 12_000),
    modelId: trimmed(request.modelId).slice(0, 64),
    mediaUnderstandingEnabled: request.mediaUnderstandingEnabled !== false,
    templateWorkspace,
    tools: {
      releaseHistoryToolEnabled: request.releaseHistoryToolEnabled !== false,
      // A template copy can only be submitted, an application only published and synced.
      collaborationToolEnabled: !templateWorkspace,
      publishProjectToolEnabled: !templateWorkspace && request.publishProjectToolEnabled !== false,
      templateSubmissionToolEnabled: templateWorkspace && request.templateSubmissionToolEnabled === true,
      templateHistoryToolEnabled: request.templateHistoryToolEnabled === true,
    },
  };
}

function readMaxTurns(value: unknown) {
  // A missing value gives NaN and so the default of 40, but `null` and '' convert to 0 and are
  // raised to 1. '12.9' becomes 12, and both 500 and Infinity end at 80.
  const number = Math.trunc(Number(value));
  return Number.isNaN(number) ? defaultMaxTurns : Math.min(maxMaxTurns, Math.max(1, number));
}
