/*
 * Builds one portable Python per target under `bin/<target>/python-runtime`, checks it and
 * test-runs it. A build gets the pinned archives through a cache keyed by checksum, unpacks them
 * into a staging folder, adds the two scripts and a manifest, and then moves the result into
 * place. The manifest links the steps: the build writes it last, and the checks read the target,
 * the source hash and the file list back from it. A runtime that still passes the check is
 * returned without a download.
 */
import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { portablePythonLaunch } from '../../src/engine';
import { zipEntries } from '../../src/zipEntries';
import { type Artifact, type PythonTarget, pinFiles, pythonLock, requirePin, sha256 } from './pins';
import { download, extractTar, type Fetch, inTemporaryFolder, isInside, type PreparationOptions, writeEntry } from './unpack';

const manifestName = '.qiwu-python-runtime.json';
const scripts = ['scrapling_sidecar.py', 'workflow_python_runner.py'];
const sources = [...scripts, 'requirements.txt'];
/**
 * The file type sits in the top bits of a Unix mode: 0o120777 & 0o170000 gives 0o120000, a
 * symbolic link, while 0o100644 gives 0o100000, a regular file.
 */
const linkMode = 0o120000;
const typeMask = 0o170000;

const lockEntry = (root: string, target: string): PythonTarget | undefined => pythonLock(root).targets[target];

/** Changes with the pins and with the sources of the two Python programs. */
function runtimeHash(root: string, target: string): string {
  // The target needs a lock entry: without one JSON.stringify returns undefined, which the hash
  // refuses with a TypeError.
  return sha256(JSON.stringify(lockEntry(root, target)), ...sources.map(name => readFileSync(join(root, 'sidecar', name))));
}

/** The path of a download's verified copy, which all targets share. */
export async function artifact(item: Artifact, cache: string, fetcher: Fetch): Promise<string> {
  const path = join(cache, item.sha256);
  // A cached copy is hashed again before use, so a truncated or altered one is downloaded anew and
  // overwritten.
  if (existsSync(path) && sha256(readFileSync(path)) === item.sha256) return path;
  const content = await download(fetcher, item.url, 600, `Python 组件下载失败：${item.name} `);
  if (sha256(content) !== item.sha256) throw new Error(`Python 组件校验失败：${item.name}`);
  writeFileSync(path, content);
  return path;
}

/** Unpacks one wheel. Its data directories go below `prefix`. */
export function installWheel(archive: string, site: string, prefix = site, platform: string = process.platform) {
  for (const entry of zipEntries(readFileSync(archive))) {
    const name = entry.name.toString();
    if (name.endsWith('/')) continue;
    // `foo-1.0.data/scripts/run` splits into `foo-1.0`, `scripts` and `run`, and on Linux lands in
    // `bin/run` below the prefix. A name outside a data directory doesn't match, so all three stay
    // undefined and the file keeps its full name below `site`.
    const [, distribution, key, rest] = /^([^/]+)\.data\/([^/]+)\/(.+)$/s.exec(name) ?? [];
    const places: Record<string, string> = {
      purelib: site,
      platlib: site,
      headers: join(prefix, 'include', distribution ?? ''),
      data: prefix,
      scripts: join(prefix, platform === 'win32' ? 'Scripts' : 'bin'),
    };
    // An own-property test, because a key such as `constructor` would otherwise find a value on
    // the object's prototype.
    if (key && !Object.hasOwn(places, key)) throw new Error(`不支持的 wheel 数据布局：${name}`);
    const folder = key ? places[key] : site;
    const path = resolve(folder, rest ?? name);
    const isLink = (entry.mode & typeMask) === linkMode;
    // Checked before the entry is written: `../x` resolves outside its folder, and a backslash
    // separates folders on Windows but not elsewhere.
    if (name.includes('\\') || !isInside(folder, path) || isLink) throw new Error(`非法 wheel 路径：${name}`);
    writeEntry(path, entry.content(), entry.mode);
  }
}

/** Brings the target's portable Python up to date and returns its folder; null for targets that have none. */
export async function preparePythonRuntime(
  platform: string,
  arch: string,
  { sourceRoot, fetch = globalThis.fetch, cache = join(sourceRoot, '.runtime-downloads') }: PreparationOptions & { cache?: string },
): Promise<string | null> {
  const target = `${platform}-${arch}`;
  const entry = lockEntry(sourceRoot, target);
  if (!entry) return null;
  const bin = join(sourceRoot, 'bin', target);
  const runtime = join(bin, 'python-runtime');
  try {
    assertPythonRuntime(bin, platform, arch, sourceRoot);
    return runtime;
  } catch {
    // missing or stale: it is built below
  }
  for (const item of [entry.python, ...entry.wheels]) requirePin(`${target} 的 Python 组件 ${item.name}`, item, pinFiles.python);

  mkdirSync(cache, { recursive: true });
  mkdirSync(bin, { recursive: true });
  // Staging lies inside `bin`, so that the final rename stays on one file system.
  await inTemporaryFolder(
    '.python-runtime-',
    async staging => {
      console.log(`准备 Python ${pythonLock(sourceRoot).pythonVersion}（${target}）`);
      extractTar(await artifact(entry.python, cache, fetch), staging, 'Python 解压失败：');
      const python = join(staging, 'python');
      // Outside Windows the path contains the minor version, so it must change together with a
      // lock that moves away from Python 3.11.
      const site = join(python, platform === 'win32' ? 'Lib/site-packages' : 'lib/python3.11/site-packages');
      for (const wheel of entry.wheels) installWheel(await artifact(wheel, cache, fetch), site, python, platform);
      for (const script of scripts) copyFileSync(join(sourceRoot, 'sidecar', script), join(staging, script));
      // Listed before the manifest exists, so the manifest doesn't list itself. Folders and
      // dangling links are left out.
      const files = (readdirSync(staging, { recursive: true }) as string[]).filter(file => isFile(join(staging, file)));
      writeFileSync(join(staging, manifestName), JSON.stringify({ target, sourceHash: runtimeHash(sourceRoot, target), files }, null, 2));
      swap(runtime, staging);
    },
    bin,
  );
  assertPythonRuntime(bin, platform, arch, sourceRoot);
  return runtime;
}

