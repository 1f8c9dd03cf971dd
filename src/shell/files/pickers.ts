/*
 * Shows the system's dialogs and turns the user's choice into something a page can use: plain
 * paths, the content of one file, or a list of the files below a folder. Text and data files take
 * the same path through `pickContent`, which checks existence, extension and size before it reads;
 * they differ only in their `Kind` and in how the bytes are encoded for the answer. A cancelled
 * dialog gives null or an empty list, while an unsuitable file throws a message for the user.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import type { OpenDialogOptions } from 'electron';
import type { PickFileOptions, PickFolderOptions, PickOptions } from '../../../common/bridge/index';
import { isFile } from '../../pathKinds';

/**
 * What differs between the two content pickers. `unit` and `unitBytes` serve only the error
 * message and must match; the byte limits do the actual checking.
 */
interface Kind {
  title: string;
  filter: string;
  unit: string;
  unitBytes: number;
  defaultBytes: number;
  maxBytes: number;
}
const KB = 1024;
const MB = 1024 * KB;
const textFile: Kind = {
  title: '选择文本文件',
  filter: '支持的脚本',
  unit: 'KB',
  unitBytes: KB,
  defaultBytes: 64 * KB,
  maxBytes: 512 * KB,
};
const dataFile: Kind = {
  title: '选择数据文件',
  filter: '支持的数据文件',
  unit: 'MB',
  unitBytes: MB,
  defaultBytes: 20 * MB,
  maxBytes: 50 * MB,
};

/** Clamps a requested amount to the allowed range; uses the default if none was requested. */
const limited = (asked: unknown, fallback: number, max: number) => Math.min(max, Math.max(1, Number(asked) || fallback));
/**
 * Anything but an array counts as no restriction. Lower case here lets later comparisons ignore
 * case.
 */
const extensionsOf = (given: unknown) => (Array.isArray(given) ? given.map(extension => String(extension).toLowerCase()) : []);
const withoutDot = (extension: string) => extension.replace(/^\./, '');

/** The system's dialogs for files and folders. `pickPaths` shows one and returns the chosen paths, or none if cancelled. */
export function createPickers({ pickPaths }: { pickPaths(options: OpenDialogOptions): Promise<string[]> }) {
  async function pickContent(kind: Kind, options: PickFileOptions | undefined) {
    const extensions = extensionsOf(options?.extensions);
    const [chosen] = await pickPaths({
      title: String(options?.title || kind.title),
      properties: ['openFile'],
      ...(extensions.length > 0 && { filters: [{ name: kind.filter, extensions: extensions.map(withoutDot) }] }),
    });
    // Cancelling gives an empty array, so `chosen` is undefined and nothing is thrown.
    if (!chosen) return null;
    const path = resolve(chosen);
    if (!isFile(path)) throw new Error('文件不存在');
    // Checks the choice again after the dialog. The comparison includes the dot, so “A.TXT” passes
    // for “.txt”, but an entry given as “txt” matches nothing here.
    if (extensions.length > 0 && !extensions.includes(extname(path).toLowerCase())) throw new Error(`只支持 ${extensions.join('、')} 文件`);
    // For text, a request of 2 MB is cut to 512 KB, and 0 or a non-number gives the default of 64
    // KB.
    const limit = limited(options?.maxBytes, kind.defaultBytes, kind.maxBytes);
    // The size is checked before reading, so that an oversized file is never loaded into memory.
    if ((await stat(path)).size > limit) throw new Error(`文件不能超过 ${Math.round(limit / kind.unitBytes)}${kind.unit}`);
    return { path, content: await readFile(path) };
  }

  return {
    pickFolders: () => pickPaths({ title: '选择 AI 可访问的文件夹', properties: ['openDirectory', 'multiSelections', 'createDirectory'] }),

    pickFiles: (options?: PickOptions) =>
      pickPaths({
        title: options?.title || '选择文件',
        properties: options?.multiple === true ? ['openFile', 'multiSelections'] : ['openFile'],
      }),

    async pickTextFile(options?: PickFileOptions) {
      const file = await pickContent(textFile, options);
      return file && { path: file.path, content: file.content.toString('utf8') };
    },

    async pickDataFile(options?: PickFileOptions) {
      const file = await pickContent(dataFile, options);
      return file && { path: file.path, contentBase64: file.content.toString('base64') };
    },

    /** Lists the files in a folder breadth-first, skipping hidden files and links. */
    async pickFolderFiles(options?: PickFolderOptions) {
      const [chosen] = await pickPaths({
        title: String(options?.title || '选择文件夹'),
        properties: ['openDirectory', 'createDirectory'],
      });
      if (!chosen) return null;
      const directory = resolve(chosen);
      // Works with or without the dot; an empty set accepts every file.
      const wanted = new Set(extensionsOf(options?.extensions).map(withoutDot).filter(Boolean));
      const max = limited(options?.maxFiles, 5000, 10_000);
      const files: string[] = [];
      const folders = [directory];
      // The loop also reaches folders pushed while it runs, which makes the array a queue and the
      // walk breadth-first.
      for (const folder of folders) {
        const entries = await readdir(folder, { withFileTypes: true }).catch(() => []); // one that can't be read is skipped
        for (const entry of entries) {
          // Checked before each entry, so the list never exceeds `max`; the files found so far are
          // returned without a sign that more exist.
          if (files.length >= max) return { directory, files };
          if (entry.name.startsWith('.')) continue;
          const path = join(folder, entry.name);
          // A link is neither a directory nor a file in these entries, so a link to a parent
          // folder can't make the walk endless.
          if (entry.isDirectory()) folders.push(path);
          else if (entry.isFile() && (wanted.size === 0 || wanted.has(withoutDot(extname(path).toLowerCase())))) files.push(path);
        }
      }
      return { directory, files };
    },
  };
}
