/*
 * Provides the Git runtime that is packed for a target, taken from a pinned release archive. The
 * pins and the target's label give the file name, address and checksum; a runtime whose stamp
 * matches that checksum is reused without a download. Otherwise the archive is fetched, verified
 * and unpacked in a temporary folder, and replaces the target folder only after its Git command
 * has been found.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pinFiles, requirePin, runtimePins, sha256 } from './pins';
import { download, extractTar, inTemporaryFolder, type PreparationOptions, replaceFolder } from './unpack';

const labels: Record<string, string> = {
  'darwin-arm64': 'macOS-arm64',
  'darwin-x64': 'macOS-x64',
  'win32-x64': 'windows-x64',
  'win32-arm64': 'windows-arm64',
  'linux-x64': 'ubuntu-x64',
  'linux-arm64': 'ubuntu-arm64',
};

export function gitArchive(root: string, platform: string, arch: string) {
  const target = `${platform}-${arch}`;
  if (!Object.hasOwn(labels, target)) throw new Error(`不支持的 Git 打包目标：${target}`);
  const { version, downloads, sha256 } = runtimePins(root).git;
  const filename = `dugite-native-v2.53.0-4098283-${labels[target]}.tar.gz`;
  // A missing checksum becomes an empty string and a missing download base leaves `url` falsy, so
  // this function doesn't throw for absent pins; the caller checks them.
  return { version, filename, checksum: sha256[target] ?? '', url: downloads && `${downloads}/${version}/${filename}` };
}

/** Brings the target's Git runtime up to date and returns its folder. */
export async function prepareGitRuntime(platform: string, arch: string, { sourceRoot, fetch = globalThis.fetch }: PreparationOptions) {
  const { version, filename, checksum, url } = gitArchive(sourceRoot, platform, arch);
  const target = join(sourceRoot, 'bin', `${platform}-${arch}`, 'git-runtime');
  const stamp = join(target, '.qiwu-git-version');
  const commandIn = (folder: string) => join(folder, platform === 'win32' ? 'cmd/git.exe' : 'bin/git');
  // An empty checksum never counts as current, which leads on to the pin check. The stamp is
  // compared exactly, as it is written below without a line break.
  const isCurrent = checksum && existsSync(commandIn(target)) && existsSync(stamp) && readFileSync(stamp, 'utf8') === checksum;
  if (isCurrent) return target;
  requirePin(`${platform}-${arch} 的 Git ${version}`, { url, sha256: checksum }, pinFiles.runtimes);

  await inTemporaryFolder('qiwu-git-runtime-', async folder => {
    console.log(`准备 Git ${version}（${platform}-${arch}）`);
    const content = await download(fetch, url, 600, 'Git 下载失败：');
    // The content is verified before anything is written or unpacked.
    if (sha256(content) !== checksum) throw new Error('Git 下载校验失败');
    const archive = join(folder, filename);
    const runtime = join(folder, 'runtime');
    writeFileSync(archive, content);
    mkdirSync(runtime);
    extractTar(archive, runtime, 'Git 解压失败：');
    if (!existsSync(commandIn(runtime))) throw new Error('Git 发行包结构不完整');
    replaceFolder(target, runtime);
    // Written last, so a runtime counts as current only once it is in place; a changed pin no
    // longer matches and triggers a new download.
    writeFileSync(stamp, checksum);
  });
  return target;
}
