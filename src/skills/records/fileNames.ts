import { basename, parse } from 'node:path';

const usualName = '网页采集结果';

/** A text as the name of a file or folder on any system. */
export function safeArtifactName(value: unknown, fallback?: string): string {
  const name = String(value || fallback || usualName)
    .replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
    .trim()
    .slice(0, 100);
  return name || usualName;
}

const lastPart = (name: string) => basename(name.replaceAll('\\', '/'));

/** The name under which a download is saved: the configured one, which takes the site's ending when it has none of its own. */
export function renamedDownloadFileName(configuredName: unknown, originalName: unknown): string {
  const offered = lastPart(String(originalName ?? '')) || 'download';
  // Not every system can write every name.
  const configured = lastPart(String(configuredName ?? '').trim()).replace(/[:*?"<>|\u0000-\u001f]/g, '_');
  if (!configured) return offered;
  const hasEnding = (name: string) => parse(name).ext.length > 1;
  if (hasEnding(configured)) return configured;
  return (configured.replace(/\.+$/, '') || 'download') + (hasEnding(offered) ? parse(offered).ext : '');
}

/** Matches whole file names; `*` stands for any characters and `?` for one. */
export function globRegExp(pattern: string): RegExp {
  const source = pattern
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replaceAll('\\*', '.*')
    .replaceAll('\\?', '.');
  return new RegExp(`^${source}$`, 'isu');
}
