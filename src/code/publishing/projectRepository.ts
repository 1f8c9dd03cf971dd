import { copyFileSync, existsSync, mkdirSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import type { RepositoryChangedFile } from '../../../common/bridge/code';
import { openPrivateFolder } from '../privateFolder';
import { databaseExtensions, isDatabaseFile, isSecretFile, secretFilePatterns } from './projectFiles';
import { assertHarmlessSettings } from './projectSettings';
import { type Git, itemsOf } from './runGit';

const maxListedFiles = 1000;
export const cloudHead = 'refs/remotes/qiwu/main';
export const CONFLICT = 'CODE_REPOSITORY_CONFLICT';
export const conflictMessage = '拉取产生代码冲突，已保留冲突标记，可交给 AI 助手处理';

/** Never sent to the cloud copy, regardless of letter case; files that are already tracked stay tracked. */
const excluded = [
  ...[...secretFilePatterns, ...databaseExtensions.map(extension => `?*.${extension}`)].map(pattern =>
    pattern.replace(/[a-z]/g, letter => `[${letter}${letter.toUpperCase()}]`),
  ),
  '.qiwu/',
  '.qiwu-template-recovery/',
  'node_modules/',
];

/** Limits a command to the files that aren't databases: older versions of the application have committed some. */
const withoutDatabases = ['--', '.', ...databaseExtensions.map(extension => `:(exclude,icase)*.${extension}`)];

/** No Git command holds a lock this long. */
const lockMs = 10 * 60_000;

const author = { 'user.name': '栖梧AI 协作', 'user.email': 'code@qiwu.local' };

const changed = (status: string, path: string): RepositoryChangedFile => ({ status, path, additions: 0, deletions: 0 });

/** Removes locks left by a killed or crashed Git, which would block every later command. */
function removeOldLocks(folder: string) {
  const startOfComputer = Date.now() - uptime() * 1000;
  const oldest = Math.max(startOfComputer, Math.min(performance.timeOrigin, Date.now() - lockMs));
  for (const name of ['index', 'HEAD', 'config', 'refs/heads/main']) {
    const lock = join(folder, '.git', `${name}.lock`);
    const changedAt = statSync(lock, { throwIfNoEntry: false })?.mtimeMs;
    if (changedAt !== undefined && changedAt < oldest) rmSync(lock, { force: true });
  }
}

const nothingToUndo = async () => {};

/** Gives an application's folder its own repository, even if it is inside another one. Returns a function that undoes this. */
export async function ensureRepository(git: Git, folder: string): Promise<() => Promise<void>> {
  const isOwn = !existsSync(join(folder, '.git'));
  if (isOwn) await git(folder, ['init', '-b', 'main', '.']);
  else await assertHarmlessSettings(git, folder);
  removeOldLocks(folder);
  const { stdout } = await git(folder, ['rev-parse', '--show-toplevel', '--git-path', 'info/exclude'], true);
  const [top, excludeFile = ''] = stdout.split(/\r?\n/);
  if (!top || !existsSync(top) || realpathSync.native(top) !== realpathSync.native(folder))
    throw new Error('无法为所选文件夹建立独立代码仓库，请重新选择应用文件夹');
  const file = resolve(folder, excludeFile);
  const present = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const missing = excluded.filter(pattern => !present.split(/\r?\n/).includes(pattern));
  if (missing.length === 0) return nothingToUndo; // already set up
  const added: string[] = [];
  for (const [name, value] of Object.entries(author)) {
    const isKnown = !isOwn && (await git(folder, ['config', name], true)).code === 0;
    if (isKnown) continue;
    await git(folder, ['config', name, value], true);
    added.push(name);
  }
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `${present}${present && !present.endsWith('\n') ? '\n' : ''}${missing.join('\n')}\n`);
  return async () => {
    if (isOwn) return rmSync(join(folder, '.git'), { recursive: true, force: true });
    writeFileSync(file, present);
    for (const name of added) await git(folder, ['config', '--unset', name], true);
  };
}

export async function localHead(git: Git, folder: string): Promise<string> {
  const { code, stdout } = await git(folder, ['rev-parse', 'HEAD'], true);
  return code === 0 ? stdout.trim() : '';
}

/** The changes since the last commit. */
async function allChanges(git: Git, folder: string, mayFail = false): Promise<RepositoryChangedFile[]> {
  const items = itemsOf(await git(folder, ['status', '--porcelain', '-z', ...withoutDatabases], mayFail));
  const changes: RepositoryChangedFile[] = [];
  for (let at = 0; at < items.length; at++) {
    const [status, path] = [items[at].slice(0, 2), items[at].slice(3)];
    // The old name of a renamed or copied file is a separate item.
    changes.push(changed(status.trim() || 'M', /[RC]/.test(status) ? `${items[++at]} -> ${path}` : path));
  }
  return changes;
}

/** The changes for display; empty if they can't be read. */
export const workTreeChanges = async (git: Git, folder: string) => (await allChanges(git, folder, true)).slice(0, maxListedFiles);

/** The files in a push: the difference between two commits, or every file on the first push. */
export async function collectRepositoryChangedFiles(git: Git, folder: string, expected: string, head: string) {
  if (!expected) {
    const files = itemsOf(await git(folder, ['ls-tree', '-r', '--name-only', '-z', head]));
    return files.slice(0, maxListedFiles).map(path => changed('A', path));
  }
  const items = itemsOf(await git(folder, ['diff', '--name-status', '-z', expected, head]));
  const changes: RepositoryChangedFile[] = [];
  for (let at = 0; at < items.length && changes.length < maxListedFiles; at += 2) {
    if (/^[RC]/.test(items[at])) changes.push(changed(items[at], items[at++ + 2]));
    else changes.push(changed(items[at], items[at + 1]));
  }
  return changes;
}

