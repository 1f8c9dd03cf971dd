/** The host of the collaboration platform's files; without one they come from the server of this page. */
const todoAssetOrigin: string = import.meta.env.VITE_TODO_ASSET_ORIGIN ?? '';

/** Stored addresses of the collaboration platform's files; every other address stays as it is. */
export function resolveTodoAssetUrl(url: string): string {
  if (/^\/?todo\/api\//.test(url)) return `${todoAssetOrigin}/${url.replace(/^\//, '')}`;
  if (url.startsWith('todo/')) return `${todoAssetOrigin}/todo/api/oss/${url}`;
  return url;
}

/** What a link out of data needs to open a page outside; nothing for other schemes, so that no script can hide in one. */
export function outsideLink(url: string | null | undefined): { href: string; target: '_blank'; rel: string } | undefined {
  const address = url?.trim() ?? '';
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return undefined;
  return { href: address, target: '_blank', rel: 'noopener noreferrer' };
}
