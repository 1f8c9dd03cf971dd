import type { Qiwu } from '../../../../../common/bridge';
import type { CodeInteractionRequest, CodeTaskProgressEvent } from '../../../../../common/codeTask';
import type {
  CodeAccess,
  CodeProject,
  CodeProjectActivity,
  CodeSession,
  CodeSessionMessage,
  enterpriseApi,
  RequestKey,
} from '../../../api';
import { createStore } from '../../../shared/thread';
import { type AssistantTask, publishesApplication, templateTaskOf } from '../model/assistantTasks';
import { type CodeSubagent, idleReply, type RunHeader } from '../model/progress';
import { defaultProfile } from '../model/runContext';
import type { ProjectWorkspace } from '../model/workspaces';
import { type ComposerAttachment, createDrafts, draftKeyOf } from './drafts';
import type { HeldReason } from './heldMessages';
import { autoContinueProjects, codeCacheScope, openRunsOf, type ReleaseRepairState, releaseRepairs } from './localState';
import { createStoredQueues } from './storedQueues';

type ById<Value> = Record<string, Value | undefined>;

export interface SessionRef {
  projectId: string;
  sessionId: string;
}

export interface SessionList {
  items: CodeSession[];
  nextCursor: string;
  hasMore: boolean;
  loaded: boolean;
  loading: boolean;
}

/** A run that this page started and has not yet seen end. */
export interface CodeRunTracker extends SessionRef {
  /** Empty until the user message is stored. */
  executionId: string;
  cancelled: boolean;
}

export interface CodeQueuedMessage extends AssistantTask {
  id: string;
  projectId: string;
  attachments: ComposerAttachment[];
  delivery?: 'manual-guidance';
  /** Why it waits for the user. */
  held?: HeldReason;
}

/** What the page knows of one session's run, whether the session is on screen or not. */
interface SessionRun {
  /** A send has started but has no tracker yet. */
  preparing?: boolean;
  tracker?: CodeRunTracker;
  /** What is being sent, until the server has it. */
  unstored?: CodeQueuedMessage;
  header?: RunHeader;
  /** The runner has been asked about this session, so an idle session really is idle. */
  restored?: boolean;
  interaction?: CodeInteractionRequest;
  subagents: CodeSubagent[];
  queue: CodeQueuedMessage[];
  /** How many messages the full storage of this computer doesn't hold, so that they are lost with the page. */
  unkept?: number;
  stopping?: boolean;
  /** The queued message that guidance is sending. */
  guiding?: string;
  justFinished?: boolean;
}

interface DeletedProjectNotice {
  id: string;
  name: string;
  deletedAt: number;
  requiresConfirmation: boolean;
}

/** `projectId` and `sessionId` are the selection; an empty string is none. */
export interface WorkspaceState extends SessionRef {
  ready: boolean;
  loading: boolean;
  error: string;
  projects: CodeProject[];
  workspaces: ById<ProjectWorkspace[]>;
  deletedNotice?: DeletedProjectNotice;
  expanded: ById<boolean>;
  sessionLists: ById<SessionList>;
  /** Absent until the first response. */
  activity?: ById<CodeProjectActivity>;
  /** The messages of the selected session. */
  messages: CodeSessionMessage[];
  /** `loaded`: there is something to show, if only from a cache; `current`: the server has confirmed it. */
  history: { loaded: boolean; current: boolean; hasOlder: boolean; loadingOlder: boolean };
  pinToken: number;
  runs: ById<SessionRun>;
  continued: string[];
  autoContinue: string[];
  downloading: ById<boolean>;
  repairs: ById<ReleaseRepairState>;
  /** Incremented when a run has submitted a release. */
  releasesRevision: number;
}

interface WorkspaceEnvironment {
  api: typeof enterpriseApi;
  /** Absent in an ordinary browser, where projects and sessions can be read but nothing runs. */
  bridge: Qiwu | undefined;
  /** It changes when the user signs in again above the open page. */
  authToken(): string;
  access(): Pick<CodeAccess, 'effectiveMode' | 'publishingEnabled' | 'templatePublishingEnabled' | 'canPublish'>;
  onProjectCreated(): void;
}

export const noHistory = { loaded: false, current: false, hasOlder: false, loadingOlder: false };
export const emptySessionList: SessionList = { items: [], nextCursor: '', hasMore: false, loaded: true, loading: false };
export const noRun: SessionRun = { subagents: [], queue: [] };
export const noLiveReply = { sessionId: '', executionId: '', reply: idleReply };

