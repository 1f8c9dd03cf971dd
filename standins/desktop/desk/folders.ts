/*
 * Reads a folder for the file dialogs and adds shortcuts to common places. Failures become part of
 * the listing instead of a rejection, and the returned path tells which folder was really listed.
 */
import { readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { app } from '../app/app';
import type { FolderListing } from './deskMessages';

/** Lists a real folder for the file dialogs, or the nearest parent folder if the path isn't one. */
export async function listFolder(path: string): Promise<FolderListing> {
  const places = [
    { name: '主目录', path: app.getPath('home') },
    ...(['desktop', 'downloads', 'documents'] as const).map((name, at) => ({
      name: ['桌面', '下载', '文档'][at],
      path: app.getPath(name),
    })),
    { name: '整台电脑', path: '/' },
  ];
  // The root is its own dirname, so it has no parent; this also ends the recursion below.
  const parent = dirname(path) === path ? undefined : dirname(path);
  try {
    const names = (await readdir(path)).filter(name => !name.startsWith('.'));
    const entries = await Promise.all(
      names.map(async name => {
        const own = join(path, name);
        // stat follows links, so a link to a folder counts as a folder.
        const facts = await stat(own).catch(() => undefined); // a broken link
        return facts && { name, path: own, folder: facts.isDirectory(), size: facts.size, changed: facts.mtimeMs };
      }),
    );
    const shown = entries.filter(entry => entry !== undefined);
    // Folders come first, then names in Chinese collation order.
    shown.sort((one, other) => Number(other.folder) - Number(one.folder) || one.name.localeCompare(other.name, 'zh-CN'));
    return { path, parent, places, entries: shown };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    // For /a/b.txt, readdir fails with ENOTDIR and /a is listed instead.
    if (parent && (code === 'ENOENT' || code === 'ENOTDIR')) return listFolder(parent);
    return { path, parent, places, entries: [], error: code === 'EACCES' ? '没有权限查看这个文件夹' : String(error) };
  }
}
