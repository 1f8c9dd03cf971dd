/*
 * Runs the packaging commands of the build machine. With no arguments, `package` reports what each
 * target lacks, makes one application folder and packs each target that lacks nothing for `dev`.
 * With arguments it is strict: it verifies every target of the chosen group, clears their old
 * output, makes the application and then packs them in turn. Both paths end in `packOne`, which
 * builds and then checks the result. The other commands each prepare or check one bundled
 * component.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Configuration } from 'electron-builder';
import { type Build, makeApplication } from './application';
import { machineName } from './desktopRuntimes';
import { prepareGitRuntime } from './gitRuntime';
import { setBuildEnv } from './hooks';
import { prepareNodeRuntime } from './nodeRuntime';
import { checkPackage, requireProgram, runTool } from './packageChecks';
import { packagerConfig } from './packager';
import { engineManifest } from './pins';
import { assertPythonRuntime, checkPythonRuntime, preparePythonRuntime } from './pythonRuntime';
import { type Environment, missingFor, missingSettings, packageTargets } from './targets';
import { zaruEngine } from './zaruEngine';

interface Context extends Build {
  /** Makes only the folder that an installer would contain. */
  unpacked?: boolean;
}
const environments: string[] = ['dev', 'prod'];
const usage = `用法：npm run package                     列出每个平台还缺什么，并制作这里能制作的
      npm run package -- <dev|prod> [${Object.keys(packageTargets).join('|')}]`;

/** The commands of the build machine, by name. */
export async function runPackaging(context: Context, command: string, args: string[]) {
  const { root } = context;
  // These defaults serve only the runtime commands, which prepare for the current machine when no
  // target is given. `package` receives the raw `args` and applies its own defaults.
  const [platform = process.platform, arch = process.arch] = args;
  // The entries are functions, so looking up one command doesn't start the others.
  const commands: Record<string, () => unknown> = {
    package: () => (args.length === 0 ? packAvailableTargets(context) : packageFor(context, args)),
    'zaru-engine': () => zaruEngine(args[0], args[1], { sourceRoot: root }),
    'set-build-env': () => setBuildEnv(root, args[0]),
    'node-runtime': () => prepareNodeRuntime(platform, arch, { sourceRoot: root }),
    'git-runtime': () => prepareGitRuntime(platform, arch, { sourceRoot: root }),
    'python-runtime': () => preparePythonRuntime(platform, arch, { sourceRoot: root }),
    'check-python-runtime': () => checkPythonRuntime(args[0] ?? ''),
  };
  await commands[command]();
}

async function packAvailableTargets(context: Context) {
  const { root } = context;
  const targets = [...packageTargets.mac, ...packageTargets.win, ...packageTargets.linux];
  const ready: string[] = [];
  for (const [platform, arch] of targets) {
    const problems = missingFor(root, platform, arch, 'dev');
    // Problems that only a production package has are printed but don't keep a target out of
    // `ready`, because this path packs for `dev` only.
    const forProduction = missingFor(root, platform, arch, 'prod').filter(problem => !problems.includes(problem));
    console.log(`\n${platform}-${arch}${problems.length ? ' 还缺：' : ' 可以打包'}`);
    for (const problem of problems) console.log(`  - ${problem}`);
    for (const problem of forProduction) console.log(`  - （正式包）${problem}`);
    if (!process.env.QIWU_ELECTRON_DIST)
      console.log('  - Electron 运行时：打包时从网上下载，或用环境变量 QIWU_ELECTRON_DIST 指定它的文件夹');
    if (problems.length === 0) ready.push(`${platform}-${arch}`);
  }
  console.log('');
  const application = await makeApplication(context, 'dev');
  console.log(`已制作各平台共用的应用部分：${application}`);
  // `ready` holds joined names, so `['darwin', 'arm64']` is matched as `darwin-arm64`. The same
  // application folder goes into each package and is made only once.
  for (const [platform, arch] of targets.filter(target => ready.includes(target.join('-'))))
    await packOne(context, 'dev', platform, arch, application);
}

