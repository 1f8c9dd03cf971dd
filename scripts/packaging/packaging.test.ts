/*
 * Tests the preparation, packing and checking of the bundled components without a network. Each
 * test works in its own temporary `root`, which stands for the project folder; small archives are
 * made on the spot, pinned by their real checksums and served by a fake `fetch`. Most tests first
 * try the failures and confirm that nothing was left behind or replaced, then let the same call
 * succeed. A few use the repository's own pins, lock and settings to catch mistakes in those
 * files.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { type Zippable, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { assertDesktopRuntimes, assertPackagedRuntimes, sidecarSourceHash } from './desktopRuntimes';
import { prepareGitRuntime } from './gitRuntime';
import { afterPackMacIdentity, setBuildEnv } from './hooks';
import { archiveSpec, prepareNodeRuntime, verifyArchive } from './nodeRuntime';
import { checkPackage, type RunTool } from './packageChecks';
import { packagerConfig } from './packager';
import { pinFiles, pythonLock, runtimePins, sha256 } from './pins';
import { artifact, assertPythonRuntime, checkPythonRuntime, installWheel, preparePythonRuntime } from './pythonRuntime';
import { missingFor } from './targets';
import { zaruEngine } from './zaruEngine';

const repository = join(import.meta.dirname, '../..');
let root: string;
beforeEach(() => {
  // The temporary folder may be reached through a symbolic link, as on macOS; resolving it lets
  // returned paths be compared exactly with ones built from `root`.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'packaging-')));
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // Every project has these sources. Each contains its own name, so changing one later gives a
  // different source hash.
  for (const name of ['scrapling_sidecar.py', 'workflow_python_runner.py', 'requirements.txt']) put(`sidecar/${name}`, name);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

/**
 * Writes a file below `root`, creating its folders, and returns its full path. The mode is set
 * separately because the one given to a write is reduced by the process mask and ignored for a
 * file that already exists.
 */
function put(path: string, content: string | Uint8Array = 'x', mode = 0o644) {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  chmodSync(file, mode);
  return file;
}
const read = (path: string) => readFileSync(join(root, path), 'utf8');
/**
 * A missing folder reads as an empty list, so `[]` also proves that a folder was never created.
 */
const list = (path: string) => (existsSync(join(root, path)) ? readdirSync(join(root, path)).sort() : []);
/**
 * Builds a new `Response` for each call, because a response body can be read only once.
 */
const answers = (content: string | Uint8Array, status = 200) => vi.fn(async () => new Response(content as BodyInit, { status }));

/** A tar archive of these files; each contains its own name. */
function tar(...files: string[]): Buffer {
  const folder = join(root, 'to-pack');
  for (const file of files) put(`to-pack/${file}`, file);
  const packed = execFileSync('tar', ['-cz', '-C', folder, '.']);
  // Removed so that the next archive doesn't contain these files as well and listings of `root`
  // stay free of them.
  rmSync(folder, { recursive: true });
  return packed;
}
/** Pins one runtime's target to this content. */
function pin(runtime: 'node' | 'git', target: string, content: Uint8Array) {
  // Starts from the repository's real pins, so versions and the other targets stay as they are;
  // only the download address and this one checksum change.
  const pins = runtimePins(repository);
  pins[runtime] = { ...pins[runtime], downloads: 'https://host/releases', sha256: { ...pins[runtime].sha256, [target]: sha256(content) } };
  put(pinFiles.runtimes, JSON.stringify(pins));
}

