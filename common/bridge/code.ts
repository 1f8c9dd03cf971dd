/*
 * Declares the part of the bridge that deals with code tasks, repositories, templates, packaging
 * and the canvas. Each entry of `codeBridge` ties a channel to the way its arguments are packed
 * and to the type of its response or event. `pass` hands over a single argument, while the arrow
 * functions gather several into one object, so their property names are part of the message. The
 * interfaces describe these messages for the compiler only; nothing here checks them at run time.
 */
import type { CanvasLogEntry, CanvasPublicState, NewCanvasTab, OpenCanvasRequest, ReopenCanvasRequest } from '../canvas';
import type { CodeTaskProgressEvent, CodeTaskRequest, CodeTaskResult, CodeTaskSnapshot } from '../codeTask';
import { invoke, listen, listenAs, pass, type WindowKind } from './contract';

/**
 * The values are `unknown`, so a reader has to narrow them before use.
 */
type Payload = Record<string, unknown>;

/**
 * Passed on so that users of the bridge can import the task types from the same module.
 */
export type { CodeTaskProgressEvent, CodeTaskRequest, CodeTaskResult, CodeTaskSnapshot };
export interface TemplateWorkspace {
  workspacePath: string;
  sourcePath: string;
  recoveryPath: string;
  fileCount: number;
}
/**
 * No field is required, so an empty object is a valid request to the compiler.
 */
export interface TemplateWorkspaceRequest {
  sourcePath?: string;
  /** An earlier copy to continue with. */
  existingWorkspacePath?: string;
  projectId?: string;
  templateName?: string;
}
/**
 * The answer of `packageProject`.
 */
export interface ReleaseBundle {
  fileName: string;
  contentType: string;
  size: number;
  base64: string;
  runtime: string;
  applicationType: string;
  sourceSubdir: string;
  dockerfilePath: string;
  port: number;
  /**
   * Admits further fields as `unknown`. It also means that a misspelt field name compiles and
   * reads as `unknown` instead of being reported.
   */
  [policy: string]: unknown;
}
/** An application's folder on this computer, and its project on the server. */
export interface CodeRepositoryPlace {
  cwd: string;
  projectId: string;
}
export interface RepositoryChangedFile {
  /** Git's status letters. */
  status: string;
  path: string;
  additions: number;
  deletions: number;
}
/** The cloud copy as reported by the server; without a head it is empty. */
interface CloudCopy {
  /**
   * Both levels may be absent, so read it as `repository?.headCommitSha`.
   */
  repository?: { headCommitSha?: string };
}
/**
 * The cloud head after a push is read from the inherited `repository`.
 */
interface PushAnswer extends CloudCopy {
  /** What the user must know about this computer's repository. */
  notice?: string;
}
/**
 * Holds the local and the cloud head side by side for comparison. Mind the two forms of "no
 * commit": the local head is then '' and the cloud head undefined, so `===` calls two empty sides
 * different.
 */
export interface CodeRepositoryStatus extends CloudCopy {
  /** Empty without a commit. */
  localHead: string;
  changes: RepositoryChangedFile[];
  /**
   * Sent separately; the type doesn't tie it to the length of `changes`.
   */
  clean: boolean;
}
/**
 * One shape serves success, nothing to do and conflict, so every field except `updated` has to be
 * tested before use.
 */
export interface PullAnswer {
  updated: boolean;
  message?: string;
  /** The part of the message that the user must know whatever follows. */
  notice?: string;
  conflict?: boolean;
  /**
   * Optional even when `conflict` is true; default to an empty list before iterating.
   */
  conflicts?: string[];
  /**
   * Flat here, but nested under `repository` in the status and push answers.
   */
  headCommitSha?: string;
  fileCount?: number;
}

/**
 * Shared by the entries meant for the canvas window. It is the second argument of `invoke` when a
 * call takes no arguments and the third after a packing function. The annotation keeps 'canvas'
 * checked against `WindowKind`; without it the list would widen to `string[]`.
 */
