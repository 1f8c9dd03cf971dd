import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Env } from '../env';
import { isFolder } from '../pathKinds';
import { expandHome } from './homeFolder';
import type { RunKind, SandboxArg, SavedSecurity, SecuritySettings } from './types';

/** The part of the local state that the engine module reads and writes. */
export interface EngineStore {
  getState(): { security?: Partial<SavedSecurity> | null; zaruSessions?: unknown };
  saveState(patch: { security?: SavedSecurity; zaruSessions?: Record<string, unknown> }): unknown;
}

export const SANDBOX_PROFILE = 'qiwu-desktop';
export const CODE_SANDBOX_PROFILE = 'qiwu-desktop-code';

export type Security = ReturnType<typeof createSecuritySettings>;

/** The active user's settings merged over the defaults, and the folders derived from them. */
export function createSecuritySettings({ store, env, homeDir }: { store: EngineStore; env: Env; homeDir?: string }) {
  function savedSettings(): Partial<SavedSecurity> {
    try {
      return store.getState().security ?? {};
    } catch {
      return {}; // fall back to the defaults if the state can't be read
    }
  }

  /** Read again on every call; never throws. */
  function getSecuritySettings(): SecuritySettings {
    const saved = savedSettings();
    const allowOpenApps = saved.allowOpenApps ?? env.SECURITY.OPEN_APPS;
    return {
      allowedDirs: [...(Array.isArray(saved.allowedDirs) ? saved.allowedDirs : env.SECURITY.ALLOWED_DIRS)],
      allowShell: saved.allowShell ?? env.SECURITY.ALLOW_SHELL,
      allowNetwork: saved.allowNetwork ?? env.SECURITY.ALLOW_NETWORK,
      allowSubagents: saved.allowSubagents ?? env.SECURITY.ALLOW_SUBAGENTS,
      allowOpenApps,
      allowComputerUse: saved.allowComputerUse ?? env.COMPUTER_USE.ENABLED,
      sandboxBase: allowOpenApps ? 'off' : 'strict',
      denyPaths: [...env.SECURITY.DENY_PATHS],
      denyRules: [...env.SECURITY.DENY_RULES],
    };
  }

  /** Fails with the store's error while no user is active. */
  function saveSecuritySettings(patch: Record<string, unknown>): SecuritySettings {
    const current = getSecuritySettings();
    const switched = (name: Exclude<keyof SavedSecurity, 'allowedDirs'>) => {
      const value = patch[name];
      return typeof value === 'boolean' ? value : current[name];
    };
    const security: SavedSecurity = {
      allowedDirs: Array.isArray(patch.allowedDirs)
        ? patch.allowedDirs.flatMap(entry => (typeof entry === 'string' && entry.trim()) || [])
        : current.allowedDirs,
      allowShell: switched('allowShell'),
      allowNetwork: switched('allowNetwork'),
      allowSubagents: switched('allowSubagents'),
      allowOpenApps: switched('allowOpenApps'),
      allowComputerUse: switched('allowComputerUse'),
    };
    store.saveState({ security });
    return getSecuritySettings();
  }

  /** The private workspace, created if it is missing. */
  function workspaceRoot(userDataDir: string) {
    const folder = resolve(userDataDir, 'workspace');
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  /** The private workspace, then the user's safe directories, whether or not they still exist. */
  function allowedDirs(userDataDir: string): string[] {
    const saved = getSecuritySettings().allowedDirs.map(path => resolve(expandHome(path, homeDir)));
    return [...new Set([workspaceRoot(userDataDir), ...saved])];
  }

  /** Where new files go: the first safe directory that exists, else the private workspace. */
  function outputRoot(userDataDir: string): string {
    const [workspace, ...safe] = allowedDirs(userDataDir);
    return safe.find(isFolder) ?? workspace;
  }

  function currentSandboxArg({ standardCode, fullCode, enforceReadOnly }: RunKind): SandboxArg {
    const isOff = getSecuritySettings().sandboxBase === 'off';
    if (standardCode || (fullCode && (enforceReadOnly || !isOff))) return CODE_SANDBOX_PROFILE;
    return isOff ? 'off' : SANDBOX_PROFILE;
  }

  return { getSecuritySettings, saveSecuritySettings, workspaceRoot, allowedDirs, outputRoot, currentSandboxArg };
}
