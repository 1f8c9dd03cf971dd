import { basename } from 'node:path';
import { globSource } from '../../globSource';
import { cutName, endingOf, shortened } from '../../shortFileName';

const defaultName = '网页采集结果';
/** Converts text to a file or folder name that is valid on every system. */
export function safeArtifactName(value: unknown, fallback?: string): string {
  const name = String(value || fallback || defaultName)
    .replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
    .trim()
    .slice(0, 100);
  return cutName(name) || defaultName;
}

const lastPart = (name: string) => basename(name.replaceAll('\\', '/'));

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
  return new RegExp(`^${globSource(pattern)}$`, 'isu');
}
