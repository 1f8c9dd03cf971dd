import { isUtf8 } from 'node:buffer';
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { unzipSync } from 'fflate';
import { readableFileError } from '../../engine';
import { isWithin } from '../../insideFolder';
import { MAX_ARCHIVE_ENTRIES, MAX_EXPANDED_BYTES } from './projectFiles';

const maxTextBytes = 1024 ** 2;

/**
 * The destination of an archive entry. Git's own files are refused, because they could make Git run programs; on Windows a colon can give a
 * folder another name.
 */
function targetOf(folder: string, name: string) {
  const path = name.replaceAll('\\', '/').replace(/^\/+/, '');
  const target = resolve(folder, path);
  const isUnsafe = !path || path.split('/').some(part => part === '..' || /^\.git[. ]*$/i.test(part)) || path.includes(':');
  if (isUnsafe || target === folder || !isWithin(folder, target)) throw new Error('模板包含不安全的文件路径');
  return target;
}

function fill(content: Uint8Array, replacements: Record<string, unknown>) {
  if (content.length > maxTextBytes || content.includes(0) || !isUtf8(content)) return content;
  let text = Buffer.from(content).toString('utf8');
  for (const [key, value] of Object.entries(replacements))
    for (const place of [`{{${key}}}`, `{{QIWU_TEMPLATE:${key}}}`, `__${key}__`]) text = text.split(place).join(String(value ?? ''));
  return text;
}

export const isEmptyFolder = (folder: string) => readdirSync(folder).length === 0;

/**
 * Unpacks a template into an empty folder and substitutes the given values in its text files. A rejected template leaves no files behind.
 */
export function unpackTemplate(zip: Uint8Array, folder: string, replacements: Record<string, unknown>): void {
  const files = Object.entries(readArchive(zip, name => targetOf(folder, name)));
  try {
    for (const [name, content] of files) {
      const target = targetOf(folder, name);
      mkdirSync(dirname(target), { recursive: true });
      writeFileSync(target, fill(content, replacements), { mode: 0o600 });
    }
  } catch (error) {
    // The folder was empty, and only an empty one is accepted by the next try.
    for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true, force: true });
    throw readableFileError(error, '所选文件夹');
  }
}

function readArchive(zip: Uint8Array, check: (name: string) => void) {
  let [entries, bytes] = [0, 0];
  try {
    return unzipSync(zip, {
      filter({ name, originalSize }) {
        if (name.endsWith('/')) return false;
        check(name);
        entries++;
        bytes += originalSize;
        if (entries > MAX_ARCHIVE_ENTRIES || bytes > MAX_EXPANDED_BYTES) throw new Error('模板文件过多或过大，无法安装');
        return true;
      },
    });
  } catch (error) {
    // Errors from the archive library have a numeric code.
    throw typeof (error as { code?: unknown }).code === 'number' ? new Error('模板文件已损坏，请重新下载') : error;
  }
}
