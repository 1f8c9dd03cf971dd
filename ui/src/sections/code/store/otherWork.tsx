import type { PullAnswer } from '../../../../../common/bridge/code';
import { unrelatedFolderText } from '../../../../../common/codeTask';
import type { CodeProject } from '../../../api';
import { askWith, Button, ConfirmDialog } from '../../../kit';
import { handOverPullConflict } from './conflicts';
import { codeErrorText } from './failures';
import { projectsWithoutCode } from './localState';
import { linkProject, pickPrimaryFolder } from './projects';
import type { Workspace } from './workspace';

/** Pulls the cloud's code into a project's folder. If that holds other work, the user decides; undefined means that nothing was pulled. */
export async function pullIntoFolder(ws: Workspace, projectId: string, cwd: string): Promise<PullAnswer | undefined> {
  async function pull(mergeUnrelated?: boolean) {
    const pulled = await ws.bridge?.code.repositoryPull({ cwd, projectId, mergeUnrelated });
    projectsWithoutCode.set(projectId, false);
    return pulled;
  }
  try {
    return await pull();
  } catch (error) {
    if (!codeErrorText(error, '').includes(unrelatedFolderText)) throw error;
  }
  const choice = await askAboutOtherWork(cwd);
  if (choice === 'merge') return pull(true);
  const project = ws.projectOf(projectId);
  const other = choice && project && (await pickPrimaryFolder(ws, project));
  return other ? pullIntoFolder(ws, projectId, other) : undefined;
}

function unlinkPrimaryFolder(ws: Workspace, projectId: string) {
  const project = ws.projectOf(projectId);
  const others = ws.get().workspaces[projectId]?.filter(({ path }) => path !== project?.localPath);
  if (project) linkProject(ws, project, others ?? []);
}

/** The same for a folder that was just chosen: if the user has agreed to nothing, it isn't the project's. */
export async function fillChosenFolder(ws: Workspace, projectId: string, cwd: string): Promise<PullAnswer | undefined> {
  const pulled = await pullIntoFolder(ws, projectId, cwd);
  if (!pulled) unlinkPrimaryFolder(ws, projectId);
  return pulled;
}

async function fillOrHandOver(ws: Workspace, projectId: string, cwd: string): Promise<PullAnswer | undefined> {
  const pulled = await fillChosenFolder(ws, projectId, cwd);
  if (pulled?.conflict) await handOverPullConflict(ws, projectId, pulled.conflicts);
  return pulled;
}

/** Lets the user choose the folder of a project, and puts the team's code into it. Undefined means that the project has none. */
export async function chooseProjectFolder(ws: Workspace, project: CodeProject): Promise<PullAnswer | undefined> {
  const chosen = await pickPrimaryFolder(ws, project);
  if (!chosen) return undefined;
  try {
    return await fillOrHandOver(ws, project.id, chosen);
  } catch (error) {
    unlinkPrimaryFolder(ws, project.id); // the next message asks again, instead of running in an empty folder
    throw error;
  }
}

/**
 * The folder in which the assistant works; an empty string means that there is none. A download of the team's code that failed or was
 * interrupted is made up for first.
 */
export async function ensureProjectFolder(ws: Workspace, project: CodeProject): Promise<string> {
  const { id, localPath } = project;
  if (localPath && !projectsWithoutCode.all().includes(id)) return localPath;
  const pulled = await (localPath ? fillOrHandOver(ws, id, localPath) : chooseProjectFolder(ws, project));
  if (pulled?.conflict) throw new Error('请等 AI 合并完双方的修改，再发送这条消息');
  return ws.projectOf(id)?.localPath ?? '';
}

const askAboutOtherWork = (folder: string) =>
  askWith<'merge' | 'other'>(end => (
    <ConfirmDialog
      open
      title="这个文件夹里有其他内容"
      message={`“${folder}”里已有的文件不是来自这个应用的云端代码。合并后，它们会和应用的代码混在一起，并同步给团队成员。`}
      onCancel={() => end()}
      actions={
        <>
          <Button color="error" onClick={() => end('merge')}>
            仍要合并
          </Button>
          <Button variant="contained" autoFocus onClick={() => end('other')}>
            换一个文件夹
          </Button>
        </>
      }
    />
  ));
