/*
 * Turns the settings and the details of one run into the argument list for the engine. The kind of
 * run and the user's security settings together decide which tools are switched off and which
 * paths are denied. The prompt travels as the path of a file, and the rules as text made by
 * `buildRules`.
 */
import type { Env } from '../env';
import { expandHome, isGlob } from './homeFolder';
import { buildRules } from './rules';
import type { Security } from './securitySettings';
import type { RunKind, SecuritySettings } from './types';

/**
 * The whole object is also passed on to `buildRules`, so a field that isn't used in `buildArgs`
 * may still matter there.
 */
interface CommandLineRun {
  promptFile: string;
  cwd: string;
  /** The folders the task may use, its working folder first. */
  taskFolders: string[];
  workspaceRoot: string;
  kind: RunKind;
  maxTurns: number;
  cloudSkills: unknown[];
  resumeId?: string;
  newSessionId?: string;
}

const maxTurns = 80;
const defaultTurns = 40;

export function normalizeMaxTurns(value: unknown, env: Pick<Env, 'ZARU'>): number {
  // Empty values are sorted out first, because `Number('')` and `Number(null)` are 0 and would end
  // up as one turn instead of the default.
  const number = value === undefined || value === null || value === '' ? Number.NaN : Number(value);
  // For example, 200 becomes 80, 0 becomes 1 and 12.9 becomes 12; `'abc'` falls back to the
  // configured number, or to 40 if that is 0 or unset.
  return Number.isFinite(number) ? Math.min(maxTurns, Math.max(1, Math.trunc(number))) : env.ZARU.MAX_TURNS || defaultTurns;
}

/** Every tool of `src/tools/computerUse`, whose tests check that none is missing. */
export const computerUseTools = ['screenshot', 'screen_size', 'mouse_move', 'click', 'type_text', 'press_keys', 'scroll'];
const terminalTools = ['run_terminal_cmd', 'run_terminal_command', 'bash'];

/**
 * The shell and network switches apply to runs that aren't code runs: a code run keeps its
 * terminal tools even with `allowShell` off.
 */
function disallowedTools({ isCode, standardCode }: RunKind, { allowShell, allowNetwork }: SecuritySettings) {
  return [
    ...(isCode ? ['ask_user_question'] : []),
    ...(!isCode && !allowShell ? terminalTools : []),
    ...(standardCode || (!isCode && !allowNetwork) ? ['web_search', 'web_fetch'] : []),
    ...(standardCode ? [...computerUseTools, 'list_skills', 'install_skill'] : []),
  ];
}

/** The engine's arguments for one start. The task's text is never among them. */
export function buildArgs(run: CommandLineRun, { env, security, homeDir }: { env: Env; security: Security; homeDir?: string }): string[] {
  const settings = security.getSecuritySettings();
  const disallowed = disallowedTools(run.kind, settings);
  // Resuming wins if both ids are given; with neither, no session argument is passed.
  const session = run.resumeId ? ['-r', run.resumeId] : run.newSessionId ? ['--session-id', run.newSessionId] : [];
  // With `allowOpenApps` on, a denied path `/a` yields `Read(/a)` and `Edit(/a)`; with it off,
  // just the user's own rules are passed.
  const denied = [
    ...settings.denyRules,
    // Without the kernel's sandbox these rules alone protect the sensitive paths.
    ...(settings.allowOpenApps ? settings.denyPaths : [])
      .map(path => (isGlob(path) ? path : expandHome(path, homeDir)))
      .flatMap(path => [`Read(${path})`, `Edit(${path})`]),
  ];
  return [
    ...['--prompt-file', run.promptFile],
    ...['-m', env.ZARU.MODEL_NAME],
    ...['--cwd', run.cwd],
    ...['--output-format', 'streaming-json'],
    '--yolo',
    ...['--max-turns', String(run.maxTurns)],
    ...['--sandbox', security.currentSandboxArg(run.kind)],
    '--no-auto-update',
    ...['--rules', buildRules({ ...run, settings })],
    ...session,
    ...(disallowed.length > 0 ? ['--disallowed-tools', disallowed.join(',')] : []),
    ...(!run.kind.isCode && !settings.allowSubagents ? ['--no-subagents'] : []),
    ...denied.flatMap(rule => ['--deny', rule]),
  ];
}
