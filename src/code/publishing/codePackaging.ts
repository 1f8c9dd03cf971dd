import { readFileSync, statSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';
import { Zip, type ZipInputFile } from 'fflate';
import type { ReleaseBundle } from '../../../common/bridge/code';
import { generatedDeploymentFiles } from './deploymentFiles';
import { inspectNodeProject } from './nodeProject';
import { collectProjectFiles, normalizedIncludePaths, type ProjectFileEntry } from './projectFiles';

const MAX_ZIP_BYTES = 100 * 1024 ** 2;
/** How much is read and compressed at a time. */
const batch = { files: 256, bytes: 32 * 1024 ** 2 };
const deflate = promisify(deflateRaw);

/** What a release says of databases: the platform has none, local data stays here, nothing was migrated. */
const databasePolicy = {
  hostedByPlatform: false,
  localDataFilesExcluded: true,
  externalMigrationExecuted: false,
  sqliteMigrationOwner: 'application_startup',
};

/** Packs a project for the platform that builds and runs it; throws the sentence that says what it breaks. */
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

/** Node's own compression works beside the event loop, on several processors. */
async function zipFiles(files: ProjectFileEntry[], texts: { name: string; content: string }[]): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  const zip = new Zip((error, piece) => {
    if (error) throw error;
    pieces.push(piece);
    size += piece.length;
    if (size > MAX_ZIP_BYTES) throw new Error('应用 ZIP 超过 100MB，请移除大文件后重试');
  });
  async function pack(filename: string, content: Buffer | undefined) {
    if (!content) return undefined;
    const entry: ZipInputFile = { filename, size: content.length, crc: crc32(content), compression: 8 };
    return { entry, packed: await deflate(content, { level: 9 }) };
  }
  async function add(packing: ReturnType<typeof pack>[]) {
    for (const file of await Promise.all(packing)) {
      if (!file) continue;
      zip.add(file.entry);
      file.entry.ondata?.(null, file.packed, true);
    }
  }
  for (const group of inBatches(files)) await add(group.map(file => pack(file.relativePath, readIfThere(file.absolutePath))));
  await add(texts.map(({ name, content }) => pack(name, Buffer.from(content))));
  zip.end();
  return Buffer.concat(pieces);
}

function* inBatches(files: ProjectFileEntry[]) {
  let group: ProjectFileEntry[] = [];
  let bytes = 0;
  for (const file of files) {
    if (group.length === batch.files || (group.length > 0 && bytes + file.size > batch.bytes)) {
      yield group;
      [group, bytes] = [[], 0];
    }
    group.push(file);
    bytes += file.size;
  }
  yield group;
}

function readIfThere(path: string) {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined; // deleted since the folder was read
    throw error;
  }
}
