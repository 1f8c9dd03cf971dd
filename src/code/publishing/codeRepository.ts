/*
 * Keeps an application's folder and its cloud repository in step through Git, and fills an empty
 * folder from a template. Push and pull check the folder and the binding, prepare a local
 * repository, ask the server for the cloud's head commit and compare histories before they commit
 * anything. Push then points main at HEAD and sends it, while pull ends in a merge or a forced
 * checkout. Merge conflicts come back as a pull answer, whereas refusals and failures are thrown.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { CodeRepositoryStatus, CodeRepositoryPlace as Place, PullAnswer } from '../../../common/bridge/code';
import { unrelatedFolderText } from '../../../common/codeTask';
import { recordOf } from '../../../common/looseValues';
import { describeConflicts, secondVersions } from './binaryConflicts';
import { createCloudCopy } from './cloudCopy';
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
  hasHistoryOf,
  keepIgnoredFiles,
  keepMain,
  keptMain,
  localHead,
  restoreMain,
  unmergedPaths,
  workTreeChanges,
} from './projectRepository';
import { createGit, itemsOf } from './runGit';

const bothVersionsKept = '双方都修改了无法自动合并的文件，两个版本都已保留，可交给 AI 助手处理';

interface CodeRepositoryOptions {
  apiJson: DesktopAgentJson;
  /** The server's origin. */
  apiBase(): string;
  /** Empty while the computer isn't bound. */
  getToken(): string;
  isPackaged?: boolean;
}

export type CodeRepository = ReturnType<typeof createCodeRepositoryService>;

/** Syncs an application's folder with its cloud copy. */
export function createCodeRepositoryService({ getToken, isPackaged, ...server }: CodeRepositoryOptions) {
  const git = createGit(isPackaged);
  /** All requests of one operation use the account that started it, even if another user signs in meanwhile. */
  const withToken = (token: string) => openRepository(git, server, token);
  type Operations = ReturnType<typeof withToken>;
  // The token is read at each call, so a new sign-in counts from the next operation on. A caller
  // that needs several operations under one account keeps the result of a single withToken call.
  const operations: Operations = {
    status: input => withToken(getToken()).status(input),
    push: input => withToken(getToken()).push(input),
    pull: input => withToken(getToken()).pull(input),
    installTemplate: input => withToken(getToken()).installTemplate(input),
  };
  return { ...operations, withToken };
}