/**
 * Each argument has its own default: `prod` alone means a production package for `mac-arm64`.
 */
async function packageFor(context: Context, [asked = 'dev', target = 'mac-arm64']: string[]) {
  // `Object.hasOwn` matters because a plain lookup would also accept inherited names such as
  // `toString`.
  if (!environments.includes(asked) || !Object.hasOwn(packageTargets, target)) throw new Error(usage);
  const { root } = context;
  const environment = asked as Environment;
  // Every target is checked before any output is deleted, so a failed check leaves the earlier
  // packages in place.
  for (const [platform, arch] of packageTargets[target]) await checkTarget(root, platform, arch);
  for (const [platform, arch] of packageTargets[target])
    rmSync(outputOf(root, environment, platform, arch), { recursive: true, force: true });
  // The first target's platform stands for the whole group, so a group must not be empty and must
  // not mix platforms.
  const [[platform]] = packageTargets[target];
  const unset = missingSettings(platform, environment);
  if (unset.length > 0) throw new Error(unset.join('\n'));
  const application = await makeApplication(context, environment);
  for (const [platform, arch] of packageTargets[target]) await packOne(context, environment, platform, arch, application);
}

const outputOf = (root: string, environment: Environment, platform: string, arch: string) =>
  join(root, 'dist', `${environment}-${platform}-${arch}`);

async function checkTarget(root: string, platform: string, arch: string) {
  const target = `${platform}-${arch}`;
  const bin = join(root, 'bin', target);
  const suffix = platform === 'win32' ? '.exe' : '';
  // The engine file is demanded here only if the manifest pins one for the target; `zaruEngine`
  // then verifies it in either case.
  if (engineManifest(root).artifacts[target]) requireProgram(join(bin, `zaru${suffix}`), platform);
  await zaruEngine('verify', target, { sourceRoot: root });
  // `lipo -archs` prints the processors separated by spaces. For `x86_64 arm64` the split gives
  // both names, so a universal engine passes for either processor.
  if (
    platform === 'darwin' &&
    !runTool('无法识别引擎的架构', 'lipo', ['-archs', join(bin, 'zaru')])
      .split(/\s+/)
      .includes(machineName(arch))
  )
    throw new Error(`引擎架构不匹配：${target}`);
  await preparePythonRuntime(platform, arch, { sourceRoot: root });
  // Preparing may yield no portable Python for a target, so the stamp file decides which form to
  // check: the portable runtime or the separately built runner.
  if (existsSync(join(bin, 'python-runtime/.qiwu-python-runtime.json'))) assertPythonRuntime(bin, platform, arch, root);
  else requireProgram(join(bin, `workflow-python-runner${suffix}`), platform);
}

async function packOne({ root, unpacked }: Context, environment: Environment, platform: string, arch: string, application: string) {
  // Loaded here rather than at the top, so the commands that only prepare a component don't load
  // the packager.
  const { Arch, build, Platform } = await import('electron-builder');
  const output = outputOf(root, environment, platform, arch);
  const electronDist = process.env.QIWU_ELECTRON_DIST;
  const config: Configuration = packagerConfig({ root, environment, platform, arch, application, output, electronDist });
  const system = { darwin: Platform.MAC, win32: Platform.WINDOWS, linux: Platform.LINUX }[platform]!;
  // With `null` the target comes from `config`, such as `dmg` or `nsis`; `dir` overrides it and
  // stops at the unpacked folder.
  await build({
    projectDir: root,
    targets: system.createTarget(unpacked ? 'dir' : null, Arch[arch as 'x64' | 'arm64']),
    config,
    publish: 'never',
  });
  // The check throws on a bad package, so no installer path is printed for one.
  checkPackage(output, platform, arch, environment);
  for (const name of readdirSync(output).filter(entry => /\.(dmg|exe|AppImage)$/.test(entry))) console.log(`安装包：${join(output, name)}`);
}
