import type { BrowserWindow, WebContents } from 'electron';
import type { BrowsedPage } from './pages';
import type { Tabs } from './tabs';

/** A tab as exposed to automation. */
export interface AutomationTab {
  id: string;
  /** One-based. */
  index: number;
  title: string;
  url: string;
  active: boolean;
  favicon?: string;
  executing?: boolean;
}

/** The browser that a run, an agent or the recorder works on: the main window's, or a task's own. */
export interface BrowserViewFacade {
  /** Call this again before each group of operations: the user or the task may have switched tabs. */
  getActiveWebContents(): WebContents | null;
  /** Empty if there is no page. */
  getActiveTabUrl(): string;
  /** Only available on a task's own browser. */
  getOwnerWindow?(): BrowserWindow;
  listAutomationTabs(): AutomationTab[];
  /** Without `isShown`, the main window's browser leaves the tab in front that the user sees. The same goes for `switchAutomationTab`. */
  openAutomationTab(url?: string, isShown?: boolean): Promise<AutomationTab | undefined>;
  switchAutomationTab(id: string, isShown?: boolean): Promise<AutomationTab | undefined>;
  closeAutomationTab(id: string): Promise<AutomationTab | undefined>;
  /** Waits for the page to load, up to a time limit. In the main window's browser, a page on which the user works stays. */
  navigateActiveOrNew(url: string, newTab?: boolean): Promise<string>;
  /** Only in the main window's browser: the tab for a run that begins by opening an address, so that the user's pages stay as they are. */
  tabForRun?(): WebContents | undefined;
  /** Only in the main window's browser, for a run that begins on this page: its open windows aren't used again when it opens others. */
  forgetWindowNames?(page: WebContents): void;
  /** Only in the main window's browser: the tabs that a page has opened, oldest first. */
  tabsOpenedBy?(page: WebContents): WebContents[];
  /** Only for a run in the main window's browser: whether the run or one of its pages has opened this tab. The user may open others meanwhile. */
  isOpenedByRun?(id: string): boolean;
  /** Only in the main window's browser: like `navigateActiveOrNew`, for a particular page. */
  navigatePage?(page: WebContents, url: string): Promise<string>;
  /** Lays pages out at the width of a recording; 0 restores the user's zoom. */
  lockFitWidth(width: number): boolean;
}

export const unknownTab = '指定标签页不存在';

interface TabActions {
  getActiveWebContents(): WebContents | null;
  /** What this browser tells of a tab beyond the usual. */
  details?(page: BrowsedPage): Partial<AutomationTab>;
  open(url: string, isShown: boolean): BrowsedPage | Promise<BrowsedPage>;
  /** Runs after the tab has become the active one. */
  onSwitched?(page: BrowsedPage): void;
  close(page: BrowsedPage | undefined): void;
}

/** The part of the facade that every browser has in common: its list of tabs, and what automation does with them. */
export function automateTabs(tabs: Tabs, { getActiveWebContents, details, open, onSwitched, close }: TabActions) {
  const describe = (page: BrowsedPage): AutomationTab => ({
    id: String(page.id),
    index: tabs.all().indexOf(page) + 1,
    title: page.title,
    url: page.url,
    active: page === tabs.active(),
    ...details?.(page),
  });
  const activeRecord = () => {
    const page = tabs.active();
    return page && describe(page);
  };
  return {
    getActiveWebContents,
    getActiveTabUrl: () => urlOf(getActiveWebContents()),
    listAutomationTabs: () => tabs.all().map(describe),
    async openAutomationTab(url = '', isShown = true) {
      const page = await open(url, isShown);
      return tabs.all().includes(page) ? describe(page) : undefined;
    },
    async switchAutomationTab(id: string, isShown = true) {
      const page = tabs.find(id);
      if (!page) throw new Error(unknownTab);
      if (!isShown) return describe(page);
      tabs.activate(page);
      onSwitched?.(page);
      return activeRecord();
    },
    async closeAutomationTab(id: string) {
      close(tabs.find(id));
      return activeRecord();
    },
  };
}

export const urlOf = (contents: WebContents | null | undefined) => (contents && !contents.isDestroyed() ? contents.getURL() : '');
