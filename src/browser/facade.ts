import type { BrowserWindow, WebContents } from 'electron';
import type { BrowsedPage } from './pages';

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
  openAutomationTab(url?: string): Promise<AutomationTab | undefined>;
  switchAutomationTab(id: string): Promise<AutomationTab | undefined>;
  closeAutomationTab(id: string): Promise<AutomationTab | undefined>;
  /** Waits for the page to load, up to a time limit. In the main window's browser, a page on which the user works stays. */
  navigateActiveOrNew(url: string, newTab?: boolean): Promise<string>;
  /** Only in the main window's browser: the tabs that a page has opened, oldest first. */
  tabsOpenedBy?(page: WebContents): WebContents[];
  /** Only in the main window's browser: like `navigateActiveOrNew`, for a particular page. */
  navigatePage?(page: WebContents, url: string): Promise<string>;
  /** Lays pages out at the width of a recording; 0 restores the user's zoom. */
  lockFitWidth(width: number, recordedZoom?: number, reset?: boolean): boolean;
}

export const toAutomationTab = (page: BrowsedPage, index: number, active?: BrowsedPage): AutomationTab => ({
  id: String(page.id),
  index: index + 1,
  title: page.title,
  url: page.url,
  active: page === active,
});

export const urlOf = (contents: WebContents | null | undefined) => (contents && !contents.isDestroyed() ? contents.getURL() : '');
