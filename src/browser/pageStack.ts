import type { BrowserWindow, Rectangle } from 'electron';
import { callInFrame } from '../callInPage';
import { pictureOf } from '../pagePicture';
import { createPageFocus } from './pageFocus';
import type { BrowsedPage } from './pages';
import { isTaskPage, watchTasks } from './taskPage';
import { within } from './waiting';

/** A page that is awake draws its next frame within this time. */
const awakeMs = 300;

type Page = Pick<BrowsedPage, 'view' | 'contents'>;
interface Place {
  window: BrowserWindow;
  area: Rectangle;
}

/**
 * Pages in the same area of a window, of which at most one is shown. The others stay in the window, invisible: the runtime draws no frames
 * for a view outside a window, so a task would stand still in it.
 */
export function createPageStack() {
  const pages = new Set<Page>();
  const withDocument = new WeakSet<Page>();
  const visible = new WeakMap<Page, boolean>();
  let place: Place | undefined;
  let shown: Page | undefined;
  /** The page that shows a video, for example, on the whole screen. */
  let fullScreen: Page | undefined;
  const focus = createPageFocus(() => shown?.contents);
  const isOnScreen = (page: Page) =>
    page === shown && place !== undefined && !place.window.isDestroyed() && place.window.isVisible() && !place.window.isMinimized();

  /** A document that loads while its page isn't on the screen draws no frames until the first screenshot of it. */
  async function wake(page: Page) {
    const mayNeedIt = () => !page.contents.isDestroyed() && !isOnScreen(page);
    if (!mayNeedIt()) return;
    const draws = await within(awakeMs, callInFrame(page.contents, 'new Promise(done => requestAnimationFrame(() => done(true)))'));
    if (!draws && mayNeedIt()) await within(awakeMs, pictureOf(page.contents, { x: 0, y: 0, width: 1, height: 1 }));
  }

  function followWindow(window: BrowserWindow) {
    focus.follow(window);
    window.on('resize', () => {
      for (const page of pages) if (page === fullScreen || isTaskPage(page.contents)) arrangePage(page);
    });
  }

  function setFullScreen(page: Page | undefined) {
    const changed = page ?? fullScreen;
    fullScreen = page;
    if (changed) arrangePage(changed);
  }

  function arrangePage(page: Page) {
    if (!place || place.window.isDestroyed() || page.contents.isDestroyed()) return;
    const { window, area } = place;
    const { view } = page;
    if (!window.contentView.children.includes(view)) window.contentView.addChildView(view);
    const [width, height] = window.getContentSize();
    if (page === shown) view.setBounds(page === fullScreen ? { x: 0, y: 0, width, height } : area);
    const mustDraw = !withDocument.has(page) || isTaskPage(page.contents);
    // Until its first document, and for a task, the page must be visible, so it covers the window's last pixel.
    if (page !== shown && mustDraw) view.setBounds({ ...area, x: width - 1, y: height - 1 });
    const isVisible = page === shown || mustDraw;
    if (visible.get(page) === isVisible) return;
    visible.set(page, isVisible);
    view.setVisible(isVisible);
  }

  return {
    /** Call before the page loads its first document. */
    add(page: Page) {
      pages.add(page);
      watchTasks(page.contents, () => arrangePage(page));
      page.contents.once('did-navigate', () => {
        withDocument.add(page);
        arrangePage(page);
      });
      page.contents.on('focus', focus.gained);
      page.contents.on('enter-html-full-screen', () => setFullScreen(page));
      page.contents.on('leave-html-full-screen', () => setFullScreen(undefined));
      page.contents.on('did-navigate', () => void wake(page));
      page.contents.on('did-stop-loading', () => void wake(page));
      page.contents.once('destroyed', () => {
        pages.delete(page);
        if (shown === page) shown = undefined;
        if (fullScreen === page) fullScreen = undefined;
      });
      arrangePage(page);
    },
    /** Shows one of the pages, or none. */
    arrange(next: Place, page: Page | undefined) {
      if (next.window !== place?.window) followWindow(next.window);
      place = next;
      shown = page;
      for (const each of pages) arrangePage(each);
    },
  };
}
