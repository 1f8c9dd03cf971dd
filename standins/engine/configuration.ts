/*
 * Loads the engine's settings, the chosen sandbox profile and the list of installed skills from
 * one home folder. A missing or malformed settings file throws, while a missing skills folder just
 * means no skills.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parse } from 'smol-toml';

export interface ToolServerConfig {
  command?: string;
  args?: string[];
  url?: string;
  env?: Record<string, string>;
  enabled?: boolean;
  tool_timeout_sec?: number;
}

interface Configuration {
  models?: { default?: string };
  model?: Record<string, { model: string; base_url: string; env_key: string }>;
  mcp_servers?: Record<string, ToolServerConfig>;
}

export interface SandboxProfile {
  restrict_network: boolean;
  read_write: string[];
  read_only: string[];
  deny: string[];
}

/**
 * An empty ZARU_HOME counts as unset, because of || instead of ??.
 */
export const engineHome = () => process.env.ZARU_HOME || join(homedir(), '.zaru');

/** The engine's files, read once at its start. */
export function readConfiguration(sandbox: string) {
  const read = (name: string) => parse(readFileSync(join(engineHome(), name), 'utf8'));
  const configuration = read('config.toml') as unknown as Configuration;
  // With 'off', sandbox.toml isn't read and needn't exist; the profile stays undefined, which the
  // permissions take as no folder limits.
  const profiles = sandbox === 'off' ? {} : (read('sandbox.toml').profiles as unknown as Record<string, SandboxProfile>);
  const profile = profiles[sandbox];
  // A misspelled profile name must end the run, since an undefined profile would otherwise lift
  // the limits.
  if (sandbox !== 'off' && !profile) throw new Error(`unknown sandbox profile "${sandbox}"`);
  return { configuration, profile, skills: readSkills() };
}

/** Name, purpose and file of each installed skill. */
function readSkills() {
  const folder = join(engineHome(), 'skills');
  if (!existsSync(folder)) return [];
  // Entries without a SKILL.md are skipped by returning an empty list for them.
  return readdirSync(folder).flatMap(name => {
    const file = join(folder, name, 'SKILL.md');
    if (!existsSync(file)) return [];
    // The first line such as "description: Draws charts" gives "Draws charts"; without one the
    // description is empty.
    return [{ name, file, description: /^description:\s*(.*)$/m.exec(readFileSync(file, 'utf8'))?.[1] ?? '' }];
  });
}
