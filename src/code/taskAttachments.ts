import { appendFileSync, existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import type { CodeTaskAttachment } from '../../common/codeTask';
import type { Log } from '../engine';
import { shortened } from '../shortFileName';
import { openPrivateFolder, PROJECT_PRIVATE_DIR } from './privateFolder';

const MAX_RETAINED_ATTACHMENT_BATCHES = 5;
const maxAttachments = 6;
const maxFileBytes = 20 * 1024 * 1024;
const maxTotalBytes = 50 * 1024 * 1024;

export interface StagedTaskAttachment {
  name: string;
  mimeType: string;
  url: string;
  /** Relative to the staging root, or absolute if that root is not the main folder; always with `/` separators. */
  relativePath: string;
}

/** A folder name that is valid on every file system. */
export const safeId = (id: string, fallback: string) => (id || fallback).replace(/[^A-Za-z0-9_-]/g, '').slice(0, 64) || fallback;

export function safeAttachmentName(name: unknown, index: number): string {
  const cleaned = String(name ?? '')
    .trim()
    .replace(/[\u0000-\u001f\u007f]/g, '')
    .replace(/[\\/:*?"<>|]/g, '-')
    .replace(/^\.+/, '');
  return `${String(index + 1).padStart(2, '0')}-${shortened(cleaned) || 'attachment'}`;
}

/** Writes a message's attachments to the private folder under `root`, where the engine reads them. Throws user-facing errors. */
export function stageTaskAttachments(
  root: string,
  sessionId: string,
  attachments: CodeTaskAttachment[],
  { absolutePaths, log }: { absolutePaths: boolean; log: Log },
): StagedTaskAttachment[] {
  const taken = attachments.slice(0, maxAttachments);
  if (taken.length === 0) return [];
  const folder = openPrivateFolder(root, 'attachments');
  const batch = join(folder, `${safeId(sessionId, 'session')}-${Date.now()}`);
  mkdirSync(batch, { recursive: true });
  ensureProjectPrivateDirIgnored(root, log);
  pruneTaskAttachments(folder);

  let total = 0;
  return taken.map((attachment, index) => {
    const { name, mimeType, url, base64 } = attachment ?? {};
    if (!base64) throw new Error('附件内容为空，请重新上传');
    const content = Buffer.from(String(base64), 'base64');
    if (content.length === 0 || content.length > maxFileBytes) throw new Error('单个附件不能超过 20MB');
    total += content.length;
    if (total > maxTotalBytes) throw new Error('单次发送的附件总大小不能超过 50MB');
    const fileName = safeAttachmentName(name, index);
    const file = join(batch, fileName);
    writeFileSync(file, content, { flag: 'wx' });
    return {
      name: String(name || fileName),
      mimeType: String(mimeType || 'application/octet-stream'),
      url: String(url || ''),
      relativePath: (absolutePaths ? file : relative(root, file)).split(sep).join('/'),
    };
  });
}

function ensureProjectPrivateDirIgnored(root: string, log: Log) {
  const file = join(root, '.gitignore');
  try {
    if (lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) throw new Error('它是一个链接');
    const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
    if (/^\.qiwu\/?\s*$/m.test(text)) return;
    const lineBreak = text && !text.endsWith('\n') ? '\n' : '';
    appendFileSync(file, `${lineBreak}# 栖梧AI 编程：会话附件等本地缓存\n${PROJECT_PRIVATE_DIR}/\n`);
  } catch (error) {
    log('error', `[code-attachment] 写入 .gitignore 失败：${(error as Error).message}`);
  }
}

function pruneTaskAttachments(folder: string) {
  const changedAt = (path: string) => {
    try {
      return statSync(path).mtimeMs;
    } catch {
      return 0; // sorts as the oldest, so it is deleted first
    }
  };
  try {
    const batches = readdirSync(folder, { withFileTypes: true })
      .filter(entry => entry.isDirectory())
      .map(({ name }) => ({ path: join(folder, name), at: changedAt(join(folder, name)) }))
      .sort((one, other) => one.at - other.at);
    for (const { path } of batches.slice(0, -MAX_RETAINED_ATTACHMENT_BATCHES)) rmSync(path, { recursive: true, force: true });
  } catch {
    // the next message retries the clean-up
  }
}
