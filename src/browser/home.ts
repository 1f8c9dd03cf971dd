import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { toAddress, withoutQuery } from '../../common/browser/address';
import { appRoot } from '../paths';

/** Address of a page that the application brings along. */
export const windowPage = (name: string) => pathToFileURL(join(appRoot, `build/windows/${name}/index.html`)).href;

export const BROWSER_HOME_URL = windowPage('browser-home');
/** Another web search can be set in the environment; the words are added to its address. */
const searchAddress = process.env.QIWU_SEARCH_URL || 'https://cn.bing.com/search?q=';

export const isBrowserHomeUrl = (value: unknown) =>
  typeof value === 'string' && URL.canParse(value) && withoutQuery(new URL(value).href) === BROWSER_HOME_URL;

/** The address that a text in the address field, or of a task, leads to. */
export const normalizeAddress = (input: unknown) => toAddress(input, { home: BROWSER_HOME_URL, search: searchAddress });

/** The home page with what it needs to search. */
export const homeAddress = `${BROWSER_HOME_URL}?search=${encodeURIComponent(searchAddress)}`;

/** Whether a task may name this address as its page: the web's, a blank one, the home page. */
export const isOpenable = (value: unknown): value is string =>
  typeof value === 'string' && (/^(https?|about):/i.test(value.trim()) || isBrowserHomeUrl(value));
