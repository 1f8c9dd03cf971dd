/*
 * Lets the assistant of a running task publish its application, offer a template copy of it, or
 * sync its code with the cloud repository. A request is matched to its running task before
 * anything is packed, sent or synced. A release then goes through sync, packaging, upload and
 * submission, where each step feeds the next: the sync gives the commit, the packager the bundle,
 * and the upload the address that the submission names. Problems the assistant can act on return
 * as a stage with issues, while refused requests are thrown. One token serves a whole publication,
 * and a set of project ids keeps two releases of one project apart.
 */
import { sep } from 'node:path';
import type { ReleaseBundle } from '../../../common/bridge/code';
import type { CodeTaskSnapshot } from '../../../common/codeTask';
import { messageOf, recordOf, trimmed } from '../../../common/looseValues';
import { publicText } from '../../engine';
import { mayHaveArrived } from '../../lostConnection';
import type { ActiveCodeTask } from '../codeTasks';
import { unconfirmed } from '../codeTools/lostAnswers';
import { templateSyncRefusal } from '../codeTools/projectTools';
import { packageNodeProject } from './codePackaging';
import type { CodeRepository } from './codeRepository';
import type { DesktopAgentJson } from './desktopAgentJson';
import { CONFLICT } from './projectRepository';
import { readCredential, uploadFile } from './uploadFile';

type Request = Record<string, unknown>;

interface PublishIssue {
  code: string;
  message: string;
  suggestion?: string;
}

type CodePublishResult =
  | {
      success: true;
      version: number;
      status: string;
      deploymentStarted: boolean;
      databasePolicy: unknown;
      /** What the user must know about the folder's repository. */
      notice?: string;
      message: string;
    }
  | { success: false; stage: 'submission' | 'repository_conflict' | 'validation' | 'upload'; issues: PublishIssue[] };

export interface CodePublishingDeps {
  /** The running tasks by chat session: only what they work on is published or synced. */
  activeCodeTasks: ReadonlyMap<string, ActiveCodeTask>;
  /** Tells the pages of a submitted release; its version is unknown if the answer was lost. */
  announceRelease(task: ActiveCodeTask, version?: number): void;
  /** Stores what a task submits until it is answered. */
  noteUnanswered(executionId: string, what?: CodeTaskSnapshot['unanswered']): void;
  repository: Pick<CodeRepository, 'status' | 'push' | 'pull' | 'withToken'>;
  apiJson: DesktopAgentJson;
  getToken(): string;
}

const SYNC_REQUIRED = 'CODE_REPOSITORY_SYNC_REQUIRED';
/**
 * A missing error or code becomes an empty string, so callers can compare the result directly
 * without checking the error's shape.
 */
const codeOf = (error: unknown) => String((error as { code?: unknown } | undefined)?.code ?? '');
const failure = (stage: Extract<CodePublishResult, { success: false }>['stage'], issue: PublishIssue): CodePublishResult => ({
  success: false,
  stage,
  issues: [issue],
});

/** Maps the packager's error messages to issue codes; the first match wins. */
const issueCodes: [RegExp, string][] = [
  [/缺少 package\.json|package\.json 不是有效/, 'PACKAGE_JSON_INVALID'],
  [/package-lock\.json/, 'PACKAGE_LOCK_MISSING'],
  [/必须提供 build 脚本/, 'BUILD_SCRIPT_MISSING'],
  [/process\.env\.PORT/, 'PORT_NOT_CONFIGURED'],
  [/监听 0\.0\.0\.0/, 'HOST_NOT_CONFIGURED'],
  [/start 脚本|暂不支持 Next\.js/, 'UNSUPPORTED_START_COMMAND'],
  [/ZIP 超过 100MB/, 'ARCHIVE_TOO_LARGE'],
  [/展开大小超过 1GB|应用文件超过/, 'PROJECT_TOO_LARGE'],
];

/**
 * The patterns are tested on the text after publicText, so they must match what the user will
 * read. A message with "package-lock.json" gives PACKAGE_LOCK_MISSING; one that matches nothing
 * gives RELEASE_VALIDATION_FAILED and still carries its full text.
 */
export function releaseValidationIssue(error: unknown): PublishIssue {
  const message = publicText(messageOf(error));
  return {
    code: issueCodes.find(([words]) => words.test(message))?.[1] ?? 'RELEASE_VALIDATION_FAILED',
    message,
    suggestion: '请按正式发布规范修改当前应用并完成构建验证后，再次调用 publish_project。',
  };
}

