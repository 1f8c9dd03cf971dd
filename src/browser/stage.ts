import type { BrowserWindow } from 'electron';
import type { Rectangle } from '../../common/bridge/browser';
import { createOverlayFreeze } from './overlayFreeze';
import { createPageStack } from './pageStack';
import type { BrowsedPage } from './pages';

/** The owner of the tabs; a hosted application's view is owned by "nav:" and its id. */
export const tabsOwner = 'browser';
const sizeBeforeShown = { x: 0, y: 0, width: 1280, height: 800 };

interface Options {
  mainWindow(): BrowserWindow | undefined;
  /** The page that an owner shows. */
  pageOf(owner: string | null): BrowsedPage | undefined;
  onArranged(): void;
  /** Called when a different owner, or a different page of the same owner, is shown. */
  onShown(): void;
  onFreeze: Parameters<typeof createOverlayFreeze>[0]['push'];
}

/** The area of the main window where one browsed page at a time is shown over the product UI. */
export function createStage({ mainWindow, pageOf, onArranged, onShown, onFreeze }: Options) {
  let owner: string | null = null;
  /** The last page that was announced by `prepare` and is still wanted. */
  let prepared: { owner: string } | undefined;
  let area: Rectangle | undefined;
  let attached: BrowsedPage | undefined;
  const stack = createPageStack();
  const shownPage = () => pageOf(owner);
  const freeze = createOverlayFreeze({
    shown() {
      const page = shownPage();
      return page && area ? { contents: page.contents, owner } : undefined;
    },
    arrange,
    focusHost,
    push: onFreeze,
  });

  /** Positions the current owner's view and hides all others. */
  function arrange() {
    const window = mainWindow();
    const before = attached;
    attached = window && !window.isDestroyed() && !freeze.isDetached() && area ? shownPage() : undefined;
    const hadFocus = before && before !== attached && isFocused(before);
    if (window && !window.isDestroyed()) stack.arrange({ window, area: area ?? sizeBeforeShown }, attached);
    // Move the keyboard focus to the new page only if the previous page had it.
    if (hadFocus) attached?.contents.focus();
    onArranged();
  }

  function focusHost() {
    const window = mainWindow();
    if (window && !window.isDestroyed() && window.isFocused()) window.webContents.focus();
  }

  function setOwner(next: string | null) {
    if (next) prepared = undefined;
    owner = next;
    arrange();
    freeze.pageChanged();
    if (!attached) focusHost();
    onShown();
  }

  return {
    freeze,
    shownPage,
    owner: () => owner,
    /** Call for every page that can be shown here, before it loads. */
    add(page: BrowsedPage) {
      stack.add(page);
      arrange();
    },
    /** Undefined until the product UI has reported the area. */
    area: () => area,
    /** The size at which pages are laid out. */
    size: () => ({ ...(area ?? sizeBeforeShown), x: 0, y: 0 }),
    setArea(next: Rectangle) {
      area = next;
      arrange();
    },
    setOwner,
    /** Call before an owner's page is loaded. The returned function shows it, unless the user has gone elsewhere in the meantime. */
    prepare(next: string) {
      const own = { owner: next };
      prepared = own;
      return () => {
        if (prepared === own) setOwner(next);
      };
    },
    /** Hides an owner's page, also one that is only being prepared. Returns false if another one is shown. */
    release(left: string): boolean {
      if (prepared?.owner === left) prepared = undefined;
      if (owner !== left) return false;
      setOwner(null);
      return true;
    },
    /** Call when the owner's page has changed. */
    pageChanged() {
      arrange();
      freeze.pageChanged();
      onShown();
    },
    /** Call when the main window's page reloads; it will report again what to show. */
    reset() {
      owner = null;
      prepared = undefined;
      freeze.reset(); // the dialogs that froze the page were unloaded with the old document
      arrange();
    },
  };
}
export type Stage = ReturnType<typeof createStage>;

const isFocused = ({ contents }: BrowsedPage) => !contents.isDestroyed() && contents.isFocused();
