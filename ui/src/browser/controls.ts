/*
 * Connects the browser page to the desktop's main process, which owns the tabs and bookmarks. The
 * hooks keep copies for rendering: tabs are pushed through a subscription and also read once when
 * the page is shown, while bookmarks are read on mount and afterwards replaced by the lists that
 * each change answers. Commands report their failures as notices, whereas a failure to show the
 * browser is kept as state so that the page can offer another attempt.
 */
import { useCallback, useEffect, useState } from 'react';
import { qiwu } from '../app/desktop';
import { sentenceOf, toast } from '../kit';

export interface Tab {
  id: number;
  title: string;
  /** Empty for the home page. */
  url: string;
  favicon: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}
export interface TabsState {
  activeId: number | null;
  tabs: Tab[];
  zoomFactor: number;
}
export interface Bookmark {
  url: string;
  title: string;
  favicon: string;
  folderId: string | null;
}
export interface Bookmarks {
  bookmarks: Bookmark[];
  folders: { id: string; name: string }[];
}
interface Answer {
  ok?: boolean;
  error?: string;
}

/** What this page uses of the browser's main side. */
export interface BrowserControls {
  getState(): Promise<TabsState>;
  /**
   * Returns the function that ends the subscription.
   */
  onTabs(callback: (state: TabsState) => void): () => void;
  setVisible(visible: boolean): Promise<Answer>;
  newTab(url?: string): Promise<Answer>;
  closeTab(id: number): Promise<Answer>;
  activateTab(id: number): Promise<Answer>;
  reorderTab(fromId: number, toId: number): Promise<Answer>;
  navigate(id: number, url: string): Promise<Answer>;
  goBack(id: number): Promise<Answer>;
  goForward(id: number): Promise<Answer>;
  reload(id: number): Promise<Answer>;
  stop(id: number): Promise<Answer>;
  setZoomFactor(value: number): Promise<Answer>;
  getBookmarks(): Promise<Bookmarks>;
  addBookmark(bookmark: Partial<Bookmark>): Promise<Answer & Bookmarks>;
  removeBookmark(url: string): Promise<Answer & Bookmarks>;
  updateBookmark(url: string, patch: Partial<Bookmark>): Promise<Answer & Bookmarks>;
  moveBookmark(url: string, folderId: string | null): Promise<Answer & Bookmarks>;
  createFolder(name: string): Promise<Answer & Bookmarks>;
  renameFolder(id: string, name: string): Promise<Answer & Bookmarks>;
  removeFolder(id: string): Promise<Answer & Bookmarks>;
  recordStart(page: { url?: string; title?: string }): Promise<Answer>;
  recordStop(): Promise<unknown>;
  onRecordState(callback: (state: { recording: boolean; count: number }) => void): () => void;
}

/**
 * Undefined where the desktop bridge is absent, so it must be checked before use. The cast means
 * that the compiler doesn't compare this interface with what the bridge really offers.
 */
export const browserControls = qiwu?.browser as unknown as BrowserControls | undefined;

/** Carries out a command and tells its failure. */
export async function command<Value extends Answer>(request: Promise<Value>, failure = '操作没有完成，请重试'): Promise<Value | undefined> {
  try {
    const answer = await request;
    // Only an explicit false is a failure; an answer without the field, or no answer at all,
    // passes as success.
    if (answer?.ok !== false) return answer;
    toast.error(answer.error || failure);
  } catch (error) {
    toast.error(sentenceOf(error, failure));
  }
  return undefined;
}

const noTabs: TabsState = { activeId: null, tabs: [], zoomFactor: 1 };

/** The tabs, live. While the page is shown, the main process lays the active one over its place. */
export function useTabs(browser: BrowserControls, shown: boolean) {
  const [state, setState] = useState(noTabs);
  const [failure, setFailure] = useState('');
  const [attempt, setAttempt] = useState(0);
  // The subscription lasts as long as the page is mounted, even while it isn't shown. Spreading
  // over the empty state fills in fields that a message leaves out.
  useEffect(() => browser.onTabs(next => setState({ ...noTabs, ...next })), [browser]);
  // Another attempt asks again.
  useEffect(() => {
    if (!shown) return;
    let gone = false;
    async function show() {
      // The view is made visible before the state is read, and a refusal is thrown so that it ends
      // in the same failure text as a broken call.
      const answer = await browser.setVisible(true);
      if (answer?.ok === false) throw new Error(answer.error);
      const next = await browser.getState();
      // An answer that comes after hiding or after another attempt is ignored.
      if (!gone) setState({ ...noTabs, ...next });
    }
    setFailure('');
    show().catch(error => !gone && setFailure(sentenceOf(error, '浏览器没有响应')));
    return () => {
      gone = true;
      // Also runs before another attempt, which therefore hides the view and shows it again.
      browser.setVisible(false).catch(() => {}); // nothing was shown then
    };
  }, [browser, shown, attempt]);
  // The callback keeps its identity between renders, so it can be a dependency elsewhere.
  return { ...state, failure, retry: useCallback(() => setAttempt(count => count + 1), []) };
}

const noBookmarks: Bookmarks = { bookmarks: [], folders: [] };

/** The bookmarks; every change answers the new lists. */
export function useBookmarks(browser: BrowserControls) {
  const [lists, setLists] = useState(noBookmarks);
  useEffect(() => {
    let gone = false;
    browser.getBookmarks().then(
      next => !gone && setLists({ ...noBookmarks, ...next }),
      () => {}, // the page says already that the browser can't be reached
    );
    return () => {
      gone = true;
    };
  }, [browser]);
  // Takes a request that has already been started. When it fails, the command has told the user
  // and answers undefined, so the lists stay as they were.
  const change = async (request: Promise<Answer & Bookmarks>) => {
    const answer = await command(request);
    // Only the two lists are taken over, not the other fields of the answer.
    if (answer?.bookmarks) setLists({ bookmarks: answer.bookmarks, folders: answer.folders ?? [] });
  };
  return { ...lists, change };
}