const canvasOnly: { from: readonly WindowKind[] } = { from: ['canvas'] };

/** Code tasks, repositories and packaging; then the canvas and its terminals. */
export const codeBridge = {
  hasPublishedIntroduction: invoke('code:has-published-introduction', pass<string>()).returns<boolean>(),
  runTask: invoke('code:run-task', pass<CodeTaskRequest>()).returns<CodeTaskResult>(),
  revealProject: invoke('code:reveal-project', pass<string>()).returns<{ opened: boolean }>(),
  /** Creates an application's folder if it doesn't exist yet. */
  createProjectFolder: invoke('code:create-project-folder', pass<string>()).returns<{ path: string }>(),
  repositoryStatus: invoke('code:repository-status', pass<CodeRepositoryPlace>()).returns<CodeRepositoryStatus>(),
  repositoryPush: invoke('code:repository-push', pass<CodeRepositoryPlace & { commitMessage?: string }>()).returns<PushAnswer>(),
  repositoryPull: invoke(
    'code:repository-pull',
    pass<CodeRepositoryPlace & { preserveLocalCommitMessage?: string; mergeUnrelated?: boolean }>(),
  ).returns<PullAnswer>(),
  installTemplate: invoke('code:install-template', pass<{ cwd: string; templateId: string; replacements?: Payload }>()).returns<{
    installed: boolean;
    cwd: string;
  }>(),
  prepareTemplateWorkspace: invoke('code:prepare-template-workspace', pass<TemplateWorkspaceRequest>()).returns<TemplateWorkspace>(),
  getTaskState: invoke('code:get-task-state', pass<string>()).returns<CodeTaskSnapshot | null>(),
  acknowledgeTask: invoke('code:ack-task', (sessionId: string, executionId?: string) => ({ sessionId, executionId })).returns<{
    /**
     * Answers a message of the form `{ sessionId, executionId }`; the second is undefined if the
     * caller leaves it out.
     */
    acknowledged: boolean;
  }>(),
  stopTask: invoke('code:stop-task', pass<{ sessionId: string; executionId?: string }>()).returns<{
    stopped: boolean;
    /**
     * May be missing, so `stopped` is the field to test.
     */
    executionId?: string;
  }>(),
  resolveInteraction: invoke('code:resolve-interaction', pass<{ requestId: string; answer: unknown }>()).returns<{ resolved: boolean }>(),
  cancelSubagent: invoke('code:cancel-subagent', pass<{ sessionId: string; subagentId: string }>()).returns<{ queued: boolean }>(),
  stopProjectTasks: invoke('code:stop-project-tasks', (projectId: string) => ({ projectId })).returns<{
    /**
     * The project id travels inside an object here, unlike the bare string of `revealProject`; a
     * handler must unpack it.
     */
    stopped: boolean;
    projectId?: string;
    sessionId?: string;
    executionId?: string;
    /**
     * Each entry has both ids and so fits `stopTask` as its argument.
     */
    tasks?: { sessionId: string; executionId: string }[];
  }>(),
  openCanvas: invoke('code:open-canvas', pass<OpenCanvasRequest>()).returns<{ url: string; viewport: string; starting: boolean }>(),
  /** Brings a preview that is still running to the front; without one, nothing is opened. */
  reopenCanvas: invoke('code:reopen-canvas', pass<ReopenCanvasRequest>()).returns<{ reopened: boolean }>(),
  getCanvasState: invoke('code:canvas-get-state', canvasOnly).returns<CanvasPublicState>(),
  newCanvasTab: invoke('code:canvas-new-tab', pass<NewCanvasTab>(), canvasOnly).returns<CanvasPublicState>(),
  closeCanvasTab: invoke('code:canvas-close-tab', pass<string>(), canvasOnly).returns<CanvasPublicState>(),
  activateCanvasTab: invoke('code:canvas-activate-tab', pass<string>(), canvasOnly).returns<CanvasPublicState>(),
  navigateCanvas: invoke(
    'code:canvas-navigate',
    (tabId: string, path: string) => ({ tabId, path }),
    canvasOnly,
  ).returns<CanvasPublicState>(),
  goBackCanvas: invoke('code:canvas-go-back', pass<string>(), canvasOnly).returns<CanvasPublicState>(),
  goForwardCanvas: invoke('code:canvas-go-forward', pass<string>(), canvasOnly).returns<CanvasPublicState>(),
  refreshCanvas: invoke('code:refresh-canvas', pass<string>(), canvasOnly).returns<{ refreshed: boolean; restarted: boolean }>(),
  setCanvasViewport: invoke('code:set-canvas-viewport', (tabId: string, viewport: string) => ({ tabId, viewport }), canvasOnly).returns<{
    /**
     * Both arguments are strings, so swapping them compiles: ('a', 'b') is sent as tab 'a' with
     * viewport 'b'.
     */
    changed: boolean;
  }>(),
  newCanvasTerminal: invoke('code:canvas-new-terminal', canvasOnly).returns<CanvasPublicState>(),
  closeCanvasTerminal: invoke('code:canvas-close-terminal', pass<string>(), canvasOnly).returns<CanvasPublicState>(),
  activateCanvasTerminal: invoke('code:canvas-activate-terminal', pass<string>(), canvasOnly).returns<CanvasPublicState>(),
  writeCanvasTerminal: invoke(
    'code:canvas-write-terminal',
    (terminalId: string, data: string) => ({ terminalId, data }),
    canvasOnly,
  ).returns<{ written: boolean }>(),
  resizeCanvasTerminal: invoke(
    'code:canvas-resize-terminal',
    (terminalId: string, columns: number, rows: number) => ({ terminalId, columns, rows }),
    canvasOnly,
  ).returns<{ resized: boolean }>(),
  clearCanvasTerminal: invoke('code:canvas-clear-terminal', pass<string>(), canvasOnly).returns<{ cleared: boolean }>(),
  readClipboardText: invoke('code:canvas-read-clipboard', canvasOnly).returns<string>(),
  writeClipboardText: invoke('code:canvas-write-clipboard', pass<string>(), canvasOnly).returns<{ written: boolean }>(),
  clearCanvasLogs: invoke('code:canvas-clear-logs', canvasOnly).returns<{ cleared: boolean }>(),
  appendCanvasLog: invoke(
    'code:canvas-append-log',
    pass<{ level: 'warning' | 'error'; message: string; detail?: string; projectCwd?: string }>(),
  ).returns<{
    /**
     * This call is declared without `canvasOnly`, unlike `clearCanvasLogs`, so the restriction to
     * the canvas window isn't requested for adding entries.
     */
    appended: boolean;
  }>(),
  setCanvasTerminalLayout: invoke(
    'code:canvas-set-terminal-layout',
    pass<{ collapsed?: boolean; height?: number }>(),
    canvasOnly,
  ).returns<CanvasPublicState>(),
  setCanvasFocusMode: invoke('code:canvas-set-focus-mode', pass<boolean>(), canvasOnly).returns<CanvasPublicState>(),
  onCanvasState: listen<CanvasPublicState>('code:canvas-state'),
  onCanvasTerminalData: listen<{ id: string; data: string }>('code:canvas-terminal-data'),
  onCanvasLog: listen<CanvasLogEntry>('code:canvas-log-entry'),
  onCanvasLogsCleared: listenAs<undefined, []>('code:canvas-logs-cleared', () => []),
  stopPreview: invoke('code:stop-preview', (projectCwd: string) => ({ projectCwd })).returns<{ stopped: boolean }>(),
  packageProject: invoke('code:package-project', pass<{ cwd: string }>()).returns<ReleaseBundle>(),
  onProgress: listen<CodeTaskProgressEvent>('code:task-progress'),
  onTaskState: listen<CodeTaskSnapshot>('code:task-state'),
};