const conflictIssue = (message: string): PublishIssue => ({
  code: CONFLICT,
  message,
  suggestion: '请检查带有冲突标记的文件，合并双方修改并验证后再次发布；再次发布会自动提交并推送。',
});

/** What the assistant of a running task may do with its application: publish it, offer it as a template, sync its code. */
export function createCodePublishing(deps: CodePublishingDeps) {
  const { activeCodeTasks, repository, apiJson, getToken } = deps;
  /** Projects that are being published. */
  const activeCodePublishRequests = new Set<string>();

  /** Accepts a request only from the running task, and only for its own folder. */
  function taskOf(request: Request, refusal: string) {
    const task = activeCodeTasks.get(trimmed(request.sessionId));
    // All three ids have to agree. A request from an earlier execution in the same session finds a
    // task here but fails on executionId, so it can't act on the folder of the task that runs now.
    if (!task || task.executionId !== trimmed(request.executionId) || task.projectId !== trimmed(request.projectId))
      throw new Error(refusal);
    return task;
  }
  /** Syncing and publishing change the folder, and they act on the cloud copy of the real application. */
  function assertSyncable({ cwd, readOnlyWorkspacePaths, templateWorkspace }: ActiveCodeTask) {
    if (templateWorkspace) throw new Error(templateSyncRefusal);
    // Only the working folder itself is looked up in the list; the other read-only folders of the
    // task don't block a sync.
    if (readOnlyWorkspacePaths.includes(cwd)) throw new Error('这个工作区没有开启“可修改”，请先在应用管理中开启');
  }
  /** Read once per publication, so that it can't continue under a different account. */
  function deviceToken() {
    const token = getToken();
    if (!token) throw new Error('当前桌面端尚未完成设备绑定');
    return token;
  }
  async function submitCurrentCodeTemplate(request: Request): Promise<unknown> {
    const template = recordOf(request.templateSubmission);
    const [categoryId, name] = [trimmed(template.categoryId), trimmed(template.name)];
    const description = trimmed(request.description || request.releaseNote);
    // Anything but an array counts as no extra paths. The same list goes to the packager and into
    // the submission, so both describe one selection.
    const includePaths = Array.isArray(template.includePaths) ? template.includePaths : [];
    const task = taskOf(request, '模板投稿工具只能操作当前正在执行的模板副本');
    const { cwd, projectId, abort } = task;
    // The folder name has to begin with the prefix, because the separator is part of the search:
    // "/tmp/qiwu-template-1" passes, "/tmp/my-qiwu-template-1" doesn't. Folders below such a copy
    // pass too. The task's flag alone isn't enough; both conditions must hold.
    if (!task.templateWorkspace || !cwd.includes(`${sep}qiwu-template-`))
      throw new Error('模板投稿必须在平台创建的独立副本中进行，已阻止修改正式应用目录');
    if (!task.templateSubmissionToolEnabled) throw new Error('当前企业未开通模板投稿能力');
    if (!categoryId || !name || !description) throw new Error('模板名称、分类和说明不能为空');
    const token = deviceToken();
    let bundle: ReleaseBundle;
    try {
      bundle = await packageNodeProject(cwd, { includePaths });
    } catch (error) {
      return failure('validation', releaseValidationIssue(error));
    }
    const artifactUrl = await uploadReleaseBundle(apiJson, bundle, { projectId, abort }, token);
    // The last point at which a stopped task can still end without having submitted anything.
    abort.signal.throwIfAborted();
    const submission = { name, categoryId, description, artifactUrl, ...describe(bundle), includePaths };
    const answer = noteUntilAnswered(deps, task, 'template', () => post(apiJson, projectId, 'template-submissions', submission, token));
    // An error that rules out arrival is thrown as it is. If the request may have reached the
    // server, the answer says so instead, so that the assistant doesn't simply submit the template
    // again.
    return answer.catch(error => {
      if (!mayHaveArrived(error)) throw error;
      return failure('submission', { code: 'TEMPLATE_SUBMISSION_IN_PROGRESS', message: unconfirmed.template });
    });
  }

  return {
    submitCurrentCodeTemplate,

    async publishCurrentCodeProject(request: Request): Promise<unknown> {
      // Templates branch off before the release checks, so neither the 500-character limit nor the
      // set of running publications applies to them.
      if (request.templateSubmission) return submitCurrentCodeTemplate(request);
      const releaseNote = trimmed(request.releaseNote);
      const task = taskOf(request, '正式发布工具只能操作当前正在执行的编程应用');
      if (!releaseNote || releaseNote.length > 500) throw new Error('发布说明必须为 1 至 500 个字符');
      assertSyncable(task);
      const { projectId } = task;
      // There is no await between this check and the add below, so two calls can't both get
      // through. The key is the project and not the session: two chats that work on one
      // application exclude each other as well.
      if (activeCodePublishRequests.has(projectId))
        return failure('submission', { code: 'RELEASE_IN_PROGRESS', message: '当前应用已有正式发布请求正在处理，请勿重复提交' });
      // Read before the project is added to the set. If this throws, no entry is left behind that
      // would block later releases.
      const token = deviceToken();
      activeCodePublishRequests.add(projectId);
      try {
        // The await matters: without it, the finally block would run as soon as the promise exists
        // and free the project while its release is still in progress.
        return await publish(deps, task, releaseNote, token);
      } finally {
        activeCodePublishRequests.delete(projectId);
      }
    },

    async repositoryCurrentCodeProject(request: Request): Promise<unknown> {
      const task = taskOf(request, '应用协作只能操作当前会话的应用');
      const { cwd, projectId, abort } = task;
      // Only pull and push need a folder that may be changed. Any other action, including a
      // missing one, falls through to the status below and works in read-only folders too.
      if (request.action === 'pull' || request.action === 'push') assertSyncable(task);
      if (request.action === 'pull') return repository.pull({ cwd, projectId, signal: abort.signal });
      if (request.action === 'push')
        return repository.push({
          cwd,
          projectId,
          commitMessage: trimmed(request.commitMessage) || 'AI 助手同步代码',
          signal: abort.signal,
        });
      return repository.status({ cwd, projectId });
    },
  };
}

