/*
 * Checks that the runtimes bundled with the desktop application are complete, before packaging in
 * the development tree and afterwards in the package's resources. Both checks look for a portable
 * Python runtime first and expect the frozen programs only where there is none. Missing or
 * mismatched parts throw an error, which stops the caller. Where the target can run on this
 * computer, the mouse and keyboard library is also loaded in a child process, because an existing
 * file may still lack what it needs to load.
 */
import { execFile, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { runtimeFiles } from '../../src/engine';
import { sha256 } from './pins';
import { assertPythonRuntime } from './pythonRuntime';

const library = '@nut-tree-fork/nut-js';
const nativeModule = (platform: string) => `@nut-tree-fork/libnut-${platform}/build/Release/libnut.node`;
/**
 * Used for the frozen programs too: `workflow-python-runner` becomes `workflow-python-runner.exe`
 * on win32 and keeps its name elsewhere.
 */
const suffix = (platform: string) => (platform === 'win32' ? '.exe' : '');
const frozenPrograms = (platform: string) =>
  ['workflow-python-runner', 'scrapling-sidecar-runtime/scrapling-sidecar'].map(name => name + suffix(platform));

/** Identifies the sources that the frozen scrape program was built from. */
export const sidecarSourceHash = (root: string) =>
  sha256(...['scrapling_sidecar.py', 'requirements.txt'].map(name => readFileSync(join(root, 'sidecar', name))));

/** Throws unless the development tree has what the target's package needs. */
export function assertDesktopRuntimes(root: string, platform: string, arch: string) {
  const target = `${platform}-${arch}`;
  const bin = join(root, 'bin', target);
  const isPortable = existsSync(join(bin, 'python-runtime'));
  for (const file of [`zaru${suffix(platform)}`, ...(isPortable ? [] : frozenPrograms(platform))])
    if (!existsSync(join(bin, file))) throw new Error(`缺少内置组件 ${target}/${file}；请在目标平台构建 sidecar 后再打包`);

  if (isPortable) assertPythonRuntime(bin, platform, arch, root);
  else {
    // The stamp ties the frozen program to its sources: a change to `scrapling_sidecar.py` or
    // `requirements.txt` alters the hash, and packaging stops until the stamp matches again. A
    // missing stamp counts as a mismatch.
    const stamp = join(bin, 'scrapling-sidecar-runtime/.qiwu-source-sha256');
    if (!existsSync(stamp) || readFileSync(stamp, 'utf8').trim() !== sidecarSourceHash(root))
      throw new Error('采集组件与源码不一致，请运行 sidecar/build-sidecar.sh 后再打包');
  }
  assertInputLibrary(root, platform, arch);
}

/** Checks that the mouse and keyboard library has the target's native module. */
export function assertInputLibrary(root: string, platform: string, arch: string) {
  const native = join(root, 'node_modules', nativeModule(platform));
  if (!existsSync(native)) throw new Error(`缺少 ${platform} 的鼠标键盘原生组件 ${nativeModule(platform)}；请完整地重新安装依赖后再打包`);
  // A native module loads only on its own platform and architecture, so for other targets the
  // file's existence has to do.
  if (platform === process.platform && arch === process.arch) {
    // The explicit exit ends the child even if the library leaves something running; a failing
    // `require` throws first and gives a non-zero status.
    const load = `require(${JSON.stringify(library)}); process.exit(0)`;
    const { error, status, stderr } = spawnSync(process.execPath, ['-e', load], { cwd: root, encoding: 'utf8', timeout: 15_000 });
    if (error || status !== 0) throw new Error(`鼠标键盘组件的运行依赖不完整：${error?.message ?? stderr}`);
  }
  if (platform === 'darwin' && process.platform === 'darwin') {
    const { status, stdout } = spawnSync('/usr/bin/lipo', ['-archs', native], { encoding: 'utf8' });
    // `lipo` prints the architectures separated by spaces, such as `x86_64 arm64`, so a universal
    // file passes for either target. Comparing whole words after translating `x64` to `x86_64`
    // avoids partial matches.
    if (status !== 0 || !stdout.split(/\s+/).includes(machineName(arch))) throw new Error(`鼠标键盘组件架构不匹配：${arch}`);
  }
}
/** The name of an architecture in macOS's tools. */
export const machineName = (arch: string) => (arch === 'x64' ? 'x86_64' : arch);

/** Throws unless a package's resources hold every runtime. The engine is checked by the packaging run. */
export function assertPackagedRuntimes(resources: string, platform: string, arch = 'x64') {
  const bin = join(resources, 'bin');
  const isPortable = existsSync(join(bin, 'python-runtime'));
  if (isPortable) assertPythonRuntime(bin, platform, arch);
  const { node, npm } = runtimeFiles('node-runtime', platform);
  const git = platform === 'win32' ? 'git-runtime/cmd/git.exe' : 'git-runtime/bin/git';
  for (const file of [node, npm, git, ...(isPortable ? [] : frozenPrograms(platform))])
    if (!existsSync(join(bin, file))) throw new Error(`安装包缺少内置组件：${file}`);

  // The native file must lie outside the archive, in its unpacked companion folder or in a plain
  // `app` folder. With neither, the list stays empty and the check below throws.
  const outside = ['app.asar.unpacked', 'app'].map(name => join(resources, name)).find(folder => existsSync(folder));
  const files = outside ? (readdirSync(outside, { recursive: true }) as string[]) : [];
  // Comparing only the end of the path accepts any parent folder, and the backslashes of Windows
  // paths are turned round first.
  if (!files.some(file => file.replaceAll('\\', '/').endsWith(nativeModule(platform))))
    throw new Error('安装包缺少解包后的鼠标键盘原生组件');
}

/** Loads the packaged library for mouse and keyboard with a copy of the desktop runtime. */
export function verifyPackagedNativeModule(resources: string, executable: string): Promise<void> {
  const application = ['app.asar', 'app'].map(name => join(resources, name)).find(path => existsSync(path)) ?? resources;
  const load = `require(${JSON.stringify(join(application, 'node_modules', library))}); process.exit(0)`;
  return new Promise((done, fail) => {
    // This variable makes the Electron executable behave as plain Node, so `-e` works and
    // `require` can also read inside `app.asar`.
    const env = { ...process.env, ELECTRON_RUN_AS_NODE: '1' };
    execFile(executable, ['-e', load], { env, timeout: 30_000 }, (error, _stdout, stderr) =>
      error ? fail(new Error(`安装包鼠标键盘组件加载失败：${stderr || error.message}`)) : done(),
    );
  });
}
