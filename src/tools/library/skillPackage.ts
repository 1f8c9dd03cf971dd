/*
 * Turns a skill's zip into a map from path to content, and writes such a map to a folder. Reading
 * stays in memory and checks names, links and declared sizes before unpacking any content. Callers
 * can therefore still change the map, as an upload does with SKILL.md, before writeSkillFolder
 * puts it on disk.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { decodeText } from '../../../common/decodeText';
import { hasOnlyNames } from '../../insideFolder';
import { replaceFolder } from '../../replaceFolder';
import { zipEntries } from '../../zipEntries';

export const maxPackageBytes = 20 * 1024 * 1024;
const maxContentBytes = 100 * 1024 * 1024;
const maxFiles = 500;
export const tooLarge = '技能包不能超过 20MB';

/** File contents by path within the skill's folder, with "/" separators. */
export type SkillFiles = Map<string, Uint8Array>;

interface Entry {
  path: string;
  isLink: boolean;
  size: number;
  /**
   * Unpacks on call, so the limits can be checked on `size` first.
   */
  content(): Uint8Array;
}

/** Reads a skill package into memory. A single unsafe entry rejects the whole package. */
export function readSkillPackage(zip: Buffer): SkillFiles {
  if (zip.length > maxPackageBytes) throw new Error(tooLarge);
  const entries = entriesOf(zip).filter(({ path }) => !path.startsWith('__MACOSX/') && !path.endsWith('.DS_Store'));
  if (entries.some(entry => entry.isLink)) throw new Error('技能包不能包含符号链接');
  if (entries.some(entry => /[:\0]/.test(entry.path) || !hasOnlyNames(entry.path.replace(/\/$/, ''))))
    throw new Error('技能包里有指向目录之外的文件');
  const files = entries.filter(({ path }) => !path.endsWith('/'));
  if (files.length > maxFiles) throw new Error(`技能包不能超过 ${maxFiles} 个文件`);
  if (files.reduce((sum, { size }) => sum + size, 0) > maxContentBytes) throw new Error('技能包解压后不能超过 100MB');

  // An archive of a folder has that folder's name as its top level.
  const [first = ''] = files[0]?.path.split('/') ?? [];
  // With "demo/SKILL.md" and "demo/a/b.txt", `first` is "demo" and five characters are cut,
  // leaving "SKILL.md" and "a/b.txt". A SKILL.md already at the top means that nothing is cut.
  const isPackedFolder = !files.some(({ path }) => path === 'SKILL.md') && files.every(({ path }) => path.startsWith(`${first}/`));
  const skip = isPackedFolder ? first.length + 1 : 0;
  if (!files.some(({ path }) => path.slice(skip) === 'SKILL.md')) throw new Error('技能包里必须有 SKILL.md');
  return new Map(files.map(entry => [entry.path.slice(skip), entry.content()]));
}

const linkMode = 0o120000;
const typeMask = 0o170000;

function entriesOf(zip: Buffer): Entry[] {
  try {
    return zipEntries(zip).map(({ name, mode, size, content }) => {
      const path = decodeText(name).replaceAll('\\', '/');
      return {
        path,
        size,
        isLink: (mode & typeMask) === linkMode,
        // Runs after entriesOf has returned, outside its catch, so it needs an error of its own,
        // which names the file.
        content() {
          try {
            return content();
          } catch {
            throw new Error(`技能包里的文件无法解压：${path}`);
          }
        },
      };
    });
  } catch {
    throw new Error('技能包不是有效的 zip 文件');
  }
}

/** Replaces the folder's contents with a skill's files, all or nothing. */
export function writeSkillFolder(folder: string, files: SkillFiles) {
  replaceFolder(folder, staging => {
    for (const [path, content] of files) {
      const file = join(staging, ...path.split('/'));
      mkdirSync(dirname(file), { recursive: true });
      // 'wx' refuses to overwrite, so two paths that the disk treats as one, such as A.md and a.md
      // where case is ignored, fail the write.
      writeFileSync(file, content, { flag: 'wx' });
    }
  });
}
