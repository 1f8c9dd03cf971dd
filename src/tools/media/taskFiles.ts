import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { insideFolder } from '../../insideFolder';
import { pictureType } from './pictureType';

const maxPictureBytes = 20 * 1024 * 1024;

interface TaskPicture {
  content: Buffer;
  extension: string;
  type: string;
}

/** The pictures that a task may read and save: those in its folder, and its application's own captures. */
export function createTaskFiles(outputDir: string, readCapture: (file: string) => Promise<Buffer>) {
  return {
    async read(path: string): Promise<TaskPicture> {
      if (!outputDir) throw new Error('当前任务没有工作目录，无法读取本地图片');
      const file = insideFolder(outputDir, path);
      if (!file && !isAbsolute(path)) throw new Error(`图片不在应用目录内：${path}`);
      if (file && !(existsSync(file) && statSync(file).isFile())) throw new Error(`图片不存在：${path}`);
      if (file && statSync(file).size > maxPictureBytes) throw new Error(`图片不能超过 20MB：${path}`);
      const content = file ? readFileSync(file) : await readCapture(path);
      const kind = pictureType(content);
      if (!kind) throw new Error(`不是支持的图片格式：${path}`);
      return { content, ...kind };
    },

    /** The folder to save in; throws before any work is done if it is outside the task's folder. */
    savingFolder(saveDir: string): string {
      if (!outputDir) throw new Error('当前任务没有工作目录，无法保存图片');
      const folder = insideFolder(outputDir, saveDir);
      if (!folder) throw new Error(`只能保存到应用目录内：${saveDir}`);
      return folder;
    },
    save(folder: string, name: string, content: Uint8Array): string {
      mkdirSync(folder, { recursive: true });
      const file = join(folder, name);
      writeFileSync(file, content);
      return file;
    },
  };
}
