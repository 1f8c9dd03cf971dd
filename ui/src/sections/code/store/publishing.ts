/*
 * Sends publishing work to the AI assistant, and redeploys a release once its code is repaired.
 * The dialog's values come from preparePublishing and go back through sendPublishTask, which
 * checks them again because releases and workspaces can change while the dialog is open.
 * Publishing, repair, introduction and marketplace requests share one pattern: get a session, then
 * queue a task on it. Continuing a release queues nothing: it pushes, packages, uploads and
 * deploys directly. Two local records link the steps: lastPublishedPaths supplies the folder used
 * before, and submittedReleases notes what still awaits an outcome.
 */
import { type CodeProject, type CodeRelease, type RequestKey, uploadCodeArchive } from '../../../api';
import { toast } from '../../../kit';
import { introductionTask, marketplaceTask, type PublishForm, publishTask, repairTask } from '../model/assistantTasks';
import { releasesOfProject } from '../model/releaseStates';
import { enabledPaths } from '../model/workspaces';
import { toastFailure, withUserMessage } from './failures';
import { lastPublishedPaths, submittedReleases } from './localState';
import { setRepair } from './repairs';
import { addSession, createCodeSessionFor, openLatestProjectSession, queueAssistantTask } from './sessions';
import { isWorkingOn, runExclusively, type Workspace } from './workspace';

const alreadyPublishing = '当前应用正在发布，请等待本次发布完成后再试';

/**
 * The server lists releases of several projects together, so the choice of project is made here.
 */
export const loadReleases = async (ws: Workspace, projectId: string) =>
  releasesOfProject((await ws.api.listCodeReleases()).releases, projectId);
const isPublishing = (releases: CodeRelease[]) => releases.some(({ status }) => status === 'publishing');

/** The publish dialog's initial values; undefined when it can't open, after showing the reason. */
export async function preparePublishing(ws: Workspace, project: CodeProject, publishAsTemplate: boolean) {
  const { templatePublishingEnabled } = ws.access();
  // Returning void shows the toast and yields undefined, which the caller reads as "do not open
  // the dialog".
  if (publishAsTemplate && !templatePublishingEnabled) return void toast.error('当前团队未开通模板投稿能力');
  ws.set({ error: '' });
  try {
    const releases = await loadReleases(ws, project.id);
    // Categories depend on the team's capability, not on publishAsTemplate. Without the capability
    // no request is made and the list is empty.
    const categories = templatePublishingEnabled ? (await ws.api.listCodeTemplateCategories()).categories : [];
    // A release in progress blocks only another formal publish; a template submission carries on.
    if (!publishAsTemplate && isPublishing(releases)) return void toast.info(alreadyPublishing);
    const isLive = releases.some(({ status }) => status === 'active');
    // Stays empty unless a release is active. If one is active but this computer has no record of
    // its folder, the project's own folder is assumed.
    const previousPublishPath = isLive ? lastPublishedPaths.get(project.id) || project.localPath : '';
    // The suggestion can differ from previousPublishPath. If the last folder was /app/web and only
    // /app is enabled now, publishPath becomes project.localPath while previousPublishPath still
    // says /app/web.
    const publishPath = enabledOrPrimary(ws, project, previousPublishPath);
    const form: PublishForm = {
      description: '',
      publishPath,
      previousPublishPath,
      publishAsTemplate,
      templateCategoryId: '',
      templateName: project.name,
    };
    return { form, categories };
  } catch (error) {
    return void toastFailure(error, '发布配置加载失败');
  }
}

/**
 * An absent or disabled path gives project.localPath, which is not itself checked against the
 * enabled paths. Callers that need an enabled folder must check the result, as sendPublishTask
 * does.
 */
const enabledOrPrimary = (ws: Workspace, project: CodeProject, path = '') =>
  enabledPaths(ws.get().workspaces[project.id]).includes(path) ? path : project.localPath;

/** Asks the assistant to publish the project, or to submit a copy of it as a template. */
export async function sendPublishTask(ws: Workspace, project: CodeProject, form: PublishForm): Promise<void> {
  const { id: projectId } = project;
  const { publishAsTemplate } = form;
  const sourcePath = form.publishPath.trim();
  ws.set({ error: '' });
  // The releases are loaded afresh, since one may have started after the dialog opened. Unlike
  // preparePublishing, this function reports problems by throwing, so the caller has to show them.
  if (!publishAsTemplate && isPublishing(await loadReleases(ws, projectId))) throw new Error(alreadyPublishing);
  if (!ws.bridge || !sourcePath) throw new Error('正式发布需要在桌面客户端中选择发布目录');
  if (!enabledPaths(ws.get().workspaces[projectId]).includes(sourcePath)) throw new Error('发布目录必须是当前已启用的工作区');
  // A template begins with a copy of the folder, which would hold half of a change.
  if (publishAsTemplate && isWorkingOn(ws, projectId)) throw new Error('AI 正在修改这个应用，请等它完成后再投稿模板');

  const copy = { sourcePath, projectId, templateName: form.templateName.trim() };
  // A template runs in the folder of its copy, a formal publish in the chosen folder itself. The
  // checks above come first so that no copy is made for a request that is going to be refused.
  const runPath = publishAsTemplate ? (await ws.bridge.code.prepareTemplateWorkspace(copy)).workspacePath : sourcePath;
  const title = publishAsTemplate ? '投稿应用模板' : '正式发布';
  // A template has a session of its own: whatever is said in it later changes only the copy.
  const session = await (publishAsTemplate
    ? withUserMessage(`${title}会话创建失败`, () => addSession(ws, projectId, title))
    : openLatestProjectSession(ws, projectId, title));
  if (!session) throw new Error(`${title}会话创建失败`);
  // Queueing comes last: if a check, the copy or the session fails, the assistant has received no
  // task.
  queueAssistantTask(ws, { projectId, sessionId: session.id }, publishTask(project, form, runPath));
  toast.info(publishAsTemplate ? '已创建模板专用副本，AI 将在副本中整理并提交审核' : '发布任务已发送到最新会话，AI 将按顺序执行');
}