const post = (apiJson: DesktopAgentJson, projectId: string, resource: string, body: object, token: string) =>
  apiJson(`/api/desktop-agent/code/projects/${encodeURIComponent(projectId)}/${resource}`, token, {
    method: 'POST',
    body: JSON.stringify(body),
  });

/** A task that is stopped before the answer keeps the note, since what was submitted may take effect. */
async function noteUntilAnswered<Answer>(
  { noteUnanswered }: CodePublishingDeps,
  { executionId, abort }: ActiveCodeTask,
  what: CodeTaskSnapshot['unanswered'],
  submit: () => Promise<Answer>,
) {
  // Stored before the request leaves, so that the note already exists if the task stops while the
  // answer is pending.
  noteUnanswered(executionId, what);
  try {
    return await submit();
  } finally {
    // Success and failure both clear the note, as either one is an answer to the running task.
    // Only an aborted task leaves it in place.
    if (!abort.signal.aborted) noteUnanswered(executionId);
  }
}

/**
 * Picks the fields the server needs to build the package. The file content stays out, since it has
 * already been uploaded separately.
 */
const describe = ({ runtime, applicationType, sourceSubdir, dockerfilePath, port }: ReleaseBundle) => ({
  runtime,
  applicationType,
  sourceSubdir,
  dockerfilePath,
  port,
});

async function uploadReleaseBundle(
  apiJson: DesktopAgentJson,
  { fileName, contentType, size, base64 }: ReleaseBundle,
  { projectId, abort }: Pick<ActiveCodeTask, 'projectId' | 'abort'>,
  token: string,
): Promise<string> {
  const answer = await post(apiJson, projectId, 'release-upload-credential', { fileName, contentType, size }, token);
  const credential = readCredential(answer, '平台未返回有效的发布包上传凭证');
  // A missing or unreadable limit counts as 0, which refuses every package that isn't empty. The
  // check comes before the content is decoded and sent.
  if (size > (Number(credential.maxSize) || 0)) throw new Error('应用压缩包超过平台上传限制');
  const file = new File([Buffer.from(base64, 'base64')], fileName, { type: contentType });
  return uploadFile(credential, file, '应用发布包上传失败', abort.signal);
}

