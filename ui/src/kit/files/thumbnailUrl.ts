/** Address of a smaller picture on the image host; other addresses stay as they are. */
export function thumbnailUrl(url: string | null | undefined, width = 400): string {
  if (!url) return '';
  if (!/^https?:\/\//i.test(url)) return url;
  return `${url}${url.includes('?') ? '&' : '?'}imageMogr2/thumbnail/${Math.round(width)}x/format/webp/quality/80`;
}
