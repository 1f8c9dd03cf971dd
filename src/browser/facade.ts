import type { BrowserWindow, WebContents } from 'electron';
import type { BrowsedPage } from './pages';

/** A tab as automation knows it. */
export interface AutomationTab {
  id: string;
  /** From 1. */
  index: number;
  title: string;
  url: string;
  active: boolean;
  favicon?: string;
  executing?: boolean;
}

/** The browser that a run, an agent or the recorder works on: the main window's, or a task's own. */
export interface BrowserViewFacade {
  /** Asked anew before each group of operations: the user and the task switch tabs. */
  getActiveWebContents(): WebContents | null;
  /** Empty without a page. */
  getActiveTabUrl(): string;
  /** Only of a task's own browser. */
  getOwnerWindow?(): BrowserWindow;
  listAutomationTabs(): AutomationTab[];
  openAutomationTab(url?: string): Promise<AutomationTab | undefined>;
  switchAutomationTab(id: string): Promise<AutomationTab | undefined>;
  closeAutomationTab(id: string): Promise<AutomationTab | undefined>;
  /** Waits for the load, for a limited time. */
  navigateActiveOrNew(url: string, newTab?: boolean): Promise<string>;
  /** Lays pages out at the width of a recording; 0 gives them back the user's zoom. */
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
