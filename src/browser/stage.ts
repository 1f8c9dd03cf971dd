import type { BrowserWindow } from 'electron';
import type { Rectangle } from '../../common/bridge/browser';
import { createOverlayFreeze } from './overlayFreeze';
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
  let area: Rectangle | undefined;
  let attached: { window: BrowserWindow; page: BrowsedPage } | undefined;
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

  /** Positions the current owner's view and removes all others. */
  function arrange() {
    const window = mainWindow();
    const page = freeze.isDetached() || !area ? undefined : shownPage();
    const before = attached;
    attached = page && window && !window.isDestroyed() ? { window, page } : undefined;
    if (attached && area) {
      attached.page.view.setBounds(area);
      if (before?.window !== window || before?.page !== page) attached.window.contentView.addChildView(attached.page.view);
      // Move the keyboard focus to the new page only if the previous page had it.
      if (before && before.page !== page && isFocused(before.page)) attached.page.contents.focus();
    }
    if (before && before.page !== attached?.page && !before.window.isDestroyed())
      before.window.contentView.removeChildView(before.page.view);
    onArranged();
  }

  function focusHost() {
    const window = mainWindow();
    if (window && !window.isDestroyed() && window.isFocused()) window.webContents.focus();
  }

  return {
    freeze,
    shownPage,
    owner: () => owner,
    /** Undefined until the product UI has reported the area. */
    area: () => area,
    /** The size at which pages are laid out. */
    size: () => ({ ...(area ?? sizeBeforeShown), x: 0, y: 0 }),
    setArea(next: Rectangle) {
      area = next;
      arrange();
    },
    setOwner(next: string | null) {
      owner = next;
      arrange();
      freeze.pageChanged();
      if (!attached) focusHost();
      onShown();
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
      freeze.reset(); // the dialogs that froze the page were unloaded with the old document
      arrange();
    },
  };
}
export type Stage = ReturnType<typeof createStage>;

const isFocused = ({ contents }: BrowsedPage) => !contents.isDestroyed() && contents.isFocused();
