/*
 * Turns the security settings and a run's folders into the engine's sandbox.toml. Each call sorts
 * folders into writable, read-only and denied ones, formats up to two profiles, one for desktop
 * runs and one for code runs, and replaces the whole file. Read-only paths also come from the
 * application's own folders and from the Node.js and Git found in PATH. The code profile is
 * remembered between calls, so one writer has to serve successive runs.
 */
import { existsSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { Env } from '../env';
import { isWithin } from '../insideFolder';
import { isFolder } from '../pathKinds';
import { appRoot } from '../paths';
import { replaceFile } from '../replaceFile';
import { expandHome, isGlob, zaruHome } from './homeFolder';
import { resourcesFolder, searchPath, type Variables } from './runtimePath';
import { CODE_SANDBOX_PROFILE, SANDBOX_PROFILE, type Security } from './securitySettings';
import { tomlArr } from './toml';
import type { RunKind } from './types';

interface SandboxRun {
  userDataDir: string;
  cwd?: string;
  kind: RunKind;
  environment?: Variables;
  workspacePaths?: string[];
  readOnlyWorkspacePaths?: string[];
  extraReadOnlyPaths?: string[];
}

interface Profile {
  restrictNetwork: boolean;
  readWrite: string[];
  readOnly: string[];
  deny: string[];
}

/**
 * Writes the engine's sandbox profiles. Keeps the last code profile, so that it is still there for a code run after a desktop run has
 * started.
 */
export function createSandboxWriter({ security, env, homeDir }: { security: Security; env: Env; homeDir?: string }) {
  let lastCodeSandboxBlock = '';

  return function writeSandboxConfig(run: SandboxRun) {
    const home = zaruHome(homeDir);
    const settings = security.getSecuritySettings();
    const { isCode, standardCode, fullCode } = run.kind;
    const absolute = (paths: string[] = []) => paths.map(path => resolve(path));
    const task = run.cwd ? [resolve(run.cwd)] : [];
    const extra = absolute(run.extraReadOnlyPaths);
    const readOnlyWorkspaces = absolute(run.readOnlyWorkspacePaths);
    // Whether a read-only folder stays protected inside a writable one depends on the engine, so its parents aren't writable either.
    const isWritable = (path: string) => !extra.includes(path) && !readOnlyWorkspaces.some(folder => isWithin(path, folder));
    const allowed = security.allowedDirs(run.userDataDir);
    // With '/a/ref' read-only, a safe folder '/a/ref/x' is dropped here because it lies inside.
    // The safe folder '/a' stays in the list, but isWritable rejects it for containing '/a/ref',
    // so it ends up read-only.
    const safeFolders = fullCode ? allowed.filter(path => !readOnlyWorkspaces.some(folder => isWithin(folder, path))) : [];
    const codeFolders = [...task, ...absolute(run.workspacePaths), ...extra, ...safeFolders];
    const common = {
      readOnly: [
        ...runtimeReadPaths(),
        ...toolchainReadPaths(run.environment, homeDir),
        ...(isCode ? codeFolders.filter(path => !isWritable(path)) : []),
      ],
      deny: settings.denyPaths.map(path => (isGlob(path) ? path : expandHome(path, homeDir))),
    };

    if (isCode) {
      // A read-only workspace forces a profile even with sandboxBase 'off', since without one
      // nothing in this file would mark it read-only. Standard code runs get a profile whatever
      // the base is.
      const hasNoSandbox = fullCode && settings.sandboxBase === 'off' && !run.readOnlyWorkspacePaths?.length;
      lastCodeSandboxBlock = hasNoSandbox
        ? ''
        : profileBlock(CODE_SANDBOX_PROFILE, {
            ...common,
            restrictNetwork: standardCode ? env.ZARU.CODE_STANDARD_RESTRICT_NETWORK === true : !settings.allowNetwork,
            readWrite: codeFolders.filter(isWritable),
          });
    }
    // A code run rewrites this profile too, but leaves its task folder out of the writable list.
    const desktopBlock =
      settings.sandboxBase === 'off'
        ? ''
        : profileBlock(SANDBOX_PROFILE, {
            ...common,
            restrictNetwork: !settings.allowNetwork,
            readWrite: [...(isCode ? [] : task), ...allowed],
          });
    // When both blocks are empty nothing is written, and an existing file stays as it is.
    const blocks = [desktopBlock, lastCodeSandboxBlock].filter(Boolean);
    if (blocks.length > 0) replaceFile(join(home, 'sandbox.toml'), `# 由 栖梧AI 电脑助手 自动生成，请勿手改。\n${blocks.join('\n')}`);
  };
}

function profileBlock(name: string, { restrictNetwork, readWrite, readOnly, deny }: Profile) {
  const list = (paths: string[]) => tomlArr([...new Set(paths)]);
  return [
    `[profiles.${name}]`,
    'extends = "strict"',
    `restrict_network = ${restrictNetwork}`,
    `read_write = ${list(readWrite)}`,
    `read_only = ${list(readOnly)}`,
    `deny = ${list(deny)}`,
    '',
  ].join('\n');
}

/** The folders of the application that the engine's tool servers run from. */
function runtimeReadPaths(): string[] {
  // Matches 'app.asar' and 'app.asar/x' but not 'app.asar.unpacked', where a dot follows the
  // extension.
  const isInArchive = (path: string) => /\.asar(?=$|[\\/])/.test(path);
  // On macOS the executable is two levels deep in its bundle; elsewhere its own folder is the whole application.
  const program = resolve(dirname(process.execPath), ...(process.platform === 'darwin' ? ['..', '..'] : []));
  return [...new Set([program, resourcesFolder(), appRoot])].filter(
    (path): path is string => !!path && !tooBroad.includes(path) && !isInArchive(path) && isFolder(path),
  );
}

const TOOLCHAIN_COMMANDS = ['node', 'npm', 'npx', 'pnpm', 'yarn', 'git'];
/**
 * Compared by exact match, so '/usr' is refused while '/usr/local' passes.
 */
const tooBroad = ['/', '/usr', '/etc', '/var', '/bin', '/sbin', '/opt'];

/** The folders of the user's own Node.js and Git installations, taking the first of each in PATH. */
export function toolchainReadPaths(environment?: Variables, homeDir = homedir()): string[] {
  // Without path entries in environment, the process's own PATH is searched. The non-null
  // assertion holds because a missing environment gives no entries.
  const folders = searchPath(searchPath(environment ?? {}).length > 0 ? environment! : process.env);
  const prefixes = TOOLCHAIN_COMMANDS.flatMap(command => {
    // Links are followed first: if '/opt/n/bin/npm' leads to
    // '/opt/n/lib/node_modules/npm/bin/npm-cli.js', the prefix is '/opt/n/lib/node_modules/npm',
    // while a plain file '/opt/n/bin/node' gives '/opt/n'.
    const file = folders.map(folder => realFile(join(folder, command))).find(Boolean);
    const prefix = file && dirname(dirname(file));
    return prefix && ![...tooBroad, homeDir].includes(prefix) && isFolder(prefix) ? [prefix] : [];
  });
  const distinct = [...new Set(prefixes)];
  // Keeps the outermost folders: in the npm example above, '/opt/n' already covers the longer
  // prefix. Comparing path with other stops a folder from ruling itself out.
  return distinct.filter(path => !distinct.some(other => path !== other && isWithin(other, path)));
}

function realFile(file: string): string | undefined {
  try {
    return existsSync(file) ? realpathSync(file) : undefined;
  } catch {
    return undefined; // a broken link
  }
}
