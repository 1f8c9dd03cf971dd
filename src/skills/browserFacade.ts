import type { BrowserWindow, WebContents } from 'electron';

/** A tab as automation knows it. */
export interface AutomationTab {
  id: string;
  /** From 1. */
  index: number;
  title: string;
  url: string;
  active: boolean;
}

/** The browser that a run works on: the main window's, or a task's own. */
export interface BrowserViewFacade {
  /** Asked anew before each group of operations: the user and the task switch tabs. */
  getActiveWebContents(): WebContents | null;
  getOwnerWindow?(): BrowserWindow;
  listAutomationTabs(): AutomationTab[];
  openAutomationTab(url?: string): Promise<AutomationTab | undefined>;
  switchAutomationTab(id: string): Promise<AutomationTab | undefined>;
  closeAutomationTab(id: string): Promise<AutomationTab | undefined>;
  /** Waits for the load, for a limited time. */
  navigateActiveOrNew(url: string, newTab?: boolean): Promise<unknown>;
  /** Lays pages out at the width of a recording; 0 gives them back the user's zoom. */
  lockFitWidth(width: number, recordedZoom?: number): unknown;
}
