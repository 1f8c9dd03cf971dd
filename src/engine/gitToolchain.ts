/*
 * Finds the bundled Git and prepares the command and environment to run it. `gitLaunch` builds on
 * `gitEnvironment`, and both look the runtime up afresh on each call with the same options.
 */
import { dirname, join } from 'node:path';
import { allExist, type RuntimeLookupOptions, runtimeCandidates, type Variables, withPathFirst } from './runtimePath';

interface GitLookupOptions extends RuntimeLookupOptions {
  /** An installed application never falls back to the system's Git. */
  isPackaged?: boolean;
}

export interface GitLaunch {
  command: string;
  env: Variables;
}

function resolveGitRuntime(options: GitLookupOptions = {}) {
  const { platform = process.platform, arch = process.arch } = options;
  const commandOf = (root: string) => (platform === 'win32' ? join(root, 'cmd', 'git.exe') : join(root, 'bin', 'git'));
  const root = runtimeCandidates('git-runtime', options).find(folder => allExist(commandOf(folder)));
  if (!root) return null;
  // On Windows the helper programs lie one level deeper: `mingw64/libexec/git-core` instead of
  // `libexec/git-core`.
  const build = platform === 'win32' ? [arch === 'arm64' ? 'clangarm64' : 'mingw64'] : [];
  return { root, command: commandOf(root), execPath: join(root, ...build, 'libexec', 'git-core') };
}

export function gitEnvironment(environment: Variables = process.env, options: GitLookupOptions = {}): Variables {
  const runtime = resolveGitRuntime(options);
  // Without a bundled Git the caller still gets a copy of its own; `isPackaged` matters only in
  // `gitLaunch`.
  if (!runtime) return { ...environment };
  const merged = withPathFirst(environment, dirname(runtime.command), options.platform);
  // Git looks for its subcommands in this folder; naming one that doesn't exist would break them.
  return allExist(runtime.execPath) ? { ...merged, GIT_EXEC_PATH: runtime.execPath } : merged;
}

/** How to run Git, with credential prompts disabled. Throws if an installed application's bundled Git is missing. */
export function gitLaunch(environment: Variables = process.env, options: GitLookupOptions = {}): GitLaunch {
  const runtime = resolveGitRuntime(options);
  if (!runtime && options.isPackaged) throw new Error('桌面端 Git 组件缺失，请更新或重新安装桌面端');
  // Set last, so that it overrides an inherited value.
  return { command: runtime?.command ?? 'git', env: { ...gitEnvironment(environment, options), GIT_TERMINAL_PROMPT: '0' } };
}