test('missing settings are listed, and nothing is downloaded for them', async () => {
  // Used as the `JSON.stringify` replacer: it blanks every `url` and `downloads` value and
  // everything that looks like a SHA-256. Nested objects match neither pattern and are passed
  // through, so the files keep their structure.
  const unset = (name: string, value: unknown) => (/^(url|downloads)$/.test(name) || /^[0-9a-f]{64}$/.test(String(value)) ? '' : value);
  for (const file of Object.values(pinFiles)) put(file, JSON.stringify(JSON.parse(readFileSync(join(repository, file), 'utf8')), unset));
  // One `fetch` is shared by all the calls below, so a single check at the end covers them all.
  const fetch = answers('');
  const options = { sourceRoot: root, fetch };
  await expect(prepareNodeRuntime('linux', 'x64', options)).rejects.toThrow(
    'runtime-pins.json 中没有设置 linux-x64 的 Node.js 22.23.2 的下载地址和 SHA-256',
  );
  await expect(prepareGitRuntime('linux', 'x64', options)).rejects.toThrow('没有设置 linux-x64 的 Git v2.53.0-4 的');
  await expect(preparePythonRuntime('win32', 'x64', options)).rejects.toThrow('没有设置 win32-x64 的 Python 组件 cpython-3.11.16');
  await expect(zaruEngine('sync', 'darwin-x64', options)).rejects.toThrow('zaru-engine.json 中没有设置 darwin-x64 的 Zaru 1.0.24 的');
  // This target has no entry in the engine manifest, unlike the one above, whose entry is there
  // but blank; the two cases are reported differently.
  await expect(zaruEngine('verify', 'linux-x64', options)).rejects.toThrow('No pinned Zaru artifact for linux-x64');
  expect(fetch).not.toHaveBeenCalled();
  // The environment is passed in, so the result doesn't depend on the variables of the machine
  // that runs the test.
  const open = { QIWU_API_PROD: 'http://server' };
  expect(missingFor(root, 'darwin', 'arm64', 'prod', open)).toContain('QIWU_API_PROD 必须是 https 地址');
  expect(missingFor(root, 'darwin', 'arm64', 'prod', {})).toEqual(
    expect.arrayContaining(['没有设置环境变量 APPLE_ID', '缺少 bin/darwin-arm64/workflow-python-runner']),
  );
});

test('Node.js is downloaded once as its official archive, and verified', async () => {
  const name = 'node-v22.23.2-linux-x64';
  const content = tar(`${name}/bin/node`, `${name}/lib/node_modules/npm/bin/npm-cli.js`);
  // The pin must match before each success, since the checksum is compared with the bytes that
  // `fetch` serves.
  pin('node', 'linux-x64', content);
  const prepare = (fetch = answers(content)) => prepareNodeRuntime('linux', 'x64', { sourceRoot: root, fetch });
  await expect(prepare(answers('', 503))).rejects.toThrow('下载内置 Node.js 失败：HTTP 503');
  await expect(prepare(answers('corrupt'))).rejects.toThrow('内置 Node.js 下载校验失败，已停止打包');
  // Neither a failed request nor a corrupt archive may create the target folder, not even an empty
  // one.
  expect(list('bin')).toEqual([]);

  const fetch = answers(content);
  expect(await prepare(fetch)).toBe(join(root, 'bin/linux-x64/node-runtime'));
  expect(fetch).toHaveBeenCalledWith(`https://host/releases/v22.23.2/${name}.tar.gz`, expect.anything());
  expect(JSON.parse(read('bin/linux-x64/node-runtime/.qiwu-node-runtime.json'))).toEqual({ version: '22.23.2', checksum: sha256(content) });
  // The second call finds a matching stamp and complete files, so the count stays at one.
  await prepare(fetch);
  expect(fetch).toHaveBeenCalledTimes(1);
  expect(() => archiveSpec(root, 'darwin', 'ia32')).toThrow('不支持的 Node.js 打包目标：darwin-ia32');
  expect(() => verifyArchive(Buffer.from('corrupt'), sha256(content))).toThrow('下载校验失败');
});

test('an archive for Windows writes nothing outside its folder', async () => {
  const name = 'node-v22.23.2-win-x64';
  const files = { [`${name}/node.exe`]: Buffer.from('node'), [`${name}/node_modules/npm/bin/npm-cli.js`]: Buffer.from('npm') };
  // The archive also holds a complete runtime and its checksum is pinned, so the path check is the
  // only thing left to refuse it.
  const escaping = zipSync({ ...files, '../../escape.txt': Buffer.from('x') });
  pin('node', 'win32-x64', escaping);
  await expect(prepareNodeRuntime('win32', 'x64', { sourceRoot: root, fetch: answers(escaping) })).rejects.toThrow(
    'Node.js 压缩包包含非法路径',
  );
  const content = zipSync(files);
  pin('node', 'win32-x64', content);
  await prepareNodeRuntime('win32', 'x64', { sourceRoot: root, fetch: answers(content) });
  expect(read('bin/win32-x64/node-runtime/node.exe')).toBe('node');
});