/** Opens a session in which the assistant repairs a failed release. Returns whether it was opened. */
export async function repairRelease(ws: Workspace, project: CodeProject, release: CodeRelease): Promise<boolean> {
  if (!ws.bridge) throw new Error('AI优化需要在桌面客户端中执行');
  const session = await createCodeSessionFor(ws, project.id, `修复发布问题 v${release.version}`);
  // Without a session there is nothing to follow, so the release's repair state stays as it was.
  if (!session) return false;
  queueAssistantTask(ws, { projectId: project.id, sessionId: session.id }, repairTask(project, release));
  // The session id stored here is how followRepairSession finds this release again when the
  // session's run starts or fails.
  setRepair(ws, release.id, { sessionId: session.id, status: 'running' });
  toast.info('已创建AI优化会话，正在分析发布问题');
  return true;
}

/** Deploys the repaired code as the same release, from the folder that was published. Returns whether a deployment started. */
export async function continueRelease(ws: Workspace, project: CodeProject, release: CodeRelease, requestKey: RequestKey): Promise<boolean> {
  // With no recorded folder, the path defaults to an empty string and the project's own folder is
  // used.
  const cwd = enabledOrPrimary(ws, project, lastPublishedPaths.get(project.id));
  if (!ws.bridge || !cwd) throw new Error('继续发布需要在桌面客户端中绑定本地应用目录');
  // The push and the archive below both take the folder as it stands, so a run in progress could
  // put half of a change into the release.
  if (isWorkingOn(ws, project.id)) throw new Error('AI 正在修改这个应用，请等它完成后再继续发布');
  const pushed = await ws.bridge.code.repositoryPush({ cwd, projectId: project.id, commitMessage: `继续发布 v${release.version}` });
  if (pushed.notice) toast.info(pushed.notice);
  // The deployment has to name the commit it comes from, so a push that returns no head commit
  // ends here, before anything is packaged or uploaded.
  const sourceCommitSha = pushed.repository?.headCommitSha;
  if (!sourceCommitSha) throw new Error('代码尚未成功同步到云端，无法继续发布');

  const { base64, fileName, contentType, applicationType, sourceSubdir, dockerfilePath, port } = await ws.bridge.code.packageProject({
    cwd,
  });
  const artifactUrl = await uploadCodeArchive(new File([fromBase64(base64)], fileName, { type: contentType }));
  const deployment = { artifactUrl, applicationType, sourceSubdir, dockerfilePath, port, sourceCommitSha };
  const { deploymentStarted } = await ws.api.deployCodeRelease(release.id, deployment, requestKey);
  // Reached only when the deploy request succeeded; an earlier failure keeps the repair entry, so
  // the user can try again. The entry goes even if deploymentStarted is false.
  setRepair(ws, release.id, undefined);
  // reportReleaseOutcomes looks this version up later. There is one entry per project, so a newer
  // submission replaces an older one.
  if (deploymentStarted) submittedReleases.set(project.id, release.version);
  return deploymentStarted;
}

function fromBase64(base64: string) {
  // atob returns a string with one character per byte, codes 0 to 255. Putting that string into a
  // File directly would encode it as UTF-8 and turn each byte above 127 into two, so the codes are
  // copied out: "AQI=" becomes the bytes 1 and 2.
  const binary = atob(base64);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

export const sendIntroductionTask = (ws: Workspace, project: CodeProject) =>
  runExclusively(ws, 'introduction', async () => {
    // Failures are shown here and not passed on, so callers need no handling of their own for
    // them.
    try {
      const session = await openLatestProjectSession(ws, project.id, '应用介绍页');
      if (!session) return;
      queueAssistantTask(ws, { projectId: project.id, sessionId: session.id }, introductionTask(project));
      toast.info('已向 AI 编程助手发送介绍页任务');
    } catch (error) {
      toastFailure(error, '介绍页任务发送失败，请重试');
    }
  });

/** The developer center lets the assistant prepare a marketplace listing. */
export async function sendMarketplaceTask(ws: Workspace, { projectId, name }: { projectId: string; name: string }): Promise<void> {
  try {
    const { projects } = await ws.api.listCodeProjects();
    const project = ws.projectOf(projectId);
    // The project must be known to this page and also be in the list just fetched, because the
    // local entry can outlive a project removed on the server.
    if (!project || !projects.some(({ id }) => id === projectId))
      throw new Error('该应用的 AI 编程项目已移除，请先在 AI 编程中新建或重新关联原应用路径，再提交审核');
    // This and the other errors thrown in the block end in the catch below, which shows them; the
    // caller never sees them.
    if (!ws.bridge) throw new Error('请在桌面客户端使用 AI 填写');
    if (!project.localPath) throw new Error('请先在应用信息中添加原应用的本地工作区路径');
    const session = await openLatestProjectSession(ws, projectId, '应用市场审核');
    if (!session) throw new Error('创建应用会话失败，请重试');
    queueAssistantTask(ws, { projectId, sessionId: session.id }, marketplaceTask(name));
    toast.info('提审任务已发送到应用最新会话');
  } catch (error) {
    toastFailure(error, '无法打开 AI 填写');
  }
}
