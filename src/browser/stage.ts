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
  /** Another owner, or another page of the same one, is shown. */
  onShown(): void;
  onFreeze: Parameters<typeof createOverlayFreeze>[0]['push'];
}

/** The area of the main window in which one browsed page at a time lies over the product UI. */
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

  /** Puts the view of the current owner into its place and takes every other one away. */
  function arrange() {
    const window = mainWindow();
    const page = freeze.isDetached() || !area ? undefined : shownPage();
    const before = attached;
    attached = page && window && !window.isDestroyed() ? { window, page } : undefined;
    if (attached && area) {
      attached.page.view.setBounds(area);
      if (before?.window !== window || before?.page !== page) attached.window.contentView.addChildView(attached.page.view);
      // The keyboard stays with the browser when it was there, and with whoever else has it.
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
    /** Undefined until the product UI has said where it is. */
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
    /** The owner has another page now. */
    pageChanged() {
      arrange();
      freeze.pageChanged();
      onShown();
    },
    /** The main window's page starts anew: it will say again what is to be shown. */
    reset() {
      owner = null;
      freeze.reset(); // whoever held the page still has gone with the old document
      arrange();
    },
  };
}
export type Stage = ReturnType<typeof createStage>;

const isFocused = ({ contents }: BrowsedPage) => !contents.isDestroyed() && contents.isFocused();