/** Returns the cloud copy's new head, or why the code can't be pushed. If the cloud copy is ahead, pulls once and retries. */
async function syncCode(
  repository: CodePublishingDeps['repository'],
  { cwd, projectId, abort }: ActiveCodeTask,
  commitMessage: string,
  token: string,
): Promise<{ head: string; notice?: string } | PublishIssue> {
  // Both pushes and the pull use the token that the publication began with, even if the device is
  // bound to another account meanwhile.
  const cloud = repository.withToken(token);
  const push = async () => {
    const answer = await cloud.push({ cwd, projectId, commitMessage, signal: abort.signal });
    // The repository's head is preferred, then the commit that the push reports. If both are
    // missing, head is an empty string.
    return { head: String(answer.repository?.headCommitSha || answer.push?.afterCommitSha || ''), notice: answer.notice };
  };
  try {
    return await push();
  } catch (error) {
    if (codeOf(error) === CONFLICT) return conflictIssue(messageOf(error));
    // Only an outdated local copy is worth a pull. Other errors leave the function and end the
    // publication as exceptions, not as issues.
    if (!['CODE_REPOSITORY_OUT_OF_DATE', 'REPOSITORY_OUT_OF_DATE'].includes(codeOf(error))) throw error;
  }
  const pulled = await cloud.pull({ cwd, projectId, preserveLocalCommitMessage: commitMessage, signal: abort.signal });
  // The files now hold both sides, so the publication stops here and names them, as in
  // "…：a.txt、b.txt". Pushing on would need a decision that only the assistant or the user can
  // make.
  if (pulled.conflict) return conflictIssue(`${pulled.message}：${(pulled.conflicts ?? []).join('、')}`);
  // This push is outside the try block. If someone else has pushed in between, the error is thrown
  // and no second pull follows.
  const { head, notice } = await push();
  // Either step may have something to tell the user. Two notices are joined by "。", one stands
  // alone, and none gives undefined instead of an empty string.
  return { head, notice: [pulled.notice, notice].filter(Boolean).join('。') || undefined };
}

/** Syncs the code, packs it, uploads the package and submits the release. A stop of the task ends it before the next of these steps. */
async function publish(deps: CodePublishingDeps, task: ActiveCodeTask, releaseNote: string, token: string): Promise<CodePublishResult> {
  const { repository, apiJson, announceRelease } = deps;
  const { cwd, projectId, abort } = task;
  const synced = await syncCode(repository, task, releaseNote, token);
  // Only an issue has a code property; a successful sync has head and notice. Adding a field named
  // code to the successful result would break this distinction.
  if ('code' in synced) return failure('repository_conflict', synced);
  let bundle: ReleaseBundle;
  try {
    // Packing has to follow the sync, because a pull may have changed the folder. The package then
    // contains the merged code that belongs to the commit named in sourceCommitSha.
    bundle = await packageNodeProject(cwd);
  } catch (error) {
    return failure('validation', releaseValidationIssue(error));
  }
  let artifactUrl: string;
  try {
    artifactUrl = await uploadReleaseBundle(apiJson, bundle, task, token);
  } catch (error) {
    return failure('upload', { code: 'ARTIFACT_UPLOAD_FAILED', message: publicText(messageOf(error)) });
  }
  abort.signal.throwIfAborted();
  const body = { releaseNote, artifactUrl, ...describe(bundle), sourceCommitSha: synced.head };
  try {
    const submit = () => post(apiJson, projectId, 'releases', body, token);
    const { release, deploymentStarted } = await noteUntilAnswered(deps, task, 'release', submit);
    // A missing or non-numeric version becomes 0, so the result always holds a number.
    const version = Number(release?.version) || 0;
    announceRelease(task, version);
    return {
      success: true,
      version,
      status: deploymentStarted ? 'publishing' : release?.status || 'publishing',
      deploymentStarted: !!deploymentStarted,
      databasePolicy: bundle.databasePolicy,
      notice: synced.notice,
      message: `${deploymentStarted ? '正式发布任务已提交，正在构建和上线。' : '发布记录已创建，但托管部署尚未启动。'}本地数据库数据文件已强制排除；平台未执行外部数据库迁移。`,
    };
  } catch (error) {
    // Pages are told even without an answer, as the release may exist; the version is left out
    // because nobody knows it.
    if (mayHaveArrived(error)) announceRelease(task);
    return submissionFailure(error);
  }
}

function submissionFailure(error: unknown): CodePublishResult {
  // The server may have made the release, so a second request could make another one.
  if (mayHaveArrived(error)) return failure('submission', { code: 'RELEASE_IN_PROGRESS', message: unconfirmed.release });
  const message = publicText(messageOf(error));
  if (codeOf(error) === SYNC_REQUIRED)
    return failure('submission', {
      code: SYNC_REQUIRED,
      message,
      suggestion: '通过平台应用同步能力拉取并处理冲突后重试正式发布；不要配置 Git 远端或向用户索取仓库地址、凭据。',
    });
  // The server's wording decides between a release that is already running and one that failed: a
  // message with "正在发布" gives RELEASE_IN_PROGRESS, which tells the assistant not to repeat the
  // request.
  const isRunning = /正在进行|正在发布|重复/.test(message);
  return failure('submission', { code: isRunning ? 'RELEASE_IN_PROGRESS' : 'RELEASE_SUBMISSION_FAILED', message });
}
