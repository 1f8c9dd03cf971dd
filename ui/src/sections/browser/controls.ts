import { useCallback, useEffect, useState } from 'react';
import type { BrowserBookmarks, BrowserTabsState, Qiwu } from '../../../../common/bridge';
import { sentenceOf, toast } from '../../kit';

export type BrowserControls = Qiwu['browser'];
/** Every change of bookmarks answers the new lists. */
export type BookmarksChange = ReturnType<BrowserControls['addBookmark']>;

interface Answer {
  ok?: boolean;
  error?: string;
}

/** Carries out a command and tells its failure. */
export async function command<Value extends Answer>(request: Promise<Value>, failure = '操作没有完成，请重试'): Promise<Value | undefined> {
  try {
    const answer = await request;
    if (answer?.ok !== false) return answer;
    toast.error(answer.error || failure);
  } catch (error) {
    toast.error(sentenceOf(error, failure));
  }
  return undefined;
}

const noTabs: BrowserTabsState = { activeId: null, tabs: [], zoomFactor: 1 };

/** The tabs, live. While the page is shown, the main process lays the active one over its place. */
export function useTabs(browser: BrowserControls, shown: boolean) {
  const [state, setState] = useState(noTabs);
  const [failure, setFailure] = useState('');
  const [attempt, setAttempt] = useState(0);
  useEffect(() => browser.onTabs(setState), [browser]);
  // Another attempt asks again.
  useEffect(() => {
    if (!shown) return;
    let gone = false;
    async function show() {
      const answer = await browser.setVisible(true);
      if (answer?.ok === false) throw new Error(answer.error);
      const next = await browser.getState();
      if (!gone) setState(next);
    }
    setFailure('');
    show().catch(error => !gone && setFailure(sentenceOf(error, '浏览器没有响应')));
    return () => {
      gone = true;
      browser.setVisible(false).catch(() => {}); // nothing was shown then
    };
  }, [browser, shown, attempt]);
  return { ...state, failure, retry: useCallback(() => setAttempt(count => count + 1), []) };
}

const noBookmarks: BrowserBookmarks = { bookmarks: [], folders: [] };

/** The bookmarks; every change answers the new lists. */
export function useBookmarks(browser: BrowserControls) {
  const [lists, setLists] = useState(noBookmarks);
  useEffect(() => {
    let gone = false;
    browser.getBookmarks().then(
      next => !gone && setLists(next),
      () => {}, // the page says already that the browser can't be reached
    );
    return () => {
      gone = true;
    };
  }, [browser]);
  const change = async (request: BookmarksChange) => {
    const answer = await command(request);
    if (answer?.bookmarks) setLists({ bookmarks: answer.bookmarks, folders: answer.folders });
  };
  return { ...lists, change };
}
