import type { ApiApplication, CodeProject } from '../../../api';
import { confirm, jsonStorage } from '../../../kit';
import { normalizeProjectWorkspaces, type ProjectWorkspace, primaryWorkspacePath, singleWorkspace } from '../model/workspaces';
import { codeErrorText, isServerUnavailable } from './failures';
import {
  autoContinueProjects,
  deletionCheckpointKey,
  dismissedProjects,
  knownProjects,
  lastProject,
  localPaths,
  saveProjectWorkspaces,
  storedWorkspaces,
} from './localState';
import { expandProject, openProject, select } from './sessions';
import { runExclusively, type Workspace } from './workspace';

/** Loads the project list and joins it with the folders that this computer has for each. */
export const loadCodeProjects = (ws: Workspace, { showLoading = false } = {}) =>
  runExclusively(ws, 'projects', async () => {
    ws.set({ error: '', loading: showLoading });
    const checkpointKey = deletionCheckpointKey(ws.scope());
    const checkpoint = jsonStorage.get<unknown>(checkpointKey, undefined);
    const [requestedAt, listedBefore] = [Date.now(), ws.get().projects];
    try {
      const { projects, deletedProjects } = await ws.api.listCodeProjects();
      jsonStorage.set(checkpointKey, requestedAt);
      const deleted = typeof checkpoint === 'number' ? deletedProjects.filter(({ deletedAt }) => deletedAt > checkpoint) : [];
      // The list stays as it is until the user has acknowledged that one of its projects is gone.
      const noticed = deleted.find(project => noticeDeletedProject(ws, project));
      const addedMeanwhile = ws.get().projects.filter(({ id }) => ![...listedBefore, ...projects].some(known => known.id === id));
      if (!noticed || !ws.projectOf(noticed.id)) applyProjects(ws, [...addedMeanwhile, ...projects]);
    } catch (error) {
      ws.set({ error: isServerUnavailable(error) ? '应用加载失败' : codeErrorText(error, '应用加载失败') });
    }
    ws.set({ ready: true, loading: false });
  });

function applyProjects(ws: Workspace, listed: CodeProject[]) {
  const dismissed = dismissedProjects.all();
  const workspaces = storedWorkspaces.all();
  const projects = listed
    .filter(({ id }) => !dismissed.includes(id))
    .map(project => {
      const stored = normalizeProjectWorkspaces(workspaces[project.id]);
      workspaces[project.id] = stored.length > 0 ? stored : singleWorkspace(localPaths.get(project.id) || project.localPath);
      return { ...project, localPath: primaryWorkspacePath(workspaces[project.id]) };
    });
  storedWorkspaces.replace(workspaces);
  knownProjects.replace(Object.fromEntries(projects.map(({ id, name }) => [id, name])));
  const { projectId, ready } = ws.get();
  ws.set({ projects, workspaces });

  // After the start, no selection means that the user is looking at the overview.
  const keepsSelection = projectId ? ws.projectOf(projectId) : ready;
  if (!projects[0]) select(ws, '');
  else if (!keepsSelection) void openProject(ws, (ws.projectOf(lastProject.get()) ?? projects[0]).id);
  else if (!ready) void expandProject(ws, projects[0].id);
}

/** Asks the user to acknowledge the deletion of a project linked on this computer. Returns whether it asked. */
export function noticeDeletedProject(
  ws: Workspace,
  { id, name, deletedAt = Date.now() }: { id: string; name?: string; deletedAt?: number },
) {
  const knownName = ws.projectOf(id)?.name ?? knownProjects.get(id);
  const isKnown = knownName !== undefined || storedWorkspaces.get(id) !== undefined;
  if (!isKnown || ws.get().deletedNotice || ws.removedProjects.has(id) || dismissedProjects.all().includes(id)) return false;
  ws.removedProjects.add(id);
  ws.set({ deletedNotice: { id, name: name || knownName || '应用', deletedAt, requiresConfirmation: false } });
  return true;
}

/** Lists a project, in its old place or else first, with the folders that it has on this computer. */
export function linkProject(ws: Workspace, project: CodeProject, folders: ProjectWorkspace[]): void {
  const saved = saveProjectWorkspaces(project.id, folders);
  const linked = { ...project, localPath: primaryWorkspacePath(saved) };
  const { projects, workspaces } = ws.get();
  ws.set({
    projects: ws.projectOf(project.id) ? projects.map(other => (other.id === project.id ? linked : other)) : [linked, ...projects],
    workspaces: { ...workspaces, [project.id]: saved },
  });
}

/** Lets the user choose folders for a project. In another application's folder the two would overwrite each other's files, so that is asked. */
export async function pickFolders(ws: Workspace, projectId?: string): Promise<string[]> {
  const chosen: string[] = [];
  for (const path of (await ws.bridge?.pickFolders()) ?? []) {
    const owner = ws.get().projects.find(({ id, localPath }) => id !== projectId && localPath === path);
    const question = {
      message: `这个文件夹已用于应用“${owner?.name}”，仍要使用吗？`,
      note: '两个应用在同一个文件夹里会互相覆盖代码。',
      confirmText: '仍要使用',
      danger: true,
    };
    if (!owner || (await confirm(question))) chosen.push(path);
  }
  return chosen;
}

/** Lets the user choose another primary folder in place of the present one. An empty string means that none was chosen. */
export async function pickPrimaryFolder(ws: Workspace, project: CodeProject): Promise<string> {
  const [path] = await pickFolders(ws, project.id);
  if (!path) return '';
  const others = (ws.get().workspaces[project.id] ?? []).filter(folder => folder.path !== project.localPath);
  linkProject(ws, project, [...singleWorkspace(path), ...others]);
  ws.set({ error: '' });
  return path;
}

export function setAutoContinue(ws: Workspace, projectId: string, on: boolean): void {
  autoContinueProjects.set(projectId, on);
  ws.set({ autoContinue: autoContinueProjects.all() });
}

export const canEditProject = ({ accessRole }: CodeProject) => accessRole === 'enterprise_owner' || accessRole === 'admin';

export interface ProjectInfoForm extends Pick<CodeProject, 'name' | 'description' | 'iconUrl'> {
  workspaces: ProjectWorkspace[];
  autoContinueAfterLoopLimit: boolean;
}

/** Returns whether the server's record changed too. Local state is written only after that has succeeded. */
export async function saveProjectInfo(ws: Workspace, project: CodeProject, form: ProjectInfoForm): Promise<boolean> {
  const shared = { name: form.name.trim(), description: form.description.trim(), iconUrl: form.iconUrl.trim() };
  const differs =
    shared.name !== project.name || shared.description !== (project.description ?? '') || shared.iconUrl !== (project.iconUrl ?? '');
  const updated = canEditProject(project) && differs ? (await ws.api.updateCodeProject(project.id, shared)).project : undefined;
  linkProject(ws, { ...project, ...updated, accessRole: updated?.accessRole ?? project.accessRole }, form.workspaces);
  setAutoContinue(ws, project.id, form.autoContinueAfterLoopLimit);
  return updated !== undefined;
}

/** The identity with which a project calls the platform's open API, if it has one. */
export async function findApiApplication(ws: Workspace, projectId: string): Promise<ApiApplication | undefined> {
  for (let page = 1; ; page++) {
    const { applications, pagination } = await ws.api.listApiApplications({ page, pageSize: 100 });
    const found = applications.find(({ codeProjectId }) => codeProjectId === projectId);
    if (found || page >= (pagination?.totalPages ?? 1)) return found;
  }
}
