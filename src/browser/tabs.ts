import type { WebContents } from 'electron';
import { isWebAddress } from '../../common/browser/address';
import type { BrowsedPage, OpenPage, PageEvents } from './pages';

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

  function open(address: string, { activate = true, reason = 'open' as ActivationReason } = {}) {
    const page = openPage({ onChange, onNavigate, onNewWindow, onClosed: remove });
    tabs = [...tabs, page];
    onOpened?.(page, address);
    if (activate || !active) setActive(page, reason);
    else onChange();
    return page;
  }

  /** A tab for a page that asked for a window. Undefined where pages have opened more than anybody wants. */
  function openPopup(url: string, opener: BrowsedPage, activate: boolean) {
    if (!isWebAddress(url)) return undefined;
    recentPopups = recentPopups.filter(time => now() - time < popupLimit.everyMs);
    if (recentPopups.length >= popupLimit.count || popups.size >= popupLimit.open) return undefined;
    recentPopups.push(now());
    const page = open(url, { activate, reason: 'popup' });
    popups.add(page);
    emptyPopups.set(page.contents, opener.contents);
    page.contents.once('did-navigate', () => emptyPopups.delete(page.contents));
    page.contents.loadURL(url, { httpReferrer: opener.contents.getURL() }).catch(() => {}); // the page shows what went wrong
    return page;
  }
  // A page that nobody looks at doesn't come between the user and the one that is shown.
  const onNewWindow = (url: string, inBackground: boolean, opener: BrowsedPage) =>
    void openPopup(url, opener, !inBackground && opener === active);

  function setActive(page: BrowsedPage, reason: ActivationReason) {
    active = page;
    onActivated?.(page, reason);
    onChange();
  }

  function remove(page: BrowsedPage) {
    const place = tabs.indexOf(page);
    popups.delete(page);
    if (place < 0) return;
    tabs = tabs.filter(other => other !== page);
    if (page !== active) return onChange();
    active = undefined;
    const next = tabs[Math.min(place, tabs.length - 1)];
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
    openPopup,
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
