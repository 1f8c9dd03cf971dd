import { copyFileSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { recordOf } from '../../common/looseValues';
import { createAddresses, type Env } from '../env';
import { appRoot } from '../paths';
import { replaceFolder } from '../replaceFolder';
import { BUILTIN_SKILLS } from './builtinSkills';
import { zaruHome } from './homeFolder';
import { resourcesFolder } from './runtimePath';
import type { EngineSkillLibrary } from './zaruConfig';

type Usage = 'code' | 'desktop';

const BUNDLED_CODE_SKILLS = ['qiwu-app-development', 'ui-ux-pro-max', 'awesome-design-md'];

/** Skills whose text is written anew for each run. */
export const systemSkillNames = ['marketplace-preparation', ...BUILTIN_SKILLS.map(({ name }) => name), ...BUNDLED_CODE_SKILLS];

/** Rebuilds the engine's skills folder for a run; skills installed by others are kept. */
export function createSkillsWriter(deps: { skillLibrary: EngineSkillLibrary; marketplacePreparation: string; homeDir?: string }) {
  const skills = [{ name: 'marketplace-preparation', text: deps.marketplacePreparation }, ...BUILTIN_SKILLS];

  return function writeSkills(usage: Usage = 'desktop') {
    try {
      deps.skillLibrary.syncSkillsForUsage(usage);
    } catch {
      // the run continues with the existing skills
    }
    const base = join(zaruHome(deps.homeDir), 'skills');
    for (const { name, text } of skills) {
      mkdirSync(join(base, name), { recursive: true });
      writeFileSync(join(base, name, 'SKILL.md'), text);
    }
    writeBundledCodeSkills(base, usage);
  };
}

/** Copies the bundled code skills, skipping any that is missing or can't be copied. */
export function writeBundledCodeSkills(base: string, usage: Usage, sources = [resourcesFolder(), join(appRoot, 'resources')]) {
  if (usage !== 'code') return;
  for (const name of BUNDLED_CODE_SKILLS) {
    const from = sources
      .map(folder => folder && join(folder, 'skills', name))
      .find(folder => folder && existsSync(join(folder, 'SKILL.md')));
    if (!from) continue;
    try {
      replaceFolder(join(base, name), to => {
        copyBundledSkillDirectory(from, to);
        writeFileSync(join(to, '.qiwu-lib'), `builtin-code:${name}`);
      });
    } catch {
      // the other skills are still copied
    }
  }
}

/** Copies files and folders, skipping links and other special entries. */
function copyBundledSkillDirectory(from: string, to: string) {
  mkdirSync(to, { recursive: true });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) copyBundledSkillDirectory(source, target);
    else if (entry.isFile()) copyFileSync(source, target);
  }
}

const maxFetchMs = 5000;

/** The cloud skills this device may install; empty on any failure. */
export async function fetchCloudSkills(deviceToken: string, env: Env, signal?: AbortSignal): Promise<unknown[]> {
  if (!deviceToken) return [];
  try {
    const limit = AbortSignal.timeout(maxFetchMs);
    const response = await fetch(`${createAddresses(env).apiBase()}/skills`, {
      headers: { Authorization: `Bearer ${deviceToken}` },
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    const { skills } = response.ok ? recordOf(await response.json()) : {};
    return Array.isArray(skills) ? skills : [];
  } catch {
    return [];
  }
}
