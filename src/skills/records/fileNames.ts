import { basename } from 'node:path';

const defaultName = '网页采集结果';
/** Systems allow 255 bytes; the rest is for a number, the ending and a temporary copy. A Chinese character takes three. */
const maxBytes = 225;

function cutName(name: string): string {
  let [cut, bytes] = ['', 0];
  for (const sign of name) {
    bytes += Buffer.byteLength(sign);
    if (bytes > maxBytes) break;
    cut += sign;
  }
  return cut;
}

/** Converts text to a file or folder name that is valid on every system. */
export function safeArtifactName(value: unknown, fallback?: string): string {
  const name = String(value || fallback || defaultName)
    .replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
    .trim()
    .slice(0, 100);
  return cutName(name) || defaultName;
}

const lastPart = (name: string) => basename(name.replaceAll('\\', '/'));

/** The ending with its dot. What follows the last dot can also be a part of the name, as in "5.1 假期名单" or "日报 2026.12.27". */
const endingOf = (fileName: string) => /(?<=.)\.(?=\w*[a-z])\w{1,20}$/i.exec(fileName)?.[0] ?? '';

function shortened(fileName: string): string {
  const ending = endingOf(fileName);
  return cutName(fileName.slice(0, fileName.length - ending.length)) + ending;
}

/** The name for a saved download: the configured name, with the original extension if it has none. */
export function renamedDownloadFileName(configuredName: unknown, originalName: unknown): string {
  const offered = shortened(lastPart(String(originalName ?? '')) || 'download');
  // Some characters are invalid in file names on some systems.
  const configured = shortened(lastPart(String(configuredName ?? '').trim()).replace(/[:*?"<>|\u0000-\u001f]/g, '_'));
  if (!configured) return offered;
  return endingOf(configured) ? configured : (configured.replace(/\.+$/, '') || 'download') + endingOf(offered);
}

/** Matches whole file names; `*` stands for any characters and `?` for one. */
export function globRegExp(pattern: string): RegExp {
  const source = pattern
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replaceAll('\\*', '.*')
    .replaceAll('\\?', '.');
  return new RegExp(`^${source}$`, 'isu');
}
