import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Git, itemsOf } from './runGit';

/**
 * Settings with which a project's own configuration makes Git start programs, outside the sandbox in which they may have been written. Those
 * that have a harmless value are overridden instead, in `runGit.ts`.
 */
const startsProgram =
  /^(filter\..*\.(clean|smudge|process)|merge\..*\.driver|diff\.external|diff\..*\.(command|textconv)|remote\..*\.(uploadpack|vcs)|core\.alternaterefscommand|gc\.recentobjectshook|includeif\..*)$/;

/** Throws if a project's own Git settings would start programs. Also checks repositories inside it, which Git examines with their own settings. */
export async function assertHarmlessSettings(git: Git, folder: string): Promise<void> {
  const listed = itemsOf(await git(folder, ['config', '--list', '--show-scope', '--includes', '--name-only', '-z']));
  const scopes = listed.filter((_item, index) => index % 2 === 0);
  const names = listed.filter((_item, index) => index % 2 === 1);
  const found = names.find((name, index) => ['local', 'worktree'].includes(scopes[index]) && startsProgram.test(name));
  if (found) throw new Error(`这个文件夹的 Git 设置“${found}”会让同步运行其他程序，请先删除这项设置`);
  const inner = itemsOf(await git(folder, ['ls-files', '--stage', '-z'])).filter(entry => entry.startsWith('160000 '));
  for (const entry of inner) {
    const path = join(folder, entry.slice(entry.indexOf('\t') + 1));
    // The `.git` of a submodule is a file that names another folder. If that is missing, Git doesn't examine the submodule.
    const isRepository = existsSync(join(path, '.git')) && (await git(path, ['rev-parse'], true)).code === 0;
    if (isRepository) await assertHarmlessSettings(git, path);
  }
}
