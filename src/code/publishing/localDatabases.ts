import { join } from 'node:path';
import { isFile } from '../../pathKinds';
import { isDatabaseFile } from './projectFiles';
import { cloudHead } from './projectRepository';
import { type Git, itemsOf } from './runGit';

/** The mode and content of each database file in Git's list, by path. */
const entriesOf = (items: string[], toEntry: (fields: string[]) => string) =>
  new Map(
    items.flatMap(item => {
      const tab = item.indexOf('\t');
      const path = item.slice(tab + 1);
      return isDatabaseFile(path) ? [[path, toEntry(item.slice(0, tab).split(' '))] as const] : [];
    }),
  );

/**
 * Each computer has data of its own. Records the cloud's version of every database file that exists here, without touching the file itself, so
 * that there is nothing left to merge or to write for it. Returns the files that remain recorded.
 */
export async function keepDatabases(git: Git, folder: string): Promise<string[]> {
  const recorded = entriesOf(itemsOf(await git(folder, ['ls-files', '--stage', '-z'])), ([mode, id]) => `${mode},${id}`);
  const cloud = entriesOf(itemsOf(await git(folder, ['ls-tree', '-r', '-z', cloudHead])), ([mode, , id]) => `${mode},${id}`);
  const present = [...new Set([...recorded.keys(), ...cloud.keys()])].filter(path => isFile(join(folder, path)));
  for (const path of present) {
    const entry = cloud.get(path);
    if (entry === recorded.get(path)) continue;
    await git(folder, ['update-index', ...(entry ? ['--add', '--cacheinfo', `${entry},${path}`] : ['--force-remove', '--', path])]);
  }
  return present.filter(path => cloud.has(path));
}