/** The state of the code workspace. The other files of this folder hold its operations. */
export function createWorkspace(environment: WorkspaceEnvironment) {
  const scope = () => codeCacheScope(environment.authToken());
  const drafts = createDrafts();
  const queues = createStoredQueues();
  const runs: ById<SessionRun> = {};
  for (const [key, queue] of queues.read()) {
    const [{ projectId, content, attachments }] = queue;
    // A first message whose session was not made has no queue to wait in.
    if (key === draftKeyOf({ projectId, sessionId: '' })) {
      drafts.restore(key, { text: content, attachments });
      queues.set(key, []);
    } else runs[key] = { ...noRun, queue };
  }
  const store = createStore<WorkspaceState>({
    ready: false,
    loading: false,
    error: '',
    projects: [],
    workspaces: {},
    projectId: '',
    sessionId: '',
    expanded: {},
    sessionLists: {},
    messages: [],
    history: noHistory,
    pinToken: 0,
    runs,
    continued: [],
    autoContinue: autoContinueProjects.all(),
    downloading: {},
    repairs: releaseRepairs.all(),
    releasesRevision: 0,
  });
  const runOf = (sessionId: string) => store.get().runs[sessionId] ?? noRun;
  const projectOf = (projectId: string) => store.get().projects.find(({ id }) => id === projectId);

  return {
    ...environment,
    ...store,
    scope,
    /** The running reply of the session on screen. It changes many times a second, so only its own row reads it. */
    live: createStore(noLiveReply),
    drafts,
    queues,
    get openRuns() {
      return openRunsOf(scope());
    },
    profile: defaultProfile,

    /** Executions whose further progress is ignored. */
    stopped: new Set<string>(),
    finished: new Set<string>(),
    /** Added before the first request of a deletion, so that events arriving during it are ignored. */
    removedProjects: new Set<string>(),
    deletedSessions: new Set<string>(),

    buffers: new Map<string, CodeTaskProgressEvent[]>(),
    appliedRevisions: new Map<string, number>(),
    batch: { events: [] as CodeTaskProgressEvent[], timer: undefined as ReturnType<typeof setTimeout> | undefined },
    finishing: new Map<string, Promise<void>>(),
    justFinishedTimers: new Map<string, ReturnType<typeof setTimeout>>(),
    messageCache: new Map<string, CodeSessionMessage[]>(),
    /** The idempotency keys of new sessions whose response has not arrived. */
    newSessionKeys: new Map<string, RequestKey>(),
    /** The folder of a project's latest run, from which the next release that is reported comes. */
    runPaths: new Map<string, string>(),
    /** Names of the exclusive operations that are running. */
    busy: new Set<string>(),
    /** Incremented on each selection and each read mark; a response for an earlier count is stale. */
    counts: { selections: 0, readMarks: 0 },

    runOf,
    changeRun(sessionId: string, change: Partial<SessionRun>) {
      const run = { ...runOf(sessionId), ...change };
      if ('queue' in change || 'unstored' in change)
        run.unkept = queues.set(sessionId, [...(run.unstored ? [run.unstored] : []), ...run.queue]);
      store.set({ runs: { ...store.get().runs, [sessionId]: run } });
    },
    isOnScreen: (sessionId: string) => store.get().sessionId === sessionId,
    projectOf,
  };
}
export type Workspace = ReturnType<typeof createWorkspace>;

/** Runs the work unless work of the same name is still running. */
export async function runExclusively(ws: Workspace, name: string, work: () => Promise<void>): Promise<void> {
  if (ws.busy.has(name)) return;
  ws.busy.add(name);
  try {
    await work();
  } finally {
    ws.busy.delete(name);
  }
}

export const hasLocalRun = ({ tracker, header }: SessionRun = noRun) => tracker !== undefined || header?.status === 'running';

/** While a session replies, further messages go to its queue. */
export function isReplying(ws: Workspace, sessionId: string): boolean {
  const run = ws.runOf(sessionId);
  const live = ws.live.get();
  return Boolean(run.preparing) || hasLocalRun(run) || (live.sessionId === sessionId && live.reply.status === 'running');
}

export const findSession = ({ sessionLists }: WorkspaceState, { projectId, sessionId }: SessionRef) =>
  sessionLists[projectId]?.items.find(({ id }) => id === sessionId);

/** Whether the assistant changes an application in any of its sessions but `except`, or is about to. */
export function isWorkingOn(ws: Workspace, projectId: string, except = ''): boolean {
  return Object.entries(ws.get().runs).some(([key, run]) => {
    if (!run || key === except) return false;
    // A template's session changes only its copy.
    if (templateTaskOf([...(ws.messageCache.get(key) ?? []), ...run.queue])) return false;
    const next = run.queue.find(({ held }) => !held);
    if (next?.projectId === projectId && !publishesApplication(next)) return true;
    const isOwn = key === draftKeyOf({ projectId, sessionId: '' }) || findSession(ws.get(), { projectId, sessionId: key });
    return (isOwn || run.tracker?.projectId === projectId) && isReplying(ws, key);
  });
}

export const isGone = (ws: Workspace, { projectId = '', sessionId }: { projectId?: string; sessionId: string }) =>
  ws.removedProjects.has(projectId) || ws.deletedSessions.has(sessionId);
