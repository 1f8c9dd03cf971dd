import { closeSync, openSync, readFileSync, readSync, statSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { promisify } from 'node:util';
import { crc32, deflateRaw, deflateRawSync } from 'node:zlib';
import { Zip, type ZipInputFile } from 'fflate';
import type { ReleaseBundle } from '../../../common/bridge/code';
import { generatedDeploymentFiles } from './deploymentFiles';
import { inspectNodeProject } from './nodeProject';
import { collectProjectFiles, normalizedIncludePaths, type ProjectFileEntry } from './projectFiles';

const MAX_ZIP_BYTES = 100 * 1024 ** 2;
const smallBytes = 256 * 1024;
/** How long packing may block the event loop before it yields. */
const workMs = 15;
const deflateElsewhere = promisify(deflateRaw);

/** The database declaration of a release: the platform provides none, local data is not uploaded, nothing is migrated. */
const databasePolicy = {
  hostedByPlatform: false,
  localDataFilesExcluded: true,
  externalMigrationExecuted: false,
  sqliteMigrationOwner: 'application_startup',
};

/** Packs a project for the platform that builds and runs it; throws a user-facing error if it violates a rule. */
export async function packageNodeProject(folder: string, options: { includePaths?: unknown } = {}): Promise<ReleaseBundle> {
  const root = resolve(folder);
  if (!statSync(root, { throwIfNoEntry: false })?.isDirectory()) throw new Error('应用目录不存在');
  const profile = inspectNodeProject(root);
  const includePaths = normalizedIncludePaths(options.includePaths);
  const files = collectProjectFiles(root, { includePaths });
  const has = (name: string) => files.some(({ relativePath }) => relativePath === name);
  if (includePaths.length > 0 && !(has('package.json') && has('package-lock.json')))
    throw new Error('模板文件范围必须包含 package.json 和 package-lock.json，才能保证可以安装和构建');
  const generated = generatedDeploymentFiles(profile);
  const taken = new Set(generated.files.map(({ name }) => name));
  const zip = await zipFiles(
    files.filter(({ relativePath }) => !taken.has(relativePath)),
    generated.files,
  );
  return {
    fileName: `${basename(root)}-${Date.now()}.zip`,
    contentType: 'application/zip',
    size: zip.length,
    base64: zip.toString('base64'),
    runtime: 'node',
    applicationType: profile.applicationType,
    sourceSubdir: '',
    dockerfilePath: generated.dockerfilePath,
    port: profile.port,
    databasePolicy,
  };
}

async function zipFiles(files: ProjectFileEntry[], texts: { name: string; content: string }[]): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  const zip = new Zip((error, piece) => {
    if (error) throw error;
    pieces.push(piece);
    size += piece.length;
    if (size > MAX_ZIP_BYTES) throw new Error('应用 ZIP 超过 100MB，请移除大文件后重试');
  });
  async function add(filename: string, content: Buffer) {
    const entry: ZipInputFile = { filename, size: content.length, crc: crc32(content), compression: 8 };
    const packed = await compress(content);
    zip.add(entry);
    entry.ondata?.(null, packed, true);
  }
  let pausedAt = performance.now();
  const scratch = Buffer.allocUnsafe(smallBytes);
  for (const file of files) {
    const content = readIfExists(file, scratch);
    if (content) await add(file.relativePath, content);
    if (performance.now() - pausedAt < workMs) continue;
    await setImmediate();
    pausedAt = performance.now();
  }
  for (const { name, content } of texts) await add(name, Buffer.from(content));
  zip.end();
  return Buffer.concat(pieces);
}

/** Small files are compressed synchronously, which is faster than using the thread pool. */
const compress = (content: Buffer) =>
  content.length < smallBytes
    ? deflateRawSync(content, { level: 9, chunkSize: Math.max(64, content.length >> 1) })
    : deflateElsewhere(content, { level: 9 });

/** Small files are read into the reusable `scratch` buffer, which is much faster for thousands of files. */
function readIfExists({ absolutePath, size }: ProjectFileEntry, scratch: Buffer) {
  let file: number | undefined;
  try {
    file = openSync(absolutePath, 'r');
    if (size < scratch.length && readSync(file, scratch, 0, scratch.length, 0) === size) return scratch.subarray(0, size);
    return readFileSync(absolutePath);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined; // deleted since the folder was read
    throw error;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
