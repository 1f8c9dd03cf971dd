import type { WebContents } from 'electron';
import { isWebAddress } from '../../common/browser/address';
import type { BrowsedPage, OpenPage, PageEvents, TakeWindow, WantedWindow } from './pages';

export type ActivationReason = 'switch' | 'popup' | 'open' | 'closed';

interface Options {
  openPage: OpenPage;
  /** After every change of a tab, of their order or of the active one. */
  onChange(): void;
  /** A new tab, before it is active and loads. */
  onOpened?(page: BrowsedPage, address: string): void;
  onActivated?(page: BrowsedPage, reason: ActivationReason): void;
  onNavigate?: PageEvents['onNavigate'];
  /** The last tab closed itself. */
  onEmpty?(): void;
  now?(): number;
}

/** Tabs that have shown nothing yet, with the page that opened each: some are there for a download alone. */
export const emptyPopups = new WeakMap<WebContents, WebContents>();

/** How many tabs pages may open by themselves: so many at once, and so many in all. */
const popupLimit = { count: 5, everyMs: 10_000, open: 50 };

/** Tabs in their order, one of them active. New windows of their pages become tabs. */
export function createTabs({ openPage, onChange, onOpened, onActivated, onNavigate, onEmpty, now = Date.now }: Options) {
  let tabs: BrowsedPage[] = [];
  let active: BrowsedPage | undefined;
  const popups = new Set<BrowsedPage>();
  let recentPopups: number[] = [];
  const openers = new WeakMap<BrowsedPage, BrowsedPage>();

  function open(address: string, { activate = true, reason = 'open' as ActivationReason } = {}, made?: WebContents) {
    const page = openPage({ onChange, onNavigate, onNewWindow, onClosed }, made);
    tabs = [...tabs, page];
    onOpened?.(page, address);
    if (activate || !active) setActive(page, reason);
    else onChange();
    return page;
  }

  /** Makes a tab of a window that a page wants. Undefined where pages have opened more than anybody asked for. */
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
      // Into a blank one its opener may write.
      if (isWebAddress(url)) emptyPopups.set(page.contents, opener.contents);
      page.contents.once('did-navigate', () => emptyPopups.delete(page.contents));
      // What the runtime has made loads by itself, and knows its opener.
      if (!made) page.contents.loadURL(url, { httpReferrer: opener.contents.getURL() }).catch(() => {}); // the page shows what went wrong
      return page;
    };
  }
  // A page that nobody looks at doesn't come between the user and the one that is shown.
  const onNewWindow = (wanted: WantedWindow, opener: BrowsedPage) => takeWindow(wanted, opener, !wanted.inBackground && opener === active);

  function setActive(page: BrowsedPage, reason: ActivationReason) {
    active = page;
    onActivated?.(page, reason);
    onChange();
  }

  /** A page that closes itself, after a sign-in for example, leads back to the one that opened it. */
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
    /** By number or its text, as tasks name a tab. */
    find: (id: unknown) => tabs.find(page => String(page.id) === String(id)),
    /** Makes a tab; loading it is the caller's. */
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
    /** Closes all without a word. */
    dispose() {
      const closing = tabs;
      tabs = [];
      active = undefined;
      for (const page of closing) page.contents.close();
    },
  };
}
export type Tabs = ReturnType<typeof createTabs>;