function openRepository(git: ReturnType<typeof createGit>, server: Pick<CodeRepositoryOptions, 'apiJson' | 'apiBase'>, token: string) {
  const cloud = createCloudCopy(git, server, token);
  function folderOf(cwd: unknown) {
    // A blank or non-string value has to become '' before the check, because resolve('') returns
    // the process's working directory, which exists and would pass as the application's folder.
    const folder = typeof cwd === 'string' && cwd.trim() ? resolve(cwd) : '';
    if (!folder || !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw new Error('请选择有效的本地应用文件夹');
    return folder;
  }
  const conflict = (conflicts: string[], message = conflictMessage): PullAnswer => ({ updated: false, conflict: true, conflicts, message });

  return {
    async status({ cwd, projectId }: Place): Promise<CodeRepositoryStatus> {
      const folder = folderOf(cwd);
      await ensureRepository(git, folder);
      const changes = await workTreeChanges(git, folder);
      const head = await localHead(git, folder);
      return { localHead: head, changes, clean: changes.length === 0, ...(await cloud.statusOf(projectId)) };
    },

    /**
     * An abort keeps the code from being sent; commits that were made stay. If the cloud's code has to be pulled first, nothing is committed:
     * the folder may hold other work.
     */
    async push({ cwd, projectId, commitMessage, signal }: Place & { commitMessage?: string; signal?: AbortSignal }) {
      const folder = folderOf(cwd);
      cloud.assertBound();
      const undoSetUp = await ensureRepository(git, folder);
      // An empty string means that the cloud has no code yet, which skips the history check below.
      const expectedHeadCommitSha: string = (await cloud.statusOf(projectId)).repository?.headCommitSha ?? '';
      // A folder with neither commits nor changes also skips the history check, so it can reach
      // the message that there is nothing to push instead of being told to pull first.
      const isEmpty = !(await localHead(git, folder)) && (await workTreeChanges(git, folder)).length === 0;
      if (!isEmpty && expectedHeadCommitSha && !(await hasHistoryOf(git, folder, expectedHeadCommitSha))) {
        await undoSetUp();
        throw Object.assign(new Error('云端已有更新，请先拉取最新代码并完成冲突处理'), { code: 'CODE_REPOSITORY_OUT_OF_DATE' });
      }
      // An empty message gets the default too, since || treats '' as absent.
      const message = (commitMessage || '同步应用到云端').slice(0, 500);
      await commitWork(git, folder, message);
      // Read after the commit, so that the work just committed belongs to what is sent.
      const headCommitSha = await localHead(git, folder);
      if (!headCommitSha) throw new Error('应用中还没有可推送的代码文件');
      const changedFiles = await collectRepositoryChangedFiles(git, folder, expectedHeadCommitSha, headCommitSha);
      // The next step overwrites main with HEAD, which may be on another branch, so main has to be
      // kept before that. The backup also supplies the notice after a successful push.
      const backup = await keepMain(git, folder, 'HEAD');
      try {
        await git(folder, ['update-ref', 'refs/heads/main', 'HEAD']);
        const push = { expectedHeadCommitSha, headCommitSha, commitMessage: message, changedFiles, additions: 0, deletions: 0 };
        const answer = await cloud.sendMain(folder, projectId, push, signal);
        return { ...answer, ...(backup && { notice: keptMain(backup) }) };
      } catch (error) {
        if (backup) await restoreMain(git, folder, backup);
        throw error;
      }
    },

    /**
     * Conflict markers are left in the files for the assistant or the user, unless they have stopped it; the next push commits the resolution.
     * `mergeUnrelated`: the user knows that the folder holds other work, which the team will get.
     */
    async pull({
      cwd,
      projectId,
      preserveLocalCommitMessage,
      mergeUnrelated,
      signal,
    }: Place & { preserveLocalCommitMessage?: string; mergeUnrelated?: boolean; signal?: AbortSignal }): Promise<PullAnswer> {
      const folder = folderOf(cwd);
      cloud.assertBound();
      const headCommitSha: string = (await cloud.statusOf(projectId)).repository?.headCommitSha ?? '';
      // Returns before the repository is set up, so the folder stays as it was.
      if (!headCommitSha) return { updated: false, message: '云端仓库还没有代码' };
      const undoSetUp = await ensureRepository(git, folder);
      // Ends in a throw every time, so nothing after an awaited refuse() runs.
      const refuse = async () => {
        await undoSetUp();
        throw new Error(unrelatedFolderText);
      };
      // Names with a leading dot, such as .git, don't count as content. This is a function because
      // the answer can change during the download.
      const isBare = () => readdirSync(folder).every(name => name.startsWith('.'));
      const mayBeOther = !isBare() && !mergeUnrelated;
      const hasCommits = (await localHead(git, folder)) !== '';
      // Files without any commit have no history to compare with the cloud's, so this refusal
      // needs no download.
      if (mayBeOther && !hasCommits && (await workTreeChanges(git, folder)).length > 0) await refuse();
      await cloud.fetchMain(folder, projectId, signal);
      // With commits, relatedness shows only once the cloud's head has been fetched. A refused
      // pull drops that reference again.
      if (mayBeOther && hasCommits && !(await hasHistoryOf(git, folder, cloudHead, { shared: true }))) {
        await git(folder, ['update-ref', '-d', cloudHead]);
        await refuse();
      }
      signal?.throwIfAborted();
      // Somebody may have worked in the folder during the download.
      const isToFill = isBare() && (await workTreeChanges(git, folder)).every(({ status }) => status === 'D');
      if (!isToFill) {
        try {
          await commitWork(git, folder, preserveLocalCommitMessage || '拉取云端前保留本地修改');
        } catch (error) {
          const { code, conflicts } = error as { code?: string; conflicts?: string[] };
          // Conflicts that stop the commit are reported like those of a new merge, and the merge
          // is not started.
          if (code === CONFLICT) return conflict(conflicts ?? []);
          throw error;
        }
      }
      await keepIgnoredFiles(git, folder);
      const databases = await keepDatabases(git, folder);
      // Commits the database entries that keepDatabases put into the index, so that HEAD already
      // agrees with the cloud on them when the merge starts.
      if (!isToFill) await commitIndex(git, folder, '保留本机的数据库文件');
      let backup: string | undefined;
      // Empty selects the checkout, either because the folder is to be filled or because it has no
      // commit. Otherwise this commit is the local side, which secondVersions needs after the
      // merge.
      const before = isToFill ? '' : await localHead(git, folder);
      signal?.throwIfAborted();
      if (before) {
        // The last argument makes Git's failure a result with a code instead of an exception.
        // Unrelated histories must be allowed, since the user may have agreed to merge other work.
        const merge = await git(folder, ['merge', '--no-edit', '--allow-unrelated-histories', cloudHead], true);
        if (merge.code !== 0) {
          // Undoes a half-finished merge before the abort is thrown. The undo itself may fail, for
          // instance when no merge is in progress.
          if (signal?.aborted) await git(folder, ['merge', '--abort'], true);
          signal?.throwIfAborted();
          const { conflicts, hasMarkers } = await describeConflicts(git, folder, await unmergedPaths(git, folder));
          return conflict(conflicts, hasMarkers || conflicts.length === 0 ? conflictMessage : bothVersionsKept);
        }
      } else {
        // A forced checkout writes every file but those that are skipped.
        const mark = (option: string) => databases.length > 0 && git(folder, ['update-index', option, '--', ...databases]);
        await mark('--skip-worktree');
        // The checkout resets main to the cloud's head, so a main that differs has to be kept
        // first.
        backup = await keepMain(git, folder, cloudHead);
        try {
          await git(folder, ['checkout', '--force', '--no-track', '-B', 'main', cloudHead]);
        } finally {
          await mark('--no-skip-worktree');
        }
      }
      const files = itemsOf(await git(folder, ['ls-tree', '-r', '--name-only', '-z', 'HEAD']));
      // Counts what is really on disk: with 40 files in HEAD and none in the folder, the pull
      // fails instead of reporting success. A commit without files passes and gets the message
      // without a number.
      const fileCount = files.filter(path => existsSync(join(folder, path))).length;
      if (files.length > 0 && fileCount === 0) throw new Error('云端代码已下载，但未能写入所选文件夹，请检查文件夹权限后重试');
      const copies = before ? await secondVersions(git, folder, before) : [];
      const notices = [
        ...(backup ? [keptMain(backup)] : []),
        ...(copies.length > 0 ? [`有文件被双方同时修改，另一个版本也已保留：${copies.join('、')}`] : []),
      ];
      const message = [fileCount ? `已拉取云端最新代码（${fileCount} 个文件）` : '已拉取云端最新代码', ...notices].join('。');
      return { updated: true, headCommitSha, fileCount, message, ...(notices.length > 0 && { notice: notices.join('。') }) };
    },

    async installTemplate({ cwd, templateId, replacements }: { cwd: string; templateId: string; replacements?: unknown }) {
      const folder = folderOf(cwd);
      cloud.assertBound();
      // Hidden entries count here, so a folder with only .git is refused. The check matters
      // because unpackTemplate clears the whole folder when it fails.
      if (!isEmptyFolder(folder)) throw new Error('模板只能安装到空文件夹，请重新选择');
      unpackTemplate(await cloud.downloadTemplate(templateId), folder, recordOf(replacements));
      return { installed: true, cwd: folder };
    },
  };
}
