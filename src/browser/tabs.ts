import type { WebContents } from 'electron';
import { isWebAddress } from '../../common/browser/address';
import type { BrowsedPage, OpenPage, PageEvents, TakeWindow, WantedWindow } from './pages';
import { hearActs } from './taskPage';

export type ActivationReason = 'switch' | 'popup' | 'open' | 'closed';

interface Options {
  openPage: OpenPage;
  /** Called after every change to a tab, to their order or to the active tab. */
  onChange(): void;
  /** Called for a new tab, before it is activated and loaded. */
  onOpened?(page: BrowsedPage, address: string): void;
  onActivated?(page: BrowsedPage, reason: ActivationReason): void;
  onNavigate?: PageEvents['onNavigate'];
  onShortcut?: PageEvents['onShortcut'];
  /** Called when the last tab has closed itself. */
  onEmpty?(): void;
  now?(): number;
}

/** Maps each tab that hasn't shown content yet to its opener. Some of these tabs exist only for a download. */
export const emptyPopups = new WeakMap<WebContents, WebContents>();

/** Limits for tabs opened without a user gesture: `count` within `everyMs`, and `open` in total. */
const popupLimit = { count: 5, everyMs: 10_000, open: 50 };

/** An ordered list of tabs, one of them active. Windows opened by their pages become tabs. */
export function createTabs({ openPage, onChange, onOpened, onActivated, onNavigate, onShortcut, onEmpty, now = Date.now }: Options) {
  let tabs: BrowsedPage[] = [];
  let active: BrowsedPage | undefined;
  const popups = new Set<BrowsedPage>();
  let recentPopups: number[] = [];
  const openers = new WeakMap<BrowsedPage, BrowsedPage>();

  function open(address: string, { activate = true, reason = 'open' as ActivationReason } = {}, made?: WebContents) {
    const page = openPage({ onChange, onNavigate, onNewWindow, onClosed, onShortcut }, made);
    tabs = [...tabs, page];
    // A click can open several windows, and those can open more. A task clicks so often that it would reach the limit.
    hearActs(page.contents, () => {
      recentPopups = [];
    });
    onOpened?.(page, address);
    if (activate || !active) setActive(page, reason);
    else onChange();
    return page;
  }

  /** Turns a page's window request into a tab. Returns undefined if the popup limit is exceeded. */
  function takeWindow({ url, isAskedFor }: WantedWindow, opener: BrowsedPage, activate: boolean): TakeWindow | undefined {
    if (!isWebAddress(url) && !/^(about:blank|blob:.*)?$/i.test(url)) return undefined;
    if (!isAskedFor) {
      recentPopups = recentPopups.filter(time => now() - time < popupLimit.everyMs);
      if (recentPopups.length >= popupLimit.count || popups.size >= popupLimit.open) return undefined;
      recentPopups.push(now());
    }
    return made => {
      const page = open(url, { activate, reason: 'popup' }, made);
      openers.set(page, opener);
      if (!isAskedFor) popups.add(page);
      // A blank popup doesn't count as empty: its opener may write content into it.
      if (isWebAddress(url)) emptyPopups.set(page.contents, opener.contents);
      page.contents.once('did-navigate', () => emptyPopups.delete(page.contents));
      // Contents created by the runtime load on their own and already have their opener.
      if (!made) page.contents.loadURL(url, { httpReferrer: opener.contents.getURL() }).catch(() => {}); // the page displays the load error
      return page;
    };
  }
  // A tab opened by a background page is not activated.
  const onNewWindow = (wanted: WantedWindow, opener: BrowsedPage) => takeWindow(wanted, opener, !wanted.inBackground && opener === active);

  function setActive(page: BrowsedPage, reason: ActivationReason) {
    active = page;
    onActivated?.(page, reason);
    onChange();
  }

  /** When a page closes itself, after a sign-in for example, its opener is activated. */
  const onClosed = (page: BrowsedPage) => remove(page, openers.get(page));

  function remove(page: BrowsedPage, successor?: BrowsedPage) {
    const place = tabs.indexOf(page);
    popups.delete(page);
    if (place < 0) return;
    tabs = tabs.filter(other => other !== page);
    if (page !== active) return onChange();
    active = undefined;
    const next = tabs.find(other => other === successor) ?? tabs[Math.min(place, tabs.length - 1)];
    if (next) setActive(next, 'closed');
    else {
      onChange();
      onEmpty?.();
    }
  }

  return {
    all: (): readonly BrowsedPage[] => tabs,
    active: () => active,
    /** Accepts the id as a number or as a string, which is how tasks pass it. */
    find: (id: unknown) => tabs.find(page => String(page.id) === String(id)),
    /** The tabs that a page has opened, oldest first. */
    openedBy: (opener: WebContents) => tabs.filter(page => openers.get(page)?.contents === opener).sort((one, other) => one.id - other.id),
    /** Creates a tab; the caller loads it. */
    open,
    takeWindow,
    activate: (page: BrowsedPage, reason: ActivationReason = 'switch') => setActive(page, reason),
    /** Puts a tab just before another one. */
    reorder(moved: BrowsedPage, before: BrowsedPage) {
      if (moved === before) return;
      const others = tabs.filter(page => page !== moved);
      others.splice(others.indexOf(before), 0, moved);
      tabs = others;
      onChange();
    },
    close(page: BrowsedPage) {
      remove(page);
      page.contents.close();
    },
    /** Closes all tabs without calling the listeners. */
    dispose() {
      const closing = tabs;
      tabs = [];
      active = undefined;
      for (const page of closing) page.contents.close();
    },
  };
}
export type Tabs = ReturnType<typeof createTabs>;
