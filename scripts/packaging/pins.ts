import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** A download pinned by checksum. Addresses and checksums are settings; the empty string means “not set”. */
export interface Artifact {
  name: string;
  url: string;
  sha256: string;
}
interface EngineArtifact {
  file: string;
  url: string;
  sha256: string;
}
interface RuntimePin {
  version: string;
  /** The base address of the releases. */
  downloads: string;
  sha256: Record<string, string>;
}
export interface PythonTarget {
  python: Artifact;
  wheels: Artifact[];
}

export const pinFiles = {
  runtimes: 'scripts/packaging/runtime-pins.json',
  engine: 'zaru-engine.json',
  python: 'scripts/python-runtime-lock.json',
};
const read = (root: string, file: string) => JSON.parse(readFileSync(join(root, file), 'utf8'));
export const runtimePins = (root: string): Record<'node' | 'git', RuntimePin> => read(root, pinFiles.runtimes);
export const engineManifest = (root: string): { version: string; revision: string; artifacts: Record<string, EngineArtifact> } =>
  read(root, pinFiles.engine);
export const pythonLock = (root: string): { pythonVersion: string; release: string; targets: Record<string, PythonTarget> } =>
  read(root, pinFiles.python);

/** A message naming what a pin lacks and the file in which to set it; undefined if the pin is complete. */
export function missingOf(what: string, { url, sha256 }: { url: string; sha256: string }, file: string): string | undefined {
  const unset = [!/^https?:\/\//.test(url) && '下载地址', !/^[0-9a-f]{64}$/.test(sha256) && 'SHA-256'].filter(Boolean);
  return unset.length > 0 ? `${file} 中没有设置 ${what} 的${unset.join('和 ')}` : undefined;
}
export function requirePin(what: string, pin: { url: string; sha256: string }, file: string) {
  const problem = missingOf(what, pin, file);
  if (problem) throw new Error(problem);
}

export const sha256 = (...parts: (string | Uint8Array)[]) => {
  const hash = createHash('sha256');
  for (const part of parts) hash.update(part);
  return hash.digest('hex');
};

const architectures = ['ia32', 'x64', 'armv7l', 'arm64'];
/** The packager passes an architecture either as a name or as an index into its own list. */
export const archName = (arch: string | number): string => (typeof arch === 'number' ? architectures[arch] : arch);
