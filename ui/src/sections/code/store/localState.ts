import { accountStorage } from '../../../kit';
import { hashFnv1aBase36 } from '../../../shared/thread';
import { normalizeProjectWorkspaces, type ProjectWorkspace, primaryWorkspacePath } from '../model/workspaces';

// What the code workspace keeps in page storage. Whatever is unreadable counts as empty.

/** Without a `storage`, the entries are those of the account that is signed in at each call. */
export function storedMap<Value>(key: string, storage?: ReturnType<typeof accountStorage>) {
  const place = () => storage ?? accountStorage();
  function all(): Record<string, Value> {
    const stored = place().get<unknown>(key, {});
    return stored && typeof stored === 'object' && !Array.isArray(stored) ? (stored as Record<string, Value>) : {};
  }
  return {
    all,
    get: (id: string): Value | undefined => all()[id],
    replace: (map: Record<string, Value>) => void place().set(key, map),
    /** `undefined` removes the entry. Returns false if the storage is full or missing. */
    set: (id: string, value: Value | undefined) => place().set(key, { ...all(), [id]: value }),
  };
}

function storedIds(key: string) {
  function all(): string[] {
    const stored = accountStorage().get<unknown>(key, []);
    return Array.isArray(stored) ? stored : [];
  }
  return {
    all,
    set(id: string, listed: boolean) {
      if (all().includes(id) !== listed) accountStorage().set(key, listed ? [...all(), id] : all().filter(other => other !== id));
    },
  };
}

export interface ReleaseRepairState {
  sessionId: string;
  status: 'running' | 'completed' | 'failed';
}

export const localPaths = storedMap<string>('qiwu-code-project-local-paths');
export const storedWorkspaces = storedMap<ProjectWorkspace[]>('qiwu-code-project-workspaces-v1');
export const knownProjects = storedMap<string>('qiwu-code-known-projects-v1');
export const lastPublishedPaths = storedMap<string>('qiwu-code-last-published-paths-v1');
/** By project: the version that was submitted and whose outcome the user has not been told. */
export const submittedReleases = storedMap<number>('qiwu-code-submitted-releases-v1');
export const releaseRepairs = storedMap<ReleaseRepairState>('qiwu-code-release-repairs-v1');
export const dismissedProjects = storedIds('qiwu-code-dismissed-projects-v1');
/** Those that were joined with a download of their code, until it is in their folder. */
export const projectsWithoutCode = storedIds('qiwu-code-projects-without-code-v1');
export const autoContinueProjects = storedIds('qiwu-code-auto-continue-projects-v1');

/** The project that was open last, so that it is open again after a restart. */
export const lastProject = {
  get: () => String(accountStorage().get<unknown>('qiwu-code-last-project-v1', '')),
  set: (projectId: string) => void accountStorage().set('qiwu-code-last-project-v1', projectId),
};

export const codeCacheScope = (authToken: string) => `code-${hashFnv1aBase36(authToken)}`;
export const deletionCheckpointKey = (scope: string) => `qiwu-code-project-deletion-checkpoint-v1:${scope}`;

/** Linking a project to folders also brings it back to this computer's list. */
export function saveProjectWorkspaces(projectId: string, entries: ProjectWorkspace[]): ProjectWorkspace[] {
  const workspaces = normalizeProjectWorkspaces(entries);
  dismissedProjects.set(projectId, false);
  storedWorkspaces.set(projectId, workspaces);
  localPaths.set(projectId, primaryWorkspacePath(workspaces) || undefined);
  return workspaces;
}

export function forgetProjectLocalState(projectId: string): void {
  for (const map of [localPaths, storedWorkspaces, lastPublishedPaths, submittedReleases]) map.set(projectId, undefined);
}

/** A message whose run has no stored end yet. It is recorded before sending, so that it survives a reload. */
export interface OpenRun {
  projectId: string;
  sessionId: string;
  content: string;
  /** Empty while it is unknown whether the server has the message. */
  executionId: string;
  /** Why the run could not start, when that could not be stored. */
  failure?: string;
}

/** By the idempotency key of their user messages. */
export const openRunsOf = (scope: string) => storedMap<OpenRun>(`qiwu-code-open-runs-v1:${scope}`);
