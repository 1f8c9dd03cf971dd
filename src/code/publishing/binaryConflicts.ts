import { existsSync, renameSync } from 'node:fs';
import { join, parse } from 'node:path';
import { holdsConflict } from './projectRepository';
import { type Git, itemsOf } from './runGit';

const mark = '（云端版本';

/** A free name beside the file, such as "菜单（云端版本）.xlsx". */
function freeName(folder: string, path: string) {
  const { dir, name, ext } = parse(path);
  for (let number = 1; ; number++) {
    const copy = `${dir && `${dir}/`}${name}${mark}${number > 1 ? ` ${number}` : ''}）${ext}`;
    if (!existsSync(join(folder, copy))) return copy;
  }
}

/**
 * Describes the files that a merge left in conflict. Of a file that can't hold conflict markers, such as a picture, Git keeps only this
 * computer's version, so the cloud's is saved beside it.
 */
export async function describeConflicts(git: Git, folder: string, paths: string[]) {
  const stages = itemsOf(await git(folder, ['ls-files', '--unmerged', '-z']));
  const existsOn = (side: 2 | 3, path: string) => stages.some(entry => entry.endsWith(` ${side}\t${path}`));
  const conflicts: string[] = [];
  let hasMarkers = false;
  for (const path of paths) {
    const isMarked = holdsConflict(join(folder, path));
    hasMarkers ||= isMarked;
    if (isMarked || !existsOn(2, path) || !existsOn(3, path)) {
      conflicts.push(path);
      continue;
    }
    const [written] = itemsOf(await git(folder, ['checkout-index', '--temp', '--stage=3', '-z', '--', path]));
    const copy = freeName(folder, path);
    renameSync(join(folder, written.slice(0, written.indexOf('\t'))), join(folder, copy));
    conflicts.push(`${path}（云端的版本已另存为 ${copy}）`);
  }
  return { conflicts, hasMarkers };
}

/** The second versions of files that came with a pull, since another computer has found the conflict. */
export async function secondVersions(git: Git, folder: string, before: string): Promise<string[]> {
  const added = itemsOf(await git(folder, ['diff', '--name-only', '--no-renames', '--diff-filter=A', '-z', before, 'HEAD']));
  return added.filter(path => parse(path).name.includes(mark));
}