test('Git replaces an older copy only when it is complete', async () => {
  // This older copy has no stamp, so it counts as out of date and each call below tries to replace
  // it.
  put('bin/linux-x64/git-runtime/bin/git', 'old');
  // Pins `content` while `fetch` may serve something else, which is how a checksum failure is
  // produced.
  const prepare = (content: Uint8Array, fetch = answers(content)) => {
    pin('git', 'linux-x64', content);
    return prepareGitRuntime('linux', 'x64', { sourceRoot: root, fetch });
  };
  // The checksum fits here, but the archive has no Git program in it, so the structure check must
  // be what fails.
  await expect(prepare(tar('readme'))).rejects.toThrow('Git 发行包结构不完整');
  await expect(prepare(tar('bin/git'), answers('other'))).rejects.toThrow('Git 下载校验失败');
  expect(read('bin/linux-x64/git-runtime/bin/git')).toBe('old');
  const content = tar('bin/git');
  await prepare(content);
  // Packed files contain their own path, so reading `bin/git` shows that the old text is gone. The
  // stamp holds the bare checksum.
  expect([read('bin/linux-x64/git-runtime/bin/git'), read('bin/linux-x64/git-runtime/.qiwu-git-version')]).toEqual([
    'bin/git',
    sha256(content),
  ]);
  const unused = answers('');
  // The stamp now matches, so this call must finish without its `fetch`.
  await prepare(content, unused);
  expect(unused).not.toHaveBeenCalled();
});

test('the engine is replaced only by a download that matches its checksum', async () => {
  const engine = Buffer.from('engine');
  // The checksum is that of the engine itself, not of the compressed download. It is therefore
  // compared after unpacking `zaru.gz`, while `zaru.exe` is served and compared as it is.
  const pinned = { url: 'https://host/zaru.gz', sha256: sha256(engine) };
  const artifacts = {
    'darwin-x64': { file: 'zaru', ...pinned },
    'win32-x64': { file: 'zaru.exe', ...pinned, url: 'https://host/zaru.exe' },
  };
  put('zaru-engine.json', JSON.stringify({ version: '1.0.24', revision: 'r', artifacts }));
  put('bin/darwin-x64/zaru', 'old');
  const run = (mode: string, target: string, fetch = answers('')) => zaruEngine(mode, target, { sourceRoot: root, fetch });
  await expect(run('verify', 'darwin-x64')).rejects.toThrow('SHA-256 does not match Zaru 1.0.24');
  // Twelve bytes are not a whole gzip stream, so unpacking fails before any checksum can be
  // compared. The message comes from the decompressor, so none is expected here.
  await expect(run('sync', 'darwin-x64', answers(gzipSync(engine).subarray(0, 12)))).rejects.toThrow();
  await expect(run('sync', 'darwin-x64', answers(gzipSync('another')))).rejects.toThrow('does not match');
  // The folder holds only the old engine, so the failed attempts left no partial file beside it.
  expect([list('bin/darwin-x64'), read('bin/darwin-x64/zaru')]).toEqual([['zaru'], 'old']);

  await run('sync', 'darwin-x64', answers(gzipSync(engine)));
  await run('sync', 'win32-x64', answers(engine));
  await run('verify', 'win32-x64');
  expect([read('bin/darwin-x64/zaru'), read('bin/win32-x64/zaru.exe')]).toEqual(['engine', 'engine']);
  // The old file was written without execute permission, so the replacement must set the mode
  // itself.
  expect(statSync(join(root, 'bin/darwin-x64/zaru')).mode & 0o777).toBe(0o755);
  await expect(run('install', 'win32-x64')).rejects.toThrow('[verify|sync]');
});

/**
 * Zip archives made on Unix, marked by `os: 3`, keep the file mode in the upper 16 bits of the
 * attributes. Multiplying avoids `<< 16`, which works on signed 32-bit numbers: `0o100755` times
 * 65536 is 2179792896, which a shift would turn negative.
 */
const wheel = (entries: Record<string, [mode: number, text: string]>) =>
  zipSync(
    Object.fromEntries(
      Object.entries(entries).map(([name, [mode, text]]) => [name, [Buffer.from(text), { os: 3, attrs: mode * 65536 }]]),
    ) as Zippable,
  );