/**
 * Needs `staging` on the same file system as `runtime`. The old folder steps aside first, since a
 * rename can't replace a folder that has content; if the second rename fails, it is moved back.
 */
function swap(runtime: string, staging: string) {
  const previous = `${staging}-previous`;
  const isThere = existsSync(runtime);
  if (isThere) renameSync(runtime, previous);
  try {
    renameSync(staging, runtime);
  } catch (error) {
    if (isThere) renameSync(previous, runtime);
    throw error;
  }
  rmSync(previous, { recursive: true, force: true });
}

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

/** Throws unless the folder's portable Python is complete and built for the target; with `sourceRoot`, also from the current sources. */
export function assertPythonRuntime(bin: string, platform: string, arch: string, sourceRoot?: string) {
  const root = join(bin, 'python-runtime');
  const { target, sourceHash, files } = JSON.parse(readFileSync(join(root, manifestName), 'utf8'));
  const wanted = `${platform}-${arch}`;
  if (target !== wanted || (sourceRoot && sourceHash !== runtimeHash(sourceRoot, wanted)))
    throw new Error('Python 组件版本或架构不一致，请重新准备运行环境');
  // An empty list would let the loop below pass without testing a file.
  if (!Array.isArray(files) || files.length === 0) throw new Error('Python 组件清单为空');
  for (const file of files) {
    const path = resolve(root, String(file));
    if (!isInside(root, path) || !existsSync(path)) throw new Error(`Python 组件缺失文件：${file}`);
  }
  for (const kind of ['workflow', 'scrape'] as const) portablePythonLaunch(bin, kind, platform);
}

const probes = [
  {
    kind: 'workflow',
    request: { code: 'result = input["value"] + 1', input: { value: 41 } },
    isGood: (reply: Reply) => reply.ok === true && reply.result === 42,
  },
  {
    kind: 'scrape',
    request: { payload: { action: 'health' } },
    isGood: (reply: Reply) => reply.ok === true && reply.data?.ready === true,
  },
] as const;
interface Reply {
  ok?: boolean;
  result?: unknown;
  data?: { ready?: boolean };
}

/** Runs both programs of a portable Python, if this computer can execute them. */
export function checkPythonRuntime(bin: string): { executed: boolean } {
  const { target } = JSON.parse(readFileSync(join(bin, 'python-runtime', manifestName), 'utf8')) as { target: string };
  const [platform, arch] = target.split('-');
  assertPythonRuntime(bin, platform, arch);
  // An Apple silicon Mac can run `darwin-x64` through Rosetta. For other foreign targets the check
  // ends with the file list.
  const translated = target === 'darwin-x64' && process.arch === 'arm64';
  if (platform !== process.platform || (arch !== process.arch && !translated)) {
    console.log(`PASS ${target}: 资源清单完整；当前主机不能执行，仍需目标平台实测`);
    return { executed: false };
  }
  const path = platform === 'win32' ? join(process.env.SystemRoot ?? 'C:\\Windows', 'System32') : '/usr/bin:/bin';
  const env = { ...process.env, PATH: path, PYTHONPATH: '', PYTHONHOME: '' };
  for (const { kind, request, isGood } of probes) {
    const { cmd, args } = portablePythonLaunch(bin, kind, platform)!;
    const run = spawnSync(cmd, args, { input: JSON.stringify(request), env, encoding: 'utf8', timeout: 60_000 });
    // A run of more than 60 seconds sets `run.error`, so a hang is reported like a failed start.
    if (run.error || run.status !== 0) throw new Error(`${kind} 运行失败：${run.error?.message || run.stderr || run.stdout}`);
    if (!isGood(readReply(run.stdout))) throw new Error(`${kind} 结果无效：${run.stdout}`);
  }
  console.log(`PASS ${target}: Python 工作流结果 42，采集依赖真实导入通过`);
  return { executed: true };
}

function readReply(output: string): Reply {
  try {
    // The text `null` is valid JSON; the fallback keeps `isGood` from reading properties of null.
    return JSON.parse(output.trim()) ?? {};
  } catch {
    return {}; // not a valid reply
  }
}
