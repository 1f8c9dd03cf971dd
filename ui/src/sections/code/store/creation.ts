/*
 * Links a project to a local folder and brings it on screen, whether the server has just made it
 * or the user joins one of the team's. Joining can also start a download of the cloud's code,
 * which goes on after the function has returned.
 */
import type { CodeProject } from '../../../api';
import { singleWorkspace } from '../model/workspaces';
import { downloadCloudCode } from './cloudCode';
import { toastFailure } from './failures';
import { projectsWithoutCode } from './localState';
import { linkProject } from './projects';
import { changeSessionList, setExpanded } from './sessionLists';
import { addSession, createCodeSessionFor, openProject, select } from './sessions';
import { emptySessionList, type Workspace } from './workspace';

/** Lists a project that the server has just made, and opens it. */
export async function openNewProject(ws: Workspace, project: CodeProject, localPath: string, { withSession = false } = {}): Promise<void> {
  linkProject(ws, project, singleWorkspace(localPath));
  ws.onProjectCreated();
  changeSessionList(ws, project.id, () => emptySessionList);
  setExpanded(ws, project.id, true);
  select(ws, project.id);
  if (!withSession) return;
  try {
    // The project is already selected, so if this fails it stays open without a session.
    select(ws, project.id, (await addSession(ws, project.id)).id, { isNew: true });
  } catch (error) {
    toastFailure(error, '应用已创建，但首次会话创建失败；进入应用后可重试');
  }
}

/** Links one of the team's projects to a folder on this computer. Nothing is created on the server. */
export async function joinProject(ws: Workspace, project: CodeProject, localPath: string, download: boolean): Promise<void> {
  // This must precede the download, which returns at once for a project still marked as removed.
  ws.removedProjects.delete(project.id);
  linkProject(ws, project, singleWorkspace(localPath));
  projectsWithoutCode.set(project.id, download);
  ws.set({ error: '' });
  if (!download) return openProject(ws, project.id);
  select(ws, project.id);
  const session = await createCodeSessionFor(ws, project.id);
  // Not awaited, as `downloadCloudCode` reports its own failures. Without a session id it can only
  // warn of a conflict.
  void downloadCloudCode(ws, project.id, localPath, session?.id);
}
