/** The host of the collaboration platform's files; by default they come from this page's server. */
const todoAssetOrigin: string = import.meta.env.VITE_TODO_ASSET_ORIGIN ?? '';

/** Resolves stored addresses of the collaboration platform's files; other addresses are unchanged. */
export function resolveTodoAssetUrl(url: string): string {
  if (/^\/?todo\/api\//.test(url)) return `${todoAssetOrigin}/${url.replace(/^\//, '')}`;
  if (url.startsWith('todo/')) return `${todoAssetOrigin}/todo/api/oss/${url}`;
  return url;
}

/** Link attributes for an external address from data; undefined for other schemes, so that a link can't run a script. */
export function outsideLink(url: string | null | undefined): { href: string; target: '_blank'; rel: string } | undefined {
  const address = url?.trim() ?? '';
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return undefined;
  return { href: address, target: '_blank', rel: 'noopener noreferrer' };
}