test('a wheel is unpacked only inside its target folders', () => {
  const install = (entries: Parameters<typeof wheel>[0]) =>
    installWheel(put('a.whl', wheel(entries)), join(root, 'python/site'), join(root, 'python'), 'linux');
  install({
    'patchright/driver/node': [0o100755, 'run'],
    'greenlet-1.data/headers/greenlet.h': [0o100644, 'h'],
    'greenlet-1.data/scripts/tool': [0o100644, 's'],
  });
  // Only the execute bits are tested, because the wheel's mode has to survive but the remaining
  // bits aren't the point.
  expect(statSync(join(root, 'python/site/patchright/driver/node')).mode & 0o111).not.toBe(0);
  // The part before `.data` names the folder for headers, giving `include/greenlet-1`, while
  // scripts go straight to `bin`.
  expect([read('python/include/greenlet-1/greenlet.h'), read('python/bin/tool')]).toEqual(['h', 's']);
  // These names climb out directly, climb out through a data folder, use a backslash, which
  // Windows reads as a separator, or are harmless but marked as a symbolic link by the type bits
  // `0o120000`.
  for (const [name, mode] of [
    ['../escape.py', 0o100644],
    ['a-1.data/data/../../../escape.py', 0o100644],
    ['a\\b.py', 0o100644],
    ['link', 0o120777],
  ] as const)
    expect(() => install({ [name]: [mode, '/etc'] }), name).toThrow(`非法 wheel 路径：${name}`);
  expect(() => install({ 'a-1.data/other/x': [0o100644, ''] })).toThrow('不支持的 wheel 数据布局：a-1.data/other/x');
  // Only the wheel itself and the folders that the test expects are present at the top of `root`.
  expect(list('.')).toEqual(['a.whl', 'python', 'sidecar']);
});

test('a component is fetched once for all builds', async () => {
  mkdirSync(join(root, 'cache'));
  const item = { name: 'a.whl', url: 'https://host/a.whl', sha256: sha256('right') };
  const get = (fetch: Parameters<typeof artifact>[2]) => artifact(item, join(root, 'cache'), fetch);
  await expect(get(answers('', 503))).rejects.toThrow('Python 组件下载失败：a.whl HTTP 503');
  await expect(get(answers('wrong'))).rejects.toThrow('Python 组件校验失败：a.whl');
  // A failed or wrong download must not stay in the cache, or later builds would take it for the
  // component.
  expect(list('cache')).toEqual([]);
  const path = await get(answers('right'));
  // This `fetch` would make the call fail with a 503 if it were used, so getting the same path
  // back proves that the cache answered.
  expect(await get(answers('', 503))).toBe(path);
});

/** A lock file whose single target has an interpreter and one wheel; `served` holds both by address. */
function lockPython(target: string, interpreter: Buffer) {
  const packed = wheel({ 'six.py': [0o100644, 'six'] });
  const served: Record<string, Uint8Array> = { 'https://host/python': interpreter, 'https://host/six': packed };
  const [python, six] = Object.entries(served).map(([url, content]) => ({ name: url.slice(13), url, sha256: sha256(content) }));
  put(pinFiles.python, JSON.stringify({ pythonVersion: '3.11.16', release: 'r', targets: { [target]: { python, wheels: [six] } } }));
  // Being a mock, it also lets a test count the requests.
  return vi.fn(async (url: string) => new Response(served[url] as BodyInit));
}

