// Available in every environment that runs this file.
declare const URL: { new (address: string): { readonly href: string }; canParse(address: string): boolean };

interface Destinations {
  home: string;
  /** Address of a web search, to which the search terms are appended. */
  search: string;
}

/** Converts text from the address field or from a task to an address. The result is always a web page or the home page. */
export function toAddress(input: unknown, { home, search }: Destinations): string {
  const text = typeof input === 'string' ? input.trim() : '';
  if (!text || withoutQuery(text) === withoutQuery(home)) return text || home;
  if (/^about:blank$/i.test(text)) return 'about:blank';
  if (/^https?:/i.test(text)) return URL.canParse(text) ? new URL(text).href : home;
  const words = search + encodeURIComponent(text);
  if (/\s/.test(text)) return words;
  const hasPort = /^([^/?#:]+|\[[\d:a-f]+\]):\d+([/?#]|$)/i.test(text);
  if (/^[a-z][a-z0-9+.-]*:/i.test(text) && !hasPort) return home;
  const isHost = hasPort || /^([^/?#]+\.[^/?#.]+|localhost|\[[\d:a-f]+\])([/?#]|$)/i.test(text);
  // Systems in a local network are opened by their IP address and rarely have a certificate.
  const address = `${localHost.test(text) ? 'http' : 'https'}://${text}`;
  return isHost && URL.canParse(address) ? new URL(address).href : words;
}
const localHost = /^(localhost|\d+(\.\d+){3}|\[[\d:a-f.]+\])([:/?#]|$)/i;

export const withoutQuery = (address: string) => address.replace(/[?#].*$/s, '');
export const isWebAddress = (value: unknown): value is string =>
  typeof value === 'string' && /^https?:\/\//i.test(value) && URL.canParse(value);

/** The title of the error page shown after a failed load. */
export const failureTitle = '无法打开网页';
