import { useCallback, useEffect, useState } from 'react';
import type { BrowserBookmarks, BrowserTabsState, Qiwu } from '../../../../common/bridge';
import { sentenceOf, toast } from '../../kit';

export type BrowserControls = Qiwu['browser'];
/** Every bookmark change returns the updated lists. */
export type BookmarksChange = ReturnType<BrowserControls['addBookmark']>;

interface Answer {
  ok?: boolean;
  error?: string;
}

/** Runs a bridge command and shows its failure as a toast. */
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

/** The current tabs. While `shown`, the main process displays the active tab's native view. */
export function useTabs(browser: BrowserControls, shown: boolean) {
  const [state, setState] = useState(noTabs);
  const [failure, setFailure] = useState('');
  const [attempt, setAttempt] = useState(0);
  useEffect(() => browser.onTabs(setState), [browser]);
  // `attempt` is a dependency so that a retry runs the effect again.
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
      browser.setVisible(false).catch(() => {}); // the view was not visible in that case
    };
  }, [browser, shown, attempt]);
  return { ...state, failure, retry: useCallback(() => setAttempt(count => count + 1), []) };
}

const noBookmarks: BrowserBookmarks = { bookmarks: [], folders: [] };

/** The bookmarks, updated from the response to each change. */
export function useBookmarks(browser: BrowserControls) {
  const [lists, setLists] = useState(noBookmarks);
  useEffect(() => {
    let gone = false;
    browser.getBookmarks().then(
      next => !gone && setLists(next),
      () => {}, // `useTabs` already reports an unreachable browser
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
