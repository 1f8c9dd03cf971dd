import type { WebContents } from 'electron';
import type { BrowserTabsState } from '../../common/bridge/browser';
import { automateTabs, type BrowserViewFacade } from './facade';
import { homeAddress, normalizeAddress } from './home';
import type { BrowsedPage } from './pages';
import { tabsOwner } from './stage';
import type { Tabs } from './tabs';
import { loadWithin } from './waiting';

const loadMs = 20_000;

/** For the home page, adds the search engine parameter. */
export function addressToLoad(input: unknown) {
  const address = normalizeAddress(input);
  return address === normalizeAddress('') ? homeAddress : address;
}

export function openTab(tabs: Tabs, address = homeAddress) {
  const page = tabs.open(address);
  page.contents.loadURL(address).catch(() => {}); // the page displays the load error
  return page;
}

/** The last tab stays open and shows the home page. */
export function closeTab(tabs: Tabs, page: BrowsedPage) {
  if (tabs.all().length > 1) tabs.close(page);
  else page.contents.loadURL(homeAddress).catch(() => {}); // the home page is a bundled file
}

/** Returns a function that is called with the id of each user who signs in. The tabs of the one before are closed, and open again with them. */
export function createTabsOfUsers(tabs: Tabs, onChanged: () => void) {
  const left = new Map<string, { url: string; isActive: boolean }[]>();
  let user = '';
  return (next: string) => {
    if (next === user) return;
    if (user) {
      left.set(
        user,
        tabs.all().map(page => ({ url: page.url, isActive: page === tabs.active() })),
      );
      tabs.dispose();
    }
    user = next;
    let active: BrowsedPage | undefined;
    for (const { url, isActive } of left.get(next) ?? []) {
      const page = openTab(tabs, addressToLoad(url));
      if (isActive) active = page;
    }
    if (active) tabs.activate(active);
    onChanged();
  };
}

/** The tabs as the product UI shows them. */
export const describeTabs = (tabs: Tabs, zoomFactor: number): BrowserTabsState => ({
  activeId: tabs.active()?.id ?? null,
  zoomFactor,
  tabs: tabs.all().map(({ id, title, url, favicon, loading, contents }) => ({
    id,
    owner: tabsOwner,
    title,
    url,
    favicon,
    loading,
    canGoBack: !contents.isDestroyed() && contents.navigationHistory.canGoBack(),
    canGoForward: !contents.isDestroyed() && contents.navigationHistory.canGoForward(),
  })),
});

/**
 * The tab in which automation opens addresses. What the user types elsewhere would be lost if it loaded them there, so it has a tab of its own,
 * until the user types in that one too. An empty tab will do.
 */
function createTabForAutomation(tabs: Tabs) {
  let own: BrowsedPage | undefined;
  let isTypedIn = false;
  return (address: string): WebContents => {
    const active = tabs.active();
    if (own && !isTypedIn && tabs.all().includes(own)) {
      if (own !== active) tabs.activate(own);
      return own.contents;
    }
    const page = active?.url === '' ? active : tabs.open(address);
    own = page;
    isTypedIn = false;
    page.contents.on('input-event', (_event, { type }) => {
      if (own === page && (type === 'rawKeyDown' || type === 'keyDown')) isTypedIn = true;
    });
    return page.contents;
  };
}

interface FacadeOptions extends Pick<BrowserViewFacade, 'getActiveWebContents' | 'lockFitWidth'> {
  isAvailable(): boolean;
  routedPage(): WebContents | undefined;
}

/** The automation facade of the user's own browser. */
export function createUserFacade(
  tabs: Tabs,
  { getActiveWebContents, lockFitWidth, isAvailable, routedPage }: FacadeOptions,
): BrowserViewFacade {
  const tabForAutomation = createTabForAutomation(tabs);
  return {
    ...automateTabs(tabs, {
      getActiveWebContents,
      open: url => openTab(tabs, addressToLoad(url)),
      close: page => page && closeTab(tabs, page),
    }),
    lockFitWidth,
    tabsOpenedBy: page => tabs.openedBy(page).map(({ contents }) => contents),
    async navigatePage(page, url) {
      await loadWithin(loadMs, page, addressToLoad(url));
      return normalizeAddress(url);
    },
    async navigateActiveOrNew(url, newTab = false) {
      if (!isAvailable()) throw new Error('内嵌浏览器当前不可用');
      const address = addressToLoad(url);
      const page = routedPage() ?? (newTab ? tabs.open(address).contents : tabForAutomation(address));
      await loadWithin(loadMs, page, address);
      return normalizeAddress(url);
    },
  };
}
