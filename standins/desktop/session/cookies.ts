/*
 * Reads and writes the cookies of one browser context through Chromium's DevTools `Storage`
 * commands, translating between Electron's cookie format and the protocol's. Each operation first
 * awaits `home`, which supplies the connection and the context. Nothing is cached here: `get` and
 * `header` fetch the full list and filter it locally, sharing one test of whether a cookie applies
 * to an address.
 */
import type { CookiesGetFilter, CookiesSetDetails, Cookie as ElectronCookie } from 'electron';
import type { DevtoolsSession } from '../chromium/devtools';
import type { Protocol } from '../chromium/protocol';

const sites = { Strict: 'strict', Lax: 'lax', None: 'no_restriction' } as const;
/**
 * `unspecified` becomes undefined, so `set` then gives Chromium no SameSite value.
 */
const siteNames = { strict: 'Strict', lax: 'Lax', no_restriction: 'None', unspecified: undefined } as const;

/** The cookies of one session. */
export class Cookies {
  constructor(private readonly home: () => Promise<{ browser: DevtoolsSession; browserContextId?: string }>) {}

  /**
   * Omitted filters match everything, and given ones must all hold. Leading dots are ignored for
   * `domain`, so `example.com` finds cookies of `.example.com` and `a.example.com`, but
   * `a.example.com` doesn't find those of `example.com`.
   */
  async get({ url, name, domain, path, secure, session }: CookiesGetFilter = {}): Promise<ElectronCookie[]> {
    const cookies = await this.#all();
    return cookies
      .filter(
        cookie =>
          (url === undefined || appliesTo(cookie, new URL(url))) &&
          (name === undefined || cookie.name === name) &&
          (domain === undefined || isWithin(cookie.domain.replace(/^\./, ''), domain.replace(/^\./, ''))) &&
          (path === undefined || cookie.path === path) &&
          (secure === undefined || cookie.secure === secure) &&
          (session === undefined || cookie.session === session),
      )
      .map(cookie => ({
        name: cookie.name,
        value: cookie.value,
        domain: cookie.domain,
        hostOnly: !cookie.domain.startsWith('.'),
        path: cookie.path,
        secure: cookie.secure,
        httpOnly: cookie.httpOnly,
        session: cookie.session,
        ...(!cookie.session && { expirationDate: cookie.expires }),
        sameSite: cookie.sameSite ? sites[cookie.sameSite] : 'unspecified',
      }));
  }
  async set({ url, name = '', value = '', domain, path, secure, httpOnly, expirationDate, sameSite }: CookiesSetDetails): Promise<void> {
    const { browser, browserContextId } = await this.home();
    const cookie = { url, name, value, domain, path, secure, httpOnly, expires: expirationDate, sameSite: sameSite && siteNames[sameSite] };
    await browser.send('Storage.setCookies', { browserContextId, cookies: [cookie] });
  }
  /**
   * Expiry at second 1 of the Unix epoch has long passed, so setting the cookie deletes it.
   */
  remove = (url: string, name: string) => this.set({ url, name, expirationDate: 1 });

  /** The cookie header for a request to this address. */
  async header(url: URL): Promise<string> {
    const cookies = await this.#all();
    return cookies
      .filter(cookie => appliesTo(cookie, url))
      .map(({ name, value }) => `${name}=${value}`)
      .join('; ');
  }

  async #all() {
    const { browser, browserContextId } = await this.home();
    return (await browser.send('Storage.getCookies', { browserContextId })).cookies;
  }
}

/**
 * The added dot keeps `notexample.com` out of `example.com`.
 */
const isWithin = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`);

/**
 * A leading dot in the domain admits subdomains; without it the host must be equal.
 */
function appliesTo({ domain, path, secure }: Protocol.Network.Cookie, url: URL): boolean {
  const host = domain.startsWith('.') ? isWithin(url.hostname, domain.slice(1)) : url.hostname === domain;
  // The closing slash makes `/docs` cover `/docs/a` but not `/docsearch`.
  const folder = path.endsWith('/') ? path : `${path}/`;
  return (
    host &&
    (url.pathname === path || url.pathname.startsWith(folder)) &&
    (!secure || url.protocol === 'https:' || url.hostname === '127.0.0.1')
  );
}