test('the portable Python is built beside the old one and replaces it when complete', async () => {
  const fetch = lockPython('win32-x64', tar('python/python.exe'));
  // There is no stamp beside this file, so the folder is treated as an older runtime to be
  // replaced.
  put('bin/win32-x64/python-runtime/existing.txt', 'old');
  const prepare = (given: Parameters<typeof artifact>[2] = fetch) =>
    preparePythonRuntime('win32', 'x64', { sourceRoot: root, fetch: given });
  await expect(prepare(answers('', 503))).rejects.toThrow('Python 组件下载失败');
  // The listing shows that the new runtime, which is built beside the old one, was cleaned up
  // after the failure.
  expect([list('bin/win32-x64'), read('bin/win32-x64/python-runtime/existing.txt')]).toEqual([['python-runtime'], 'old']);

  const runtime = join(root, 'bin/win32-x64/python-runtime');
  expect(await prepare()).toBe(runtime);
  // After success the old copy and the build folder must both be gone.
  expect(list('bin/win32-x64')).toEqual(['python-runtime']);
  const { files } = JSON.parse(readFileSync(join(runtime, '.qiwu-python-runtime.json'), 'utf8'));
  // The stamp records the files relative to the runtime folder. Sorting makes the comparison
  // independent of the order in which they were recorded.
  expect(files.sort()).toEqual([
    'python/Lib/site-packages/six.py',
    'python/python.exe',
    'scrapling_sidecar.py',
    'workflow_python_runner.py',
  ]);
  // The successful call above used `fetch`, so its count is cleared before checking that a current
  // runtime needs none.
  fetch.mockClear();
  await prepare();
  expect(fetch).not.toHaveBeenCalled();
  expect(checkPythonRuntime(dirname(runtime))).toEqual({ executed: false });

  // Returns a function because `toThrow` has to make the call itself. The project folder is
  // optional; the sources are compared only when it is given.
  const check = (arch: string, source?: string) => () => assertPythonRuntime(dirname(runtime), 'win32', arch, source);
  expect(check('arm64')).toThrow('Python 组件版本或架构不一致');
  put('sidecar/requirements.txt', 'changed');
  expect(check('x64', root)).toThrow('Python 组件版本或架构不一致');
  // The sources still differ from the stamp at this point, but without a project folder that isn't
  // noticed, so the missing file is what gets reported.
  rmSync(join(runtime, 'python/Lib/site-packages/six.py'));
  expect(check('x64')).toThrow('Python 组件缺失文件：python/Lib/site-packages/six.py');
  // The lock has no entry for this target, which is answered with `null` rather than an error;
  // callers then fall back to the separately built programs.
  expect(await preparePythonRuntime('linux', 'arm64', { sourceRoot: root })).toBeNull();
});

test('both Python programs are really run where that is possible', () => {
  // The stamp must name the current machine's own target, otherwise the programs would be checked
  // without being run.
  const target = `${process.platform}-${process.arch}`;
  const program = (reply: string) => `import json, sys\nasked = json.load(sys.stdin)\nprint(json.dumps(${reply}))`;
  // Runs the code in the request with its `input` in scope and returns the variable `result`, so
  // the check can see that code was really executed.
  const workflow =
    'scope = {"input": asked["input"]}\nexec(asked["code"], scope)\nprint(json.dumps({"ok": True, "result": scope["result"]}))';
  put('bin/python-runtime/workflow_python_runner.py', `import json, sys\nasked = json.load(sys.stdin)\n${workflow}`);
  put('bin/python-runtime/scrapling_sidecar.py', program('{"ok": True, "data": {"ready": asked["payload"]["action"] == "health"}}'));
  mkdirSync(join(root, 'bin/python-runtime/python/bin'), { recursive: true });
  // The machine's own `python3` is linked under the name that the runtime expects, so the test
  // needs no particular Python version.
  symlinkSync(
    execFileSync('sh', ['-c', 'command -v python3'], { encoding: 'utf8' }).trim(),
    join(root, 'bin/python-runtime/python/bin/python3.11'),
  );
  put('bin/python-runtime/.qiwu-python-runtime.json', JSON.stringify({ target, sourceHash: '', files: ['scrapling_sidecar.py'] }));
  expect(checkPythonRuntime(join(root, 'bin'))).toEqual({ executed: true });
  put('bin/python-runtime/scrapling_sidecar.py', program('{"ok": False}'));
  // Python's `False` is printed as JSON `false` with a space after the colon, and the message must
  // quote that answer unchanged.
  expect(() => checkPythonRuntime(join(root, 'bin'))).toThrow('scrape 结果无效：{"ok": false}');
});

test('a package is refused while a component is missing or out of date', async () => {
  // A link is enough to provide the installed modules, and the cleanup removes only the link, not
  // what it points to.
  symlinkSync(join(repository, 'node_modules'), join(root, 'node_modules'));
  const check = () => assertDesktopRuntimes(root, 'win32', 'x64');
  // A missing component is reported by its path, before any comparison with the sources.
  expect(check).toThrow('缺少内置组件 win32-x64/zaru.exe；请在目标平台构建 sidecar 后再打包');
  for (const file of ['zaru.exe', 'workflow-python-runner.exe', 'scrapling-sidecar-runtime/scrapling-sidecar.exe'])
    put(`bin/win32-x64/${file}`);
  put('bin/win32-x64/scrapling-sidecar-runtime/.qiwu-source-sha256', 'old');
  expect(check).toThrow('采集组件与源码不一致');
  // The line break shows that white space after the recorded hash is tolerated.
  put('bin/win32-x64/scrapling-sidecar-runtime/.qiwu-source-sha256', `${sidecarSourceHash(root)}\n`);
  expect(check).not.toThrow();
});