export const unmergedPaths = async (git: Git, folder: string) =>
  itemsOf(await git(folder, ['diff', '--name-only', '--diff-filter=U', '-z'], true));

export function holdsConflict(file: string) {
  return !!statSync(file, { throwIfNoEntry: false })?.isFile() && /^(<{7}|>{7})( |\r?$)/m.test(readFileSync(file, 'utf8'));
}

/**
 * Git leaves out the files of a nested repository, which some project generators create. Once one of its files is tracked, Git includes the
 * rest.
 */
async function includeInnerRepositories(git: Git, folder: string) {
  const untracked = itemsOf(await git(folder, ['ls-files', '--others', '--exclude-standard', '-z']));
  for (const inner of untracked.filter(path => path.endsWith('/'))) {
    const files = itemsOf(await git(join(folder, inner), ['ls-files', '--cached', '--others', '--exclude-standard', '-z'], true));
    const first = files.find(
      path => !isSecretFile(path) && !isDatabaseFile(path) && statSync(join(folder, inner, path), { throwIfNoEntry: false })?.isFile(),
    );
    if (first) await git(folder, ['update-index', '--add', '--', inner + first]);
  }
}

/** Whether the folder's history holds a commit, or with `shared` at least one of its predecessors, if only by a merge that has been begun. */
export async function hasHistoryOf(git: Git, folder: string, commit: string, { shared = false } = {}): Promise<boolean> {
  const question = shared ? ['merge-base'] : ['merge-base', '--is-ancestor'];
  for (const own of ['HEAD', 'MERGE_HEAD']) if ((await git(folder, [...question, commit, own], true)).code === 0) return true;
  return false;
}

/** Commits the working tree, which also concludes a merge. Throws while a file still contains conflict markers. */
export async function commitWork(git: Git, folder: string, message: string): Promise<void> {
  const changes = await allChanges(git, folder);
  // A merge resolved in favour of the local side has no changes, but still needs its commit.
  const isMerging = async () => (await git(folder, ['rev-parse', '--quiet', '--verify', 'MERGE_HEAD'], true)).code === 0;
  if (changes.length === 0 && !(await isMerging())) return;
  const unmerged = changes.filter(({ status }) => /^(DD|AA|.?U.?)$/.test(status)).map(({ path }) => path);
  const conflicts = unmerged.filter(path => holdsConflict(join(folder, path)));
  if (conflicts.length > 0) throw Object.assign(new Error(`${conflictMessage}：${conflicts.join('、')}`), { code: CONFLICT, conflicts });
  if (changes.some(({ path }) => path.endsWith('/'))) await includeInnerRepositories(git, folder);
  await git(folder, ['add', '--all', ...withoutDatabases]);
  if (await isMerging()) await git(folder, ['commit', '-m', message.slice(0, 500)]);
  else await commitIndex(git, folder, message);
}

/** Commits what is staged, if anything is: a submodule may differ without anything to commit here. */
export async function commitIndex(git: Git, folder: string, message: string): Promise<void> {
  const isStaged = (await git(folder, ['diff', '--cached', '--quiet'], true)).code !== 0;
  if (isStaged) await git(folder, ['commit', '-m', message.slice(0, 500)]);
}

/**
 * To be called before `main` is moved to another commit. Commits of `main` that it would lose stay on a backup branch, whose name is
 * returned.
 */
export async function keepMain(git: Git, folder: string, next: string): Promise<string | undefined> {
  const commitOf = async (branch: string) => (await git(folder, ['rev-parse', '--quiet', '--verify', `refs/heads/${branch}`], true)).stdout;
  if (!(await commitOf('main')) || (await git(folder, ['merge-base', '--is-ancestor', 'refs/heads/main', next], true)).code === 0) return;
  const day = new Date().toLocaleDateString('sv'); // year, month and day, in this order
  let backup = `main-本机备份-${day}`;
  for (let number = 2; await commitOf(backup); number++) backup = `main-本机备份-${day}-${number}`;
  await git(folder, ['branch', '--no-track', backup, 'refs/heads/main']);
  return backup;
}
export const keptMain = (backup: string) => `本机 main 分支上有未合并的提交，已保留在分支“${backup}”`;

/** Undoes `keepMain` and the move after it, so that the next attempt keeps the commits again, and says so. */
export async function restoreMain(git: Git, folder: string, backup: string): Promise<void> {
  const { code } = await git(folder, ['update-ref', 'refs/heads/main', `refs/heads/${backup}`], true);
  if (code === 0) await git(folder, ['branch', '-D', backup], true);
}

/**
 * Git silently overwrites ignored files. If the fetched code has a file that is ignored here, back up the local one in the project's
 * private folder.
 */
export async function keepIgnoredFiles(git: Git, folder: string): Promise<void> {
  const tracked = new Set(itemsOf(await git(folder, ['ls-files', '-z'])));
  for (const path of itemsOf(await git(folder, ['ls-tree', '-r', '--name-only', '-z', cloudHead]))) {
    if (tracked.has(path) || isDatabaseFile(path) || !statSync(join(folder, path), { throwIfNoEntry: false })?.isFile()) continue;
    const copy = join(openPrivateFolder(folder, join('replaced', dirname(path))), basename(path));
    rmSync(copy, { force: true }); // an earlier copy; in a project from elsewhere it could be a link to another file
    copyFileSync(join(folder, path), copy);
  }
}
