import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

/** The application's own folder inside a project; never published or synced. */
export const PROJECT_PRIVATE_DIR = '.qiwu';

/** Creates a folder below the private one. Refuses a link, which in a project from elsewhere could lead to other folders. */
export function openPrivateFolder(root: string, path: string): string {
  const folder = join(root, PROJECT_PRIVATE_DIR, path);
  mkdirSync(folder, { recursive: true });
  if (realpathSync(folder) !== join(realpathSync(root), PROJECT_PRIVATE_DIR, path))
    throw new Error('应用的 .qiwu 目录是一个链接或包含链接，请删除它后重试');
  return folder;
}
