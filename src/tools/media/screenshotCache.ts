import { createHash, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { insideFolder } from '../../insideFolder';
import { replaceFile } from '../../replaceFile';

export interface CachedCapture {
  /** The picture's absolute path. */
  file: string;
  /** The page's path and query in the application. */
  page: string;
  width: number;
  height: number;
  purpose: string;
  /** The application's version when the picture was taken. */
  version: string;
  takenAt: string;
}

/** Pictures of the user's applications, a folder for each outside the project, kept so that later work can reuse them. */
export function createScreenshotCache(userDataDir: string) {
  const folderOf = (project: string) =>
    join(userDataDir, 'screenshot-cache', createHash('sha256').update(resolve(project)).digest('hex').slice(0, 32));

  function read(project: string): CachedCapture[] {
    const folder = folderOf(project);
    try {
      const captures: CachedCapture[] = JSON.parse(readFileSync(join(folder, 'index.json'), 'utf8'));
      return captures.map(capture => ({ ...capture, file: join(folder, basename(capture.file)) })).filter(({ file }) => existsSync(file));
    } catch {
      return []; // the index is missing or invalid, so pictures are taken again
    }
  }

  return {
    list: read,
    add(project: string, png: Buffer, capture: Pick<CachedCapture, 'page' | 'width' | 'height' | 'purpose'>): CachedCapture {
      const folder = folderOf(project);
      mkdirSync(folder, { recursive: true });
      const takenAt = new Date().toISOString();
      const name = `${takenAt.replace(/\D/g, '').slice(0, 14)}-${randomBytes(3).toString('hex')}.png`;
      const added = { file: join(folder, name), ...capture, version: versionOf(project), takenAt };
      writeFileSync(added.file, png);
      replaceFile(join(folder, 'index.json'), JSON.stringify([...read(project), { ...added, file: name }], null, 2));
      return added;
    },
    /** Reads a picture, provided that it belongs to this project. */
    picture(project: string, file: string): Buffer {
      const inside = insideFolder(folderOf(project), file);
      if (!inside?.endsWith('.png') || !existsSync(inside)) throw new Error('图片不在应用目录或本应用的截图缓存内');
      return readFileSync(inside);
    },
  };
}

function versionOf(project: string): string {
  try {
    return String(JSON.parse(readFileSync(join(project, 'package.json'), 'utf8')).version ?? '');
  } catch {
    return ''; // not a Node.js project
  }
}
