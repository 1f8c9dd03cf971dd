import { realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { allExist, type RuntimeLookupOptions, runtimeCandidates, searchPath, type Variables, withPathFirst } from './runtimePath';

/** How to start npm: spawn `command` with `args` and exactly this environment. */
interface NpmLaunch {
  command: string;
  args: string[];
  env: Variables;
}

/** The Node.js executable and npm's own script in an unpacked Node.js release. */
export function runtimeFiles(root: string, platform: string = process.platform) {
  const npm = join('node_modules', 'npm', 'bin', 'npm-cli.js');
  return platform === 'win32'
    ? { node: join(root, 'node.exe'), npm: join(root, npm) }
    : { node: join(root, 'bin', 'node'), npm: join(root, 'lib', npm) };
}

/** The bundled Node.js with npm, or nothing if it is missing or incomplete. */
function bundledNodeToolchain(options: RuntimeLookupOptions = {}) {
  return runtimeCandidates('node-runtime', options)
    .map(root => runtimeFiles(root, options.platform))
    .find(({ node, npm }) => allExist(node, npm));
}

export function bundledNodeEnvironment(environment: Variables, options: RuntimeLookupOptions = {}): Variables {
  const runtime = bundledNodeToolchain(options);
  return runtime ? withPathFirst(environment, dirname(runtime.node), options.platform) : { ...environment };
}

/** How to run npm with these arguments: on the bundled Node.js, else on the one in PATH. Throws if there is neither. */
export function resolveNpmLaunch(args: readonly string[], environment: Variables, options: RuntimeLookupOptions = {}): NpmLaunch {
  const { platform = process.platform } = options;
  const runScript = (node: string, script: string) => ({
    command: node,
    args: [script, ...args],
    env: withPathFirst(environment, dirname(node), platform),
  });

  const kept = bundledNodeToolchain(options);
  if (kept) return runScript(kept.node, kept.npm);

  const folders = searchPath(environment, platform);
  const find = (fileIn: (folder: string) => string) => folders.map(fileIn).find(file => allExist(file));
  const node = find(folder => join(folder, platform === 'win32' ? 'node.exe' : 'node'));
  const npm = find(folder => (platform === 'win32' ? runtimeFiles(folder, platform).npm : join(folder, 'npm')));
  if (!node || !npm) throw new Error('桌面端 Node.js/npm 运行环境缺失或不完整，请更新或重新安装桌面端后重试');
  if (platform === 'win32') return runScript(node, realpathSync(npm));
  return { command: npm, args: [...args], env: withPathFirst(environment, dirname(node), platform) };
}
