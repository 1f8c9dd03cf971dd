import type { WebContents } from 'electron';
import type { BrowserTabsState } from '../../common/bridge/browser';
import { callInFrame } from '../callInPage';
import { createTabForAutomation, loadSignedIn } from './automationTab';
import { automateTabs, type BrowserViewFacade } from './facade';
import { homeAddress, normalizeAddress } from './home';
import { leaveFreely, mayClose } from './leaving';
import type { BrowsedPage } from './pages';
import { tabsOwner } from './stage';
import type { Tabs } from './tabs';

const loadMs = 20_000;

/** For the home page, adds the search engine parameter. */
export function addressToLoad(input: unknown) {
  const address = normalizeAddress(input);
  return address === normalizeAddress('') ? homeAddress : address;
}

export function openTab(tabs: Tabs, address = homeAddress, activate = true) {
  const page = tabs.open(address, { activate });
  page.contents.loadURL(address).catch(() => {}); // the page displays the load error
  return page;
}

/** The last tab stays open and shows the home page. */
export function closeTab(tabs: Tabs, page: BrowsedPage) {
  if (tabs.all().length > 1) return tabs.close(page);
  leaveFreely(page.contents);
  page.contents.loadURL(homeAddress).catch(() => {}); // the home page is a bundled file
}

/** For the user: a page can ask them to stay. */
export async function closeTabIfAllowed(tabs: Tabs, page: BrowsedPage) {
  if ((await mayClose(page.contents)) && tabs.all().includes(page)) closeTab(tabs, page);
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

/** A run waits for the windows that its page opens. Those still open from the last run would be used again in their place if they kept their names. */
function forgetNames(tabs: Tabs, opener: WebContents) {
  for (const { contents } of tabs.openedBy(opener)) {
    callInFrame(contents, `window.name = ''`).catch(() => {}); // it has just closed
    forgetNames(tabs, contents);
  }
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
  const tabForAi = createTabForAutomation(tabs);
  const tabForRuns = createTabForAutomation(tabs);
  return {
    ...automateTabs(tabs, {
      getActiveWebContents,
      open: (url, isShown) => openTab(tabs, addressToLoad(url), isShown),
      close: page => page && closeTab(tabs, page),
    }),
    lockFitWidth,
    tabsOpenedBy: page => tabs.openedBy(page).map(({ contents }) => contents),
    forgetWindowNames: page => forgetNames(tabs, page),
    tabForRun: () => routedPage() ?? (isAvailable() ? tabForRuns(() => openTab(tabs)) : undefined),
    async navigatePage(page, url) {
      await loadSignedIn(loadMs, page, addressToLoad(url));
      return normalizeAddress(url);
    },
    async navigateActiveOrNew(url, newTab = false) {
      if (!isAvailable()) throw new Error('内嵌浏览器当前不可用');
      const address = addressToLoad(url);
      const page = routedPage() ?? (newTab ? tabs.open(address).contents : tabForAi(() => tabs.open(address)));
      await loadSignedIn(loadMs, page, address);
      return normalizeAddress(url);
    },
  };
}