/** Writes the resources of a complete package. */
function putResources(folder: string, platform: 'darwin' | 'win32') {
  const windows = [
    'node-runtime/node.exe',
    'node-runtime/node_modules/npm/bin/npm-cli.js',
    'git-runtime/cmd/git.exe',
    'workflow-python-runner.exe',
    'scrapling-sidecar-runtime/scrapling-sidecar.exe',
  ];
  const mac = [
    'node-runtime/bin/node',
    'node-runtime/lib/node_modules/npm/bin/npm-cli.js',
    'git-runtime/bin/git',
    'workflow-python-runner',
    'scrapling-sidecar-runtime/scrapling-sidecar',
  ];
  for (const file of platform === 'win32' ? windows : mac) put(`${folder}/bin/${file}`);
  // The native module is placed below another package `a`, so the check has to find it at any such
  // depth and not just at the top of `node_modules`.
  put(`${folder}/app.asar.unpacked/node_modules/a/node_modules/@nut-tree-fork/libnut-${platform}/build/Release/libnut.node`);
}

test('after packing the runtimes are there, and every macOS bundle has the name that it shows', async () => {
  const packed = { appOutDir: root, arch: 1, packager: { appInfo: { productName: '栖梧AI' } } };
  // The names that the fake `plutil` reads from each helper bundle; the second helper has none.
  const names: Record<string, string> = { 'One Helper.app': '栖梧AI Helper', 'Two Helper.app': '' };
  // For `.../One Helper.app/Contents/Info.plist` the third part from the end is the bundle's
  // folder name, which is the key in `names`.
  const plutil = vi.fn((...args: string[]) => (args[0] === '-extract' ? names[args.at(-1)!.split('/').at(-3)!] : ''));
  const windows = () => afterPackMacIdentity({ ...packed, electronPlatformName: 'win32' }, { plutil });
  await expect(windows()).rejects.toThrow('安装包缺少内置组件：node-runtime/node.exe');
  putResources('resources', 'win32');
  await windows();
  // Only macOS bundles carry these names, so the Windows path must not start the tool at all.
  expect(plutil).not.toHaveBeenCalled();
  rmSync(join(root, 'resources/app.asar.unpacked'), { recursive: true });
  expect(() => assertPackagedRuntimes(join(root, 'resources'), 'win32')).toThrow('安装包缺少解包后的鼠标键盘原生组件');

  const mac = () => afterPackMacIdentity({ ...packed, electronPlatformName: 'darwin' }, { plutil });
  // So far `root` contains only Windows resources, so there is no bundle to find.
  await expect(mac()).rejects.toThrow('未找到 macOS 应用包');
  putResources('栖梧AI.app/Contents/Resources', 'darwin');
  for (const helper of Object.keys(names)) put(`栖梧AI.app/Contents/Frameworks/${helper}/Contents/Info.plist`);
  await mac();
  // In a `-replace` call the second argument is the key and the fourth the value; the third, the
  // value's type, is skipped.
  const written = plutil.mock.calls.filter(([action]) => action === '-replace').map(([, key, , value]) => `${key}=${value}`);
  // The application gets both names. The first helper keeps the name that was read from it, and
  // the second, without one, gets the product name.
  expect(written).toEqual(['CFBundleName=栖梧AI', 'CFBundleDisplayName=栖梧AI', 'CFBundleName=栖梧AI Helper', 'CFBundleName=栖梧AI']);
});

