export type MessageLinkKind = 'network' | 'local' | 'unsupported';

export const attachmentExtensionPattern =
  /\.(png|jpe?g|gif|webp|svg|avif|bmp|ico|heic|txt|md|csv|tsv|json|xml|ya?ml|log|pdf|docx?|xlsx?|pptx?|zip|rar|7z|mp3|wav|m4a|mp4|mov|avi|webm)([?#].*)?$/i;

const hasScheme = (url: string) => /^[a-z][a-z\d+.-]*:/i.test(url);

export function classifyMessageLink(url: string): MessageLinkKind {
  // Paths of the engine's sandbox, written as web addresses.
  if (/^https?:\/\/(tmp|usr)\//i.test(url)) return 'unsupported';
  if (/^(https?:|data:|blob:|qiwu-cache:|\/?api\/|\/?todo\/|\/\/)/i.test(url)) return 'network';
  return url && (/^(file:|qiwu-project:|[a-z]:[\\/])/i.test(url) || !hasScheme(url)) ? 'local' : 'unsupported';
}

/** The name of the file behind a link, from the link's text or else its address. */
export function fileNameFromLink(address: string, children: unknown): string {
  const text = [children]
    .flat()
    .filter(child => typeof child === 'string')
    .join('')
    .trim();
  const name = /^(https?:\/\/|www\.)/i.test(text) || text === address || text === decode(address) ? '' : text;
  if (attachmentExtensionPattern.test(name)) return name;
  const path = URL.canParse(address) ? new URL(address).pathname : address.split(/[?#]/)[0];
  return decode(path.split(/[\\/]/).findLast(Boolean) ?? '') || name || '文件';
}

/** The short badge text for a file's type. */
export const extensionBadge = (fileName: string) => (fileName.split('.').at(-1) || '文件').slice(0, 5).toUpperCase();

/** The parser encodes the backslashes of a Windows path, which would make its drive letter a scheme. */
export const restoreWindowsPath = (address: string) => (/^[a-z]:%5C/i.test(address) ? decode(address) : address);

export function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text; // a lone "%" is part of the name
  }
}
