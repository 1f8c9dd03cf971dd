/*
 * Inspects a finished package before it is handed on. `checkPackage` finds the unpacked
 * application in the output folder, reads the engine's first bytes, checks the Python components
 * and, for macOS, passes the bundle on to the signature checks. External tools go through one
 * `RunTool` function, which turns each failure into an exception and which a test can replace.
 */
import { spawnSync } from 'node:child_process';
import { accessSync, closeSync, constants, existsSync, mkdtempSync, openSync, readdirSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { checkPythonRuntime } from './pythonRuntime';
import type { Environment } from './targets';

/** Runs a tool of the build machine and returns its output; throws with `failure` if it fails. */
export type RunTool = (failure: string, command: string, args: string[], input?: string) => string;
export const runTool: RunTool = (failure, command, args, input) => {
  // The limit is five minutes. A program that can't be started or runs out of time sets `error`;
  // one killed by a signal has a `null` status, which also counts as failure.
  const { error, status, stdout, stderr } = spawnSync(command, args, { input, encoding: 'utf8', timeout: 300_000 });
  if (error || status !== 0) throw new Error(`${failure}：${error?.message ?? (stderr || stdout)}`);
  return stdout;
};

export function requireProgram(path: string, platform: string) {
  if (!existsSync(path)) throw new Error(`缺少程序 ${path}`);
  // Windows has no execute permission bit to test, so existence is enough there.
  if (platform === 'win32') return;
  try {
    accessSync(path, constants.X_OK);
  } catch {
    throw new Error(`程序不可执行：${path}`);
  }
}

/** Whether a program is one for this system and, on macOS, for this processor: told by its first bytes. */
function isProgramFor(path: string, platform: string, arch: string) {
  // The buffer starts as zeros, so a file shorter than 64 bytes is compared with zeros at its end
  // instead of failing.
  const head = Buffer.alloc(64);
  const file = openSync(path, 'r');
  readSync(file, head);
  closeSync(file);
  if (platform === 'win32') return head.toString('latin1', 0, 2) === 'MZ';
  const processor = arch === 'arm64' ? 0x0100000c : 0x01000007;
  // A program for one processor stores its numbers little-endian, with the processor in the second
  // word. A universal one is big-endian: the count is at byte 4 and the entries' processors at
  // bytes 8 and 28. Only the first two entries are looked at, and the second only when the count
  // is above 1.
  if (head.readUInt32LE(0) === 0xfeedfacf) return head.readUInt32LE(4) === processor;
  // A universal program lists its processors in entries of 20 bytes.
  return (
    head.readUInt32BE(0) === 0xcafebabe && [0, 1].some(at => at < head.readUInt32BE(4) && head.readUInt32BE(8 + 20 * at) === processor)
  );
}

/** Throws unless the macOS or Windows package is complete, built for the target and correctly signed. */
export function checkPackage(output: string, platform: string, arch: string, environment: Environment, run = runTool) {
  if (platform === 'linux') return;
  const suffix = platform === 'win32' ? '.exe' : '';
  // Matches `win-unpacked` for Windows and `mac` or `mac-arm64` for macOS. Names with a dot are
  // ruled out, so installers beside the folder don't match.
  const packed = readdirSync(output).find(
    name => existsSync(join(output, name)) && /^(mac|win)[^.]*$/.test(name) && name.endsWith('unpacked') === (platform === 'win32'),
  );
  if (!packed) throw new Error(`没有找到打包结果：${output}`);
  const folder = join(output, packed);
  const bundle = platform === 'darwin' ? join(folder, readdirSync(folder).find(name => name.endsWith('.app')) ?? '') : '';
  const bin = join(bundle ? join(bundle, 'Contents/Resources') : join(folder, 'resources'), 'bin');

  const engine = join(bin, `zaru${suffix}`);
  if (!isProgramFor(engine, platform, arch)) throw new Error(`引擎不是 ${platform}-${arch} 的程序：${engine}`);

  // The same stamp file that selects the Python form before packing selects it here, now inside
  // the package.
  if (existsSync(join(bin, 'python-runtime/.qiwu-python-runtime.json'))) checkPythonRuntime(bin);
  else {
    const scrape = join(bin, `scrapling-sidecar-runtime/scrapling-sidecar${suffix}`);
    requireProgram(scrape, platform);
    // A component for another system can't be started here, so it only has to exist. The answer is
    // compared as text, including the space after each colon, so a change in the component's JSON
    // formatting would fail this check.
    if (platform === process.platform) {
      const answer = run(
        `采集组件运行失败 ${scrape}`,
        scrape,
        [],
        JSON.stringify({ cdpUrl: '', targetUrl: '', payload: { action: 'health' } }),
      );
      if (!['"ok": true', '"ready": true', '"engine": "scrapling"'].every(part => answer.includes(part)))
        throw new Error(`采集组件没有就绪：${scrape}`);
    }
    requireProgram(join(bin, `workflow-python-runner${suffix}`), platform);
  }
  if (bundle) checkSignatures(output, bundle, arch, environment, run);
}

function checkSignatures(output: string, bundle: string, arch: string, environment: Environment, run: RunTool) {
  const verify = (app: string) => run(`应用签名无效 ${app}`, 'codesign', ['--verify', '--deep', '--strict', app]);
  verify(bundle);
  // A development package needs only a valid signature; the disk image, the system's assessment
  // and the notarization ticket are checked for production alone.
  if (environment !== 'prod') return;
  const name = readdirSync(output).find(entry => entry.endsWith(`-${arch}.dmg`));
  if (!name) throw new Error(`没有找到磁盘映像：${output}`);
  const image = join(output, name);
  run(`磁盘映像校验失败 ${image}`, 'hdiutil', ['verify', image]);
  const mountPoint = mkdtempSync(join(tmpdir(), 'qiwu-package-'));
  try {
    // The application inside the image is what users receive, so it is verified again from there.
    // A mount point of its own keeps it apart from other mounted images.
    run(`磁盘映像无法挂载 ${image}`, 'hdiutil', ['attach', '-nobrowse', '-readonly', '-mountpoint', mountPoint, image]);
    const app = join(mountPoint, readdirSync(mountPoint).find(entry => entry.endsWith('.app')) ?? '');
    verify(app);
    run(`系统不允许运行 ${app}`, 'spctl', ['--assess', '--type', 'execute', app]);
    run(`没有公证票据 ${app}`, 'xcrun', ['stapler', 'validate', app]);
  } finally {
    // A failure to detach is swallowed so that it can't replace the error that ended the checks.
    // Detaching comes before `rmSync`, which would otherwise walk into the mounted image.
    try {
      run('', 'hdiutil', ['detach', mountPoint, '-force']);
    } catch {
      // it was never mounted, or is unmounted at the next restart
    }
    rmSync(mountPoint, { recursive: true, force: true });
  }
}