test('a macOS package is released only when it is built for its target, signed and accepted by the system', () => {
  const resources = 'mac-arm64/栖梧AI.app/Contents/Resources/bin';
  for (const file of ['zaru', 'workflow-python-runner', 'scrapling-sidecar-runtime/scrapling-sidecar'])
    put(`${resources}/${file}`, 'x', 0o755);
  // Writes an engine header of 32-bit words. More than two numbers mean a universal program,
  // written big-endian; one for a single processor is little-endian. An empty list leaves 64 zero
  // bytes, which is no program at all.
  const setEngine = (...numbers: number[]) => {
    const words = Buffer.alloc(64);
    for (const [at, number] of numbers.entries())
      if (numbers.length > 2) words.writeUInt32BE(number, 4 * at);
      else words.writeUInt32LE(number, 4 * at);
    writeFileSync(join(root, resources, 'zaru'), words);
  };
  const called: string[] = [];
  // Replaces the system's tools: it records the command with its first argument and fails for the
  // one named in `refused`.
  const run =
    (refused = ''): RunTool =>
    (failure, command, args) => {
      const name = [command, args[0]].join(' ');
      called.push(name);
      if (name === refused) throw new Error(failure);
      // The fifth argument of `attach` is the mount point. Creating the bundle there imitates a
      // mounted image, so the following steps find an application.
      if (name === 'hdiutil attach') mkdirSync(join(args[4], '栖梧AI.app'));
      return '';
    };
  const check = (tool: RunTool) => () => checkPackage(root, 'darwin', 'arm64', 'prod', tool);
  const [intel, apple] = [0x01000007, 0x0100000c];
  // The last header has the arm64 processor at byte 28, in its second entry, but a count of 1.
  // That entry must be ignored, so the engine is refused.
  for (const program of [[], [0xfeedfacf, intel], [0xcafebabe, 1, intel, 0, 0, 0, 0, apple]]) {
    setEngine(...program);
    expect(check(run())).toThrow('引擎不是 darwin-arm64 的程序');
  }
  // Raising the count to 2 makes the same second entry valid, so this header and the plain arm64
  // one are both accepted.
  for (const program of [
    [0xcafebabe, 2, intel, 0, 0, 0, 0, apple],
    [0xfeedfacf, apple],
  ]) {
    setEngine(...program);
    // An accepted engine shows itself by the check getting further, to the disk image that doesn't
    // exist yet.
    expect(check(run())).toThrow('没有找到磁盘映像');
  }
  put('栖梧AI-1.0.0-arm64.dmg');
  expect(check(run('xcrun stapler'))).toThrow('没有公证票据');
  // The image is detached even though a check in between failed.
  expect(called.at(-1)).toBe('hdiutil detach');
  // `called` is shared by all the runs above, so it is emptied before the full order is compared.
  called.length = 0;
  check(run())();
  const tools = ['codesign --verify', 'spctl --assess', 'xcrun stapler'];
  // The bundle in the output folder is verified first, then the image, then the mounted copy with
  // the same `codesign` call and the two release checks.
  expect(called).toEqual([tools[0], 'hdiutil verify', 'hdiutil attach', ...tools, 'hdiutil detach']);
  // The permission is withdrawn last, because otherwise this failure would hide all the later
  // ones.
  chmodSync(join(root, resources, 'workflow-python-runner'), 0o644);
  expect(check(run())).toThrow('程序不可执行');
});

test('the installed application is given its server address', () => {
  // Any name other than `prod` in these cases, and no name at all, gives the development setting,
  // so production has to be asked for explicitly.
  for (const [asked, env] of [
    ['prod', 'prod'],
    ['staging', 'dev'],
    [undefined, 'dev'],
  ] as const) {
    setBuildEnv(root, asked);
    expect(read('build-env.json')).toBe(`{"env":"${env}"}\n`);
  }
});

test('every file named in the packager’s settings exists', () => {
  // Only the paths in the settings are examined and nothing is built, so an empty folder will do
  // for the application and the output.
  const names = { environment: 'prod', platform: 'darwin', arch: 'arm64', application: root, output: root } as const;
  const { linux, win, mac } = packagerConfig({ root: repository, ...names });
  // `String` turns a missing setting into the path `undefined`, which doesn't exist, so a removed
  // icon fails the test too.
  for (const file of [linux?.icon, win?.icon, mac?.icon, mac?.entitlements, mac?.entitlementsInherit])
    expect(existsSync(String(file)), String(file)).toBe(true);
});

test('the lock names every component of both targets', () => {
  // The set drops repeated names, so a component that is listed twice in place of another lowers
  // the count and fails.
  for (const { wheels } of Object.values(pythonLock(repository).targets)) expect(new Set(wheels.map(({ name }) => name)).size).toBe(27);
});
