/*
 * Verifies engine executables under `bin/<target>` against the manifest's checksums, and in `sync`
 * mode first replaces them with fresh downloads. Targets are handled one after another, and the
 * first failure ends the run, so later targets stay untouched. Each download goes to a partial
 * file that takes the final name only after its checksum matches.
 */
import { createHash, randomUUID } from 'node:crypto';
import { chmodSync, createReadStream, createWriteStream, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { engineManifest, pinFiles, requirePin } from './pins';
import type { PreparationOptions } from './unpack';

const usage = '用法：node scripts/zaru-engine.mjs [verify|sync] [<platform>-<arch>]';

/** Checks the stored engine executables against their pins; `sync` fetches them first. */
export async function zaruEngine(mode = 'verify', only: string | undefined, { sourceRoot, fetch = globalThis.fetch }: PreparationOptions) {
  if (mode !== 'verify' && mode !== 'sync') throw new Error(usage);
  const { version, revision, artifacts } = engineManifest(sourceRoot);

  async function verify(path: string, checksum: string) {
    const hash = createHash('sha256');
    await pipeline(createReadStream(path), hash);
    if (hash.digest('hex') !== checksum)
      throw new Error(`${path}: SHA-256 does not match Zaru ${version}; run node scripts/zaru-engine.mjs sync`);
  }

  for (const target of only ? [only] : Object.keys(artifacts)) {
    const artifact = Object.hasOwn(artifacts, target) ? artifacts[target] : undefined;
    if (!artifact) throw new Error(`No pinned Zaru artifact for ${target}; add a verified release to zaru-engine.json first`);
    requirePin(`${target} 的 Zaru ${version}`, artifact, pinFiles.engine);
    const { url, sha256, file } = artifact;
    const path = join(sourceRoot, 'bin', target, file);
    if (mode === 'sync') {
      // Beside the destination, so the rename stays on one file system; the random part keeps
      // parallel runs apart.
      const part = `${path}.${randomUUID()}.download`;
      mkdirSync(dirname(path), { recursive: true });
      try {
        const response = await fetch(url, { signal: AbortSignal.timeout(300_000) });
        if (!response.ok || !response.body) throw new Error(`${url}: HTTP ${response.status}`);
        const output = createWriteStream(part, { flags: 'wx', mode: 0o755 });
        // A `.gz` is unpacked on the way to disk, so the pinned checksum is that of the
        // executable, not of the archive.
        await (url.endsWith('.gz') ? pipeline(response.body, createGunzip(), output) : pipeline(response.body, output));
        await verify(part, sha256);
        // The mode given at creation is reduced by the umask; this sets it in full.
        chmodSync(part, 0o755);
        renameSync(part, path);
      } finally {
        // After a successful rename there is nothing left to remove, which `force` accepts.
        rmSync(part, { force: true });
      }
    }
    await verify(path, sha256);
    console.log(`Zaru ${version} (${revision}) ${target}: SHA-256 verified`);
  }
}
