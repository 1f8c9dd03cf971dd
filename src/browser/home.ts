import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { toAddress, withoutQuery } from '../../common/browser/address';
import { appRoot } from '../paths';

/** Address of a page bundled with the application. */
export const windowPage = (name: string) => pathToFileURL(join(appRoot, `build/windows/${name}/index.html`)).href;

export const BROWSER_HOME_URL = windowPage('browser-home');
/** The search engine can be set in the environment; the search terms are appended to its address. */
const searchAddress = process.env.QIWU_SEARCH_URL || 'https://cn.bing.com/search?q=';

export const isBrowserHomeUrl = (value: unknown) =>
  typeof value === 'string' && URL.canParse(value) && withoutQuery(new URL(value).href) === BROWSER_HOME_URL;

/** Converts text from the address field or from a task to an address. */
export const normalizeAddress = (input: unknown) => toAddress(input, { home: BROWSER_HOME_URL, search: searchAddress });

/** The home page's address, with the search engine as a parameter. */
export const homeAddress = `${BROWSER_HOME_URL}?search=${encodeURIComponent(searchAddress)}`;

/** Whether a task may open this address: a web address, a blank page or the home page. */
export const isOpenable = (value: unknown): value is string =>
  typeof value === 'string' && (/^(https?|about):/i.test(value.trim()) || isBrowserHomeUrl(value));
