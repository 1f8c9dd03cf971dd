import { createWriteStream, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import type { CodeRepositoryStatus, CodeRepositoryPlace as Place, PullAnswer } from '../../../common/bridge/code';
import { recordOf } from '../../../common/looseValues';
import { rethrowConnectionError } from '../lostConnection';
import { describeConflicts, secondVersions } from './binaryConflicts';
import type { DesktopAgentJson } from './desktopAgentJson';
import { isEmptyFolder, unpackTemplate } from './installTemplate';
import { keepDatabases } from './localDatabases';
import {
  CONFLICT,
  cloudHead,
  collectRepositoryChangedFiles,
  commitIndex,
  commitWork,
  conflictMessage,
  ensureRepository,
  keepIgnoredFiles,
  keepMain,
  localHead,
  unmergedPaths,
  workTreeChanges,
} from './projectRepository';
import { createGit, itemsOf } from './runGit';
import { readCredential, uploadFile } from './uploadFile';

const bothVersionsKept = '双方都修改了无法自动合并的文件，两个版本都已保留，可交给 AI 助手处理';
const unrelatedWorkspace =
  '这个工作区的代码与应用的云端代码没有共同的历史，合并会把两套程序混在一起。请使用应用原来的目录，或为这个工作区单独新建应用';

interface CodeRepositoryOptions {
  apiJson: DesktopAgentJson;
  /** The server's origin. */
  apiBase(): string;
  /** Empty while the computer isn't bound. */
  getToken(): string;
  isPackaged?: boolean;
}

export type CodeRepository = ReturnType<typeof createCodeRepositoryService>;

/**
 * Syncs an application's folder with its cloud copy. Commits are transferred as Git bundles of `main`, so no remote or Git login is needed.
 */
export function createCodeRepositoryService({ getToken, isPackaged, ...server }: CodeRepositoryOptions) {
  const git = createGit(isPackaged);
  /** All requests of one operation use the account that started it, even if another user signs in meanwhile. */
  const withToken = (token: string) => openRepository(git, server, token);
  type Operations = ReturnType<typeof withToken>;
  const operations: Operations = {
    status: input => withToken(getToken()).status(input),
    push: input => withToken(getToken()).push(input),
    pull: input => withToken(getToken()).pull(input),
    installTemplate: input => withToken(getToken()).installTemplate(input),
  };
  return { ...operations, withToken };
}

async function withBundleFile<Answer>(projectId: string, work: (file: string) => Promise<Answer>): Promise<Answer> {
  const folder = mkdtempSync(join(tmpdir(), 'qiwu-repository-'));
  try {
    return await work(join(folder, `${encodeURIComponent(projectId)}.bundle`));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function openRepository(
  git: ReturnType<typeof createGit>,
  { apiJson, apiBase }: Pick<CodeRepositoryOptions, 'apiJson' | 'apiBase'>,
  token: string,
) {
  function folderOf(cwd: unknown) {
    const folder = typeof cwd === 'string' && cwd.trim() ? resolve(cwd) : '';
    if (!folder || !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Error('请选择有效的本地应用文件夹');
    return folder;
  }
  function deviceToken() {
    if (!token) throw new Error('当前桌面端尚未完成设备绑定');
    return token;
  }
  const pathOf = (projectId: string) => `/api/desktop-agent/code/projects/${encodeURIComponent(projectId)}`;
  const cloudRecordOf = (projectId: string) => apiJson(`${pathOf(projectId)}/repository`, deviceToken());
  const post = (path: string, body: object) => apiJson(path, deviceToken(), { method: 'POST', body: JSON.stringify(body) });

  async function download(path: string, failure: string) {
    const headers = { Authorization: `Bearer ${deviceToken()}` };
    const response = await fetch(apiBase() + path, { headers }).catch(rethrowConnectionError);
    if (response.ok) return response;
    const answer = (await response.json().catch(() => undefined)) as { error?: unknown } | undefined;
    throw new Error((typeof answer?.error === 'string' && answer.error) || `${failure}（${response.status}）`);
  }

  async function uploadBundle(projectId: string, path: string, signal?: AbortSignal) {
    const content = readFileSync(path);
    const fileName = `${projectId}-${Date.now()}.bundle`;
    const answer = await post(`${pathOf(projectId)}/repository-upload-credential`, { fileName, size: content.length });
    const credential = readCredential(answer, '平台未返回有效的仓库上传凭证');
    const file = new File([content], fileName, { type: 'application/octet-stream' });
    return { bundleUrl: await uploadFile(credential, file, '仓库上传失败', signal), bundleSize: content.length };
  }

  /** Fetches the cloud copy's `main` into a separate ref. */
  const fetchCloud = (folder: string, projectId: string) =>
    withBundleFile(projectId, async file => {
      const { body } = await download(`${pathOf(projectId)}/repository/bundle`, '仓库下载失败');
      if (body) await pipeline(Readable.fromWeb(body as ReadableStream), createWriteStream(file)).catch(rethrowConnectionError);
      if (!statSync(file, { throwIfNoEntry: false })?.size) throw new Error('云端仓库没有返回可下载的代码内容');
      // Force the update: the folder may have been synced with a different project before.
      await git(folder, ['fetch', file, `+refs/heads/main:${cloudHead}`]);
    });

  const conflict = (conflicts: string[], message = conflictMessage): PullAnswer => ({ updated: false, conflict: true, conflicts, message });

  return {
    async status({ cwd, projectId }: Place): Promise<CodeRepositoryStatus> {
      const folder = folderOf(cwd);
      await ensureRepository(git, folder);
      const changes = await workTreeChanges(git, folder);
      const head = await localHead(git, folder);
      return { localHead: head, changes, clean: changes.length === 0, ...(await cloudRecordOf(projectId)) };
    },

    /** An abort keeps the code from being sent; commits that were made stay. */
    async push({ cwd, projectId, commitMessage, signal }: Place & { commitMessage?: string; signal?: AbortSignal }) {
      const folder = folderOf(cwd);
      deviceToken();
      await ensureRepository(git, folder);
      const expectedHeadCommitSha: string = (await cloudRecordOf(projectId)).repository?.headCommitSha ?? '';
      const message = (commitMessage || '同步应用到云端').slice(0, 500);
      await commitWork(git, folder, message);
      const headCommitSha = await localHead(git, folder);
      if (!headCommitSha) throw new Error('应用中还没有可推送的代码文件');
      if (expectedHeadCommitSha) {
        const { code } = await git(folder, ['merge-base', '--is-ancestor', expectedHeadCommitSha, 'HEAD'], true);
        if (code !== 0)
          throw Object.assign(new Error('云端已有更新，请先拉取最新代码并完成冲突处理'), { code: 'CODE_REPOSITORY_OUT_OF_DATE' });
      }
      const changedFiles = await collectRepositoryChangedFiles(git, folder, expectedHeadCommitSha, headCommitSha);
      return withBundleFile(projectId, async file => {
        const notice = await keepMain(git, folder, 'HEAD');
        await git(folder, ['update-ref', 'refs/heads/main', 'HEAD']);
        await git(folder, ['bundle', 'create', file, 'refs/heads/main']);
        const answer = await post(`${pathOf(projectId)}/repository/push`, {
          expectedHeadCommitSha,
          headCommitSha,
          commitMessage: message,
          changedFiles,
          additions: 0,
          deletions: 0,
          ...(await uploadBundle(projectId, file, signal)),
        });
        return { ...answer, ...(notice && { notice }) };
      });
    },

    /** Conflict markers are left in the files for the assistant or the user; the next push commits the resolution. */
    async pull({
      cwd,
      projectId,
      isSecondWorkspace,
      preserveLocalCommitMessage,
    }: Place & { preserveLocalCommitMessage?: string }): Promise<PullAnswer> {
      const folder = folderOf(cwd);
      deviceToken();
      const headCommitSha: string = (await cloudRecordOf(projectId)).repository?.headCommitSha ?? '';
      if (!headCommitSha) return { updated: false, message: '云端仓库还没有代码' };
      await ensureRepository(git, folder);
      const changes = await workTreeChanges(git, folder);
      const isBare = readdirSync(folder).every(name => name.startsWith('.'));
      const isToFill = isBare && changes.every(({ status }) => status === 'D');
      if (!isToFill) {
        try {
          await commitWork(git, folder, preserveLocalCommitMessage || '拉取云端前保留本地修改');
        } catch (error) {
          const { code, conflicts } = error as { code?: string; conflicts?: string[] };
          if (code === CONFLICT) return conflict(conflicts ?? []);
          throw error;
        }
      }
      await fetchCloud(folder, projectId);
      if (isSecondWorkspace && !isToFill && (await git(folder, ['merge-base', 'HEAD', cloudHead], true)).code !== 0)
        throw new Error(unrelatedWorkspace);
      await keepIgnoredFiles(git, folder);
      const databases = await keepDatabases(git, folder);
      if (!isToFill) await commitIndex(git, folder, '保留本机的数据库文件');
      let notice: string | undefined;
      const before = isToFill ? '' : await localHead(git, folder);
      if (before) {
        const merge = await git(folder, ['merge', '--no-edit', '--allow-unrelated-histories', cloudHead], true);
        if (merge.code !== 0) {
          const { conflicts, hasMarkers } = await describeConflicts(git, folder, await unmergedPaths(git, folder));
          return conflict(conflicts, hasMarkers || conflicts.length === 0 ? conflictMessage : bothVersionsKept);
        }
      } else {
        // A forced checkout writes every file but those that are skipped.
        const mark = (option: string) => databases.length > 0 && git(folder, ['update-index', option, '--', ...databases]);
        await mark('--skip-worktree');
        notice = await keepMain(git, folder, cloudHead);
        try {
          await git(folder, ['checkout', '--force', '--no-track', '-B', 'main', cloudHead]);
        } finally {
          await mark('--no-skip-worktree');
        }
      }
      const files = itemsOf(await git(folder, ['ls-tree', '-r', '--name-only', '-z', 'HEAD']));
      const fileCount = files.filter(path => existsSync(join(folder, path))).length;
      if (files.length > 0 && fileCount === 0) throw new Error('云端代码已下载，但未能写入所选文件夹，请检查文件夹权限后重试');
      const copies = before ? await secondVersions(git, folder, before) : [];
      const message = [
        fileCount ? `已拉取云端最新代码（${fileCount} 个文件）` : '已拉取云端最新代码',
        ...(notice ? [notice] : []),
        ...(copies.length > 0 ? [`有文件被双方同时修改，另一个版本也已保留：${copies.join('、')}`] : []),
      ].join('。');
      return { updated: true, headCommitSha, fileCount, message };
    },

    async installTemplate({ cwd, templateId, replacements }: { cwd: string; templateId: string; replacements?: unknown }) {
      const folder = folderOf(cwd);
      deviceToken();
      if (!isEmptyFolder(folder)) throw new Error('模板只能安装到空文件夹，请重新选择');
      const response = await download(`/api/desktop-agent/code/templates/${encodeURIComponent(templateId)}/download`, '模板下载失败');
      unpackTemplate(new Uint8Array(await response.arrayBuffer().catch(rethrowConnectionError)), folder, recordOf(replacements));
      return { installed: true, cwd: folder };
    },
  };
}
