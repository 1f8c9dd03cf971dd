/*
 * Brings the Node.js runtime of one target into `bin/<target>/node-runtime`. A folder whose stamp
 * holds the pinned checksum and whose files are all present is returned at once. Otherwise the
 * release archive is downloaded, verified, unpacked in a temporary folder and checked for
 * completeness before it replaces the old one. The stamp is written last and is what the next call
 * trusts.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runtimeFiles } from '../../src/engine';
import { zipEntries } from '../../src/zipEntries';
import { archName, pinFiles, requirePin, runtimePins, sha256 } from './pins';
import { download, extractTar, inTemporaryFolder, isInside, type PreparationOptions, replaceFolder, writeEntry } from './unpack';

const stampName = '.qiwu-node-runtime.json';

/** The official release archive of a target; it holds one folder called `name`. */
export function archiveSpec(root: string, platform: string, arch: string) {
  const { version, downloads, sha256 } = runtimePins(root).node;
  const target = `${platform}-${arch}`;
  if (!Object.hasOwn(sha256, target)) throw new Error(`不支持的 Node.js 打包目标：${target}`);
  // For `win32-x64` and version 22.23.2 the name is `node-v22.23.2-win-x64` and the file ends in
  // `.zip`; for `linux-x64` it is `node-v22.23.2-linux-x64` with `.tar.gz`.
  const name = `node-v${version}-${platform === 'win32' ? 'win' : platform}-${arch}`;
  const filename = name + (platform === 'win32' ? '.zip' : '.tar.gz');
  return { name, filename, checksum: sha256[target], url: downloads && `${downloads}/v${version}/${filename}` };
}

export function verifyArchive(content: Uint8Array, checksum: string) {
  if (sha256(content) !== checksum) throw new Error('内置 Node.js 下载校验失败，已停止打包');
}

/** Brings the target's Node.js runtime up to date and returns its folder. */
export async function prepareNodeRuntime(platform: string, arch: string, { sourceRoot, fetch = globalThis.fetch }: PreparationOptions) {
  const { name, filename, checksum, url } = archiveSpec(sourceRoot, platform, arch);
  const { version } = runtimePins(sourceRoot).node;
  const target = join(sourceRoot, 'bin', `${platform}-${arch}`, 'node-runtime');
  const isComplete = (folder: string) => Object.values(runtimeFiles(folder, platform)).every(file => existsSync(file));
  // This comes before `requirePin`, so a runtime that is already current needs no download
  // address.
  if (checksum && stampOf(target) === checksum && isComplete(target)) return target;
  requirePin(`${platform}-${arch} 的 Node.js ${version}`, { url, sha256: checksum }, pinFiles.runtimes);

  await inTemporaryFolder('qiwu-node-runtime-', async folder => {
    console.log(`准备 Node.js ${version}（${platform}-${arch}）`);
    const content = await download(fetch, url, 120, '下载内置 Node.js 失败：');
    verifyArchive(content, checksum);
    if (platform === 'win32') {
      for (const entry of zipEntries(content)) {
        const path = join(folder, entry.name.toString());
        // An entry name such as `../../escape.txt` would leave the folder once joined, so each
        // path is tested before anything is written to it. Folder entries are skipped below.
        if (!isInside(folder, path)) throw new Error('Node.js 压缩包包含非法路径');
        if (!path.endsWith('/') && !path.endsWith('\\')) writeEntry(path, entry.content());
      }
    } else {
      const archive = join(folder, filename);
      writeFileSync(archive, content);
      extractTar(archive, folder, '解压内置 Node.js 失败：');
    }
    // Checked while the files are still in the temporary folder, so an incomplete archive never
    // displaces a working runtime.
    if (!isComplete(join(folder, name))) throw new Error('内置 Node.js/npm 文件不完整，已停止打包');
    replaceFolder(target, join(folder, name));
    // If the run stops before this line, the folder has no matching stamp and the next call
    // prepares it again.
    writeFileSync(join(target, stampName), JSON.stringify({ version, checksum }));
  });
  return target;
}

/** A hook for packages that need nothing else. */
export const beforePackNode = (sourceRoot: string, context: { electronPlatformName: string; arch: string | number }) =>
  prepareNodeRuntime(context.electronPlatformName, archName(context.arch), { sourceRoot });

function stampOf(folder: string): unknown {
  try {
    return JSON.parse(readFileSync(join(folder, stampName), 'utf8')).checksum;
  } catch {
    return undefined; // it is prepared again
  }
}
