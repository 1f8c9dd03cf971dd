import { type WebContents, webContents } from 'electron';
import type { AutomationTab, BrowserViewFacade } from '../browser';
import { addressOf } from './transport';

/**
 * The user's browser as a run sees it: the run keeps the tab on which it started, whatever the user looks at meanwhile. It changes to another
 * one only by its own steps, or when its page opens a window. If it begins by opening an address, that isn't the tab in which the user works.
 * The tab in front changes with it only while that is the run's: the user may be writing in another one.
 */
export function keepOwnTab(browser: BrowserViewFacade, opensAddress = false): BrowserViewFacade {
  const { tabsOpenedBy, navigatePage } = browser;
  if (!tabsOpenedBy || !navigatePage) return browser; // a task's own window
  function begin(): WebContents | undefined {
    const page = (opensAddress && browser.tabForRun?.()) || browser.getActiveWebContents();
    if (page) browser.forgetWindowNames?.(page);
    return page ?? undefined;
  }
  let own = begin();
  const openers: WebContents[] = [];
  const usedPages = new Set<WebContents>();
  const openedBySteps = new Set<string>();
  // Tabs that a page has opened before the run are the user's.
  const known = new WeakSet(browser.listAutomationTabs().flatMap(({ id }) => webContents.fromId(Number(id)) ?? []));
  const isOpen = (page?: WebContents): page is WebContents => page !== undefined && !page.isDestroyed();

  function current(): WebContents | null {
    // After a sign-in in a window of its own, for example, its opener goes on.
    while (own && !isOpen(own)) own = openers.pop();
    own ??= begin(); // the user may have closed it
    if (!own) return null;
    usedPages.add(own);
    for (const opened of tabsOpenedBy!(own).filter(page => !known.has(page))) {
      known.add(opened);
      openers.push(own);
      own = opened;
    }
    return own;
  }
  function moveTo(tab: AutomationTab | undefined) {
    own = (tab && webContents.fromId(Number(tab.id))) || own;
    return tab;
  }
  const markOwn = (tab: AutomationTab | undefined) => tab && markActive(tab);
  const isInFront = () => browser.listAutomationTabs().some(({ id, active }) => active && Number(id) === current()?.id);
  const switchTo = async (id: string) => markOwn(moveTo(await browser.switchAutomationTab(id, isInFront())));
  const markActive = (tab: AutomationTab) => ({ ...tab, active: Number(tab.id) === current()?.id });

  return {
    ...browser,
    getActiveWebContents: current,
    getActiveTabUrl: () => addressOf(current()),
    listAutomationTabs: () => browser.listAutomationTabs().map(markActive),
    isOpenedByRun(id) {
      const opened = new Set([...usedPages].flatMap(tabsOpenedBy));
      for (const page of opened) for (const next of tabsOpenedBy(page)) opened.add(next);
      return openedBySteps.has(id) || [...opened].some(page => String(page.id) === id);
    },
    async openAutomationTab(url) {
      const opener = current();
      const tab = await browser.openAutomationTab(url, isInFront());
      if (tab) openedBySteps.add(tab.id);
      if (tab && opener) openers.push(opener);
      return markOwn(moveTo(tab));
    },
    switchAutomationTab: switchTo,
    async closeAutomationTab(id) {
      const tabs = browser.listAutomationTabs();
      const before = openers.findLast(page => isOpen(page) && page.id !== Number(id) && tabs.some(tab => Number(tab.id) === page.id));
      if (before && current()?.id === Number(id)) await switchTo(String(before.id));
      const left = await browser.closeAutomationTab(id);
      if (current()?.id === Number(id)) moveTo(left);
      return browser
        .listAutomationTabs()
        .map(markActive)
        .find(({ active }) => active);
    },
    async navigateActiveOrNew(url, newTab) {
      const page = newTab ? null : current();
      return page ? navigatePage(page, url) : browser.navigateActiveOrNew(url, newTab);
    },
  };
}
