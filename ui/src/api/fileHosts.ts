import { serverOrigin } from './request';

const storageKey = 'qiwu-file-hosts';
const readHosts = (): string[] => {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return []; // unreadable: the next upload writes it anew
  }
};

/** Remembers where the server keeps its files. `address` comes from one of its upload credentials. */
export function rememberFileHost(address: string): void {
  const host = outsideHost(address);
  if (!host) return;
  try {
    localStorage.setItem(storageKey, JSON.stringify([...readHosts(), host]));
  } catch {
    // the storage is full: the user is asked before a picture of this host is shown
  }
}

/**
 * The host of an address that is neither the server nor one of its file hosts. A picture there must not load by itself: whoever gets the
 * assistant to write its address receives what the address holds.
 */
export function outsideHost(address: string): string | undefined {
  const page = serverOrigin || location.origin;
  if (!URL.canParse(address, page)) return undefined;
  const { protocol, host, origin } = new URL(address, page);
  return !/^https?:$/.test(protocol) || origin === new URL(page).origin || readHosts().includes(host) ? undefined : host;
}
