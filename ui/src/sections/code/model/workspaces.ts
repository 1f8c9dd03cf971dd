/** One local folder of a project on this computer. */
export interface ProjectWorkspace {
  path: string;
  enabled: boolean;
  /** False makes the folder read-only for the assistant. */
  writable: boolean;
  primary: boolean;
}

/** Drops empty and repeated paths, and leaves exactly one enabled folder primary. */
export function normalizeProjectWorkspaces(entries: readonly Partial<ProjectWorkspace>[]): ProjectWorkspace[] {
  const kept: ProjectWorkspace[] = [];
  for (const entry of Array.isArray(entries) ? entries : []) {
    const path = typeof entry?.path === 'string' ? entry.path.trim() : '';
    if (!path || kept.some(other => other.path === path)) continue;
    kept.push({ path, enabled: entry.enabled !== false, writable: entry.writable !== false, primary: entry.primary === true });
  }
  const primaryPath = primaryWorkspacePath(kept);
  return kept.map(entry => ({ ...entry, primary: entry.path === primaryPath }));
}

export const primaryWorkspacePath = (workspaces: readonly ProjectWorkspace[] = []): string =>
  (workspaces.find(({ enabled, primary }) => enabled && primary) ?? workspaces.find(({ enabled }) => enabled))?.path ?? '';

export const enabledPaths = (workspaces: readonly ProjectWorkspace[] = []): string[] =>
  workspaces.filter(({ enabled }) => enabled).map(({ path }) => path);

export const singleWorkspace = (path: string): ProjectWorkspace[] => normalizeProjectWorkspaces([{ path }]);
