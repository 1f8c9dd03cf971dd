import { cpSync, existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SkillLibraryItem } from '../../../common/bridge/skills';
import { descriptionOf } from '../../../common/skillText';
import { BUILTIN_SKILLS } from '../../engine';
import { recoverFolders, removeFolder, replaceFolder } from '../../replaceFolder';

type Log = (level: 'error', message: string) => void;

/** Marks a folder that this library placed for the engine; it holds the skill's version. */
export const libraryMarker = '.qiwu-lib';
/** Marks a cloud skill that the engine installed for itself. */
const cloudMarker = '.qiwu-version';
const builtin = new Set(['marketplace-preparation', ...BUILTIN_SKILLS.map(({ name }) => name)]);

type SkillFolders = ReturnType<typeof skillFolders>;

/** Where the library keeps its skills, and where the engine reads them. */
export function skillFolders(userDataDir: string, homeDir: string) {
  const keptFolder = join(userDataDir, 'skills');
  const deployedFolder = join(homeDir, '.zaru', 'skills');
  return {
    keptFolder,
    deployedFolder,
    kept: (name: string) => join(keptFolder, name),
    deployed: (name: string) => join(deployedFolder, name),
  };
}

export function recoverInterruptedUpdates({ keptFolder, deployedFolder }: SkillFolders, log: Log) {
  for (const folder of [keptFolder, deployedFolder]) {
    try {
      recoverFolders(folder);
    } catch (error) {
      log('error', `[skills] 无法整理上次中断的技能更新：${(error as Error).message}`);
    }
  }
}

/** Skills that the engine installed on request: folders without a marker. */
export function unmanagedSkills({ deployedFolder, deployed }: SkillFolders, managed: ReadonlyMap<string, unknown>): SkillLibraryItem[] {
  if (!existsSync(deployedFolder)) return [];
  return readdirSync(deployedFolder, { withFileTypes: true })
    .filter(({ name }) => !name.startsWith('.') && !builtin.has(name) && !managed.has(name))
    .filter(entry => entry.isDirectory() && existsSync(join(deployed(entry.name), 'SKILL.md')))
    .filter(({ name }) => ![libraryMarker, cloudMarker].some(marker => existsSync(join(deployed(name), marker))))
    .map(({ name }) => ({
      kind: 'skill',
      name,
      description: descriptionOf(readFileSync(join(deployed(name), 'SKILL.md'), 'utf8')),
      source: 'user',
      format: readdirSync(deployed(name)).length > 1 ? 'zip' : 'md',
      version: '',
      assistants: ['code'],
      enabled: true,
      updatedAt: lstatSync(deployed(name)).mtime.toISOString(),
    }));
}

/** A failure to copy or remove one skill must not affect the others. */
export function attempt(name: string, log: Log, work: () => void) {
  try {
    work();
  } catch (error) {
    log('error', `[skills] 技能 ${name} 无法更新到引擎：${(error as Error).message}`);
  }
}

export function deploySkills(wanted: SkillLibraryItem[], { kept, deployedFolder, deployed }: SkillFolders, log: Log) {
  mkdirSync(deployedFolder, { recursive: true });
  const isOurs = (name: string) => existsSync(join(deployed(name), libraryMarker));
  const unwanted = readdirSync(deployedFolder).filter(name => isOurs(name) && !wanted.some(item => item.name === name));
  for (const name of unwanted) attempt(name, log, () => removeFolder(deployed(name)));
  for (const { name, version = '' } of wanted) {
    if (!existsSync(join(kept(name), 'SKILL.md'))) continue;
    attempt(name, log, () =>
      replaceFolder(deployed(name), staging => {
        writeFileSync(join(staging, libraryMarker), version);
        copyFiles(kept(name), staging);
      }),
    );
  }
}

export function copyFiles(from: string, to: string) {
  const isOwnFile = (path: string) => !lstatSync(path).isSymbolicLink() && path !== join(from, libraryMarker);
  cpSync(from, to, { recursive: true, filter: isOwnFile });
}
