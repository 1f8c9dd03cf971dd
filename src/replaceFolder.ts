// Replaces and removes folders so that a crash at any point leaves no partial folder. Nothing is deleted under its own name: the work
// happens in hidden sibling folders, which `recoverFolders` restores or removes.
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

type Stage = 'new' | 'old' | 'gone';
const besideName = /^\.(.+)\.[0-9a-f]{8}\.(new|old|gone)$/;
const siblingPath = (folder: string, stage: Stage) => join(dirname(folder), `.${basename(folder)}.${randomUUID().slice(0, 8)}.${stage}`);
const deleteTree = (path: string) => rmSync(path, { recursive: true, force: true });

/** Replaces a folder with the one that `fill` creates; on failure the old one is kept. */
export function replaceFolder(folder: string, fill: (staging: string) => void) {
  const [fresh, old] = [siblingPath(folder, 'new'), siblingPath(folder, 'old')];
  try {
    mkdirSync(fresh, { recursive: true });
    fill(fresh);
    if (existsSync(folder)) renameSync(folder, old);
    renameSync(fresh, folder);
  } catch (error) {
    if (existsSync(old)) renameSync(old, folder);
    deleteTree(fresh);
    throw error;
  }
  try {
    removeFolder(old);
  } catch {
    // the new folder is in place; the next start removes the old one
  }
}

/** Removes a folder so that no part of it is ever left under its name. */
export function removeFolder(folder: string) {
  if (!existsSync(folder)) return;
  const gone = siblingPath(join(dirname(folder), 'removed'), 'gone');
  renameSync(folder, gone);
  deleteTree(gone);
}

/** Finishes or rolls back what a killed process left in `parent`. Call it before using the folders there. */
export function recoverFolders(parent: string) {
  for (const name of existsSync(parent) ? readdirSync(parent) : []) {
    const [, original, stage] = besideName.exec(name) ?? [];
    if (stage === 'old' && !existsSync(join(parent, original))) renameSync(join(parent, name), join(parent, original));
    else if (stage) removeFolder(join(parent, name));
  }
}
