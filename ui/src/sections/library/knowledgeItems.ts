// Values derived from library records for display.
import type { KnowledgeBase, KnowledgeFolder, KnowledgeSource, KnowledgeSpace, KnowledgeStorageUsage } from '../../api/library';

/** The query name of all library data; a change invalidates it. */
export const knowledgeData = 'knowledge';
export const knowledgeFileUrl = ({ filePath, objectKey, url }: KnowledgeSource): string => filePath || objectKey || url || '';

export function isImageSource(source: KnowledgeSource): boolean {
  if (source.sourceType === 'image' || source.mimeType?.startsWith('image/')) return true;
  return /\.(png|jpe?g|gif|webp|bmp|svg|avif)([?#].*)?$/i.test(knowledgeFileUrl(source) || source.originalFileName || '');
}

/** The last part of an address's path, decoded where that is possible. */
export function lastPathSegment(address: string): string {
  const base = 'https://page.invalid';
  const path = URL.canParse(address, base) ? new URL(address, base).pathname : address;
  const segment = path.split('/').filter(Boolean).at(-1) ?? '';
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export const knowledgeFileName = (source: KnowledgeSource): string =>
  source.originalFileName || lastPathSegment(knowledgeFileUrl(source)) || source.title || '资料文件';

/** An item's text; a placeholder that only names its file counts as none. */
export function shownText({ content }: Pick<KnowledgeSource, 'content'>): string {
  const text = content?.trim() ?? '';
  return /^\[(图片|视频|音频|文件|网页)(文件)?:[^\]]*\]$/.test(text) ? '' : text;
}

export const typeLabels = { all: '全部', text: '文本', link: '链接', url: '链接', image: '图片', file: '历史文件' };
export type TypeFilter = keyof typeof typeLabels;

export const spacePicture = ({ avatarUrl, iconUrl, logoUrl, coverImage, icon }: KnowledgeSpace): string | undefined =>
  [avatarUrl, iconUrl, logoUrl, coverImage, icon].find(candidate => /^https?:\/\//.test(candidate ?? ''));

/** The knowledge base that has the space's name, else the first one. */
export const baseOfSpace = (bases: KnowledgeBase[], space: KnowledgeSpace | undefined): KnowledgeBase | undefined =>
  bases.find(base => base.name === space?.name) ?? bases.at(0);

/** The folders from the top level down to this one. It stops at a missing parent and at a folder met before. */
export function pathTo(folder: KnowledgeFolder, all: KnowledgeFolder[]): KnowledgeFolder[] {
  const path = [folder];
  for (;;) {
    const parent = all.find(({ id }) => id === path[0].parentId);
    if (!parent || path.some(({ id }) => id === parent.id)) return path;
    path.unshift(parent);
  }
}

export function formatStorageSize(bytes: number | undefined, units = ['B', 'KB', 'MB', 'GB', 'TB']): string {
  if (!bytes || !Number.isFinite(bytes) || bytes <= 0) return '0 B';
  let [value, unit] = [bytes, 0];
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024;
  return `${value >= 10 || unit === 0 ? Math.round(value) : value.toFixed(1)} ${units[unit]}`;
}

export const formatItemFileSize = (bytes: number | undefined): string =>
  bytes && Number.isFinite(bytes) && bytes > 0 ? formatStorageSize(bytes, ['B', 'KB', 'MB', 'GB']) : '';

/** The size of a file that was chosen in an editor. */
export function formatChosenSize(bytes: number): string {
  if (bytes >= 1024 * 1024) return `${(bytes / 1024 / 1024).toFixed(1)} MB`;
  return bytes >= 1024 ? `${Math.round(bytes / 1024)} KB` : `${bytes} B`;
}

export const usedPercent = ({ usedBytes, limitBytes, unlimited }: KnowledgeStorageUsage): number =>
  unlimited || !(limitBytes > 0) ? 0 : Math.min(100, Math.max(0, (usedBytes / limitBytes) * 100));

const startsWithHost = /^[\p{L}\d-]+(\.[\p{L}\d-]+)+(:\d+)?([/?#]|$)/u;

/** The address of a link item. One that was typed without a scheme, such as `www.example.com/a`, is taken as https. */
export function linkAddress({ url }: Pick<KnowledgeSource, 'url'>): string {
  const address = url?.trim() ?? '';
  return startsWithHost.test(address) ? `https://${address}` : address;
}
