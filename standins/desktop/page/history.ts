import { setTimeout as sleep } from 'node:timers/promises';
import type { DevtoolsSession } from '../chromium/devtools';
import type { WebContents } from './webContents';

interface Entry {
  id: number;
  url: string;
  title: string;
}

const retryMs = 10;
const maxRetries = 20;

/** The page's navigation history. Callers read it synchronously, so it is cached here and corrected from the browser's list. */
export class NavigationHistory {
  #entries: Entry[] = [];
  #index = -1;
  /** The address that the page has reported last. */
  #url = '';

  constructor(private readonly page: WebContents) {}

  attach(session: DevtoolsSession) {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#arrived(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.page.frames.main.id) this.#arrived(url);
    });
    session.on('Page.loadEventFired', () => void this.#read().catch(() => {}));
  }

  canGoBack = () => this.#index > 0;
  canGoForward = () => this.#index < this.#entries.length - 1;
  goBack = () => this.goToOffset(-1);
  goForward = () => this.goToOffset(1);
  goToOffset = (offset: number) => this.goToIndex(this.#index + offset);
  goToIndex(index: number) {
    if (!this.#entries[index]) return;
    // an entry's id changes when its address is reloaded, so look it up now
    const navigation = this.#read().then(() => this.page.command('Page.navigateToHistoryEntry', { entryId: this.#entries[index].id }));
    navigation.catch(() => {}); // the page is closing, or the entry was just removed
  }
  length = () => this.#entries.length;
  clear() {
    // a read that was already in progress returns the old list, so read again
    const cleared = this.page.command('Page.resetNavigationHistory').then(() => this.#read());
    cleared.catch(() => {}); // the page is closing
    this.#entries = this.#entries.slice(this.#index, this.#index + 1);
    this.#index = this.#entries.length - 1;
  }

  #arrived(url: string) {
    this.#url = url;
    // Apply the likely new state immediately, for the navigation's listeners, then read the actual one.
    const known = [-1, 1, 0].find(offset => this.#entries[this.#index + offset]?.url === url);
    if (known !== undefined) this.#index += known;
    else {
      this.#entries = [...this.#entries.slice(0, this.#index + 1), { id: -1, url, title: '' }];
      this.#index = this.#entries.length - 1;
    }
    this.#read().catch(() => {});
  }

  async #read(retries = maxRetries): Promise<void> {
    const { entries, currentIndex } = await this.page.command('Page.getNavigationHistory');
    // The browser may still have the old list when the page reports its new document.
    if (retries > 0 && this.#url && entries[currentIndex]?.url !== this.#url) {
      await sleep(retryMs);
      return this.#read(retries - 1);
    }
    // ignore the initial blank page of every target
    const blank = entries[0]?.url === 'about:blank' && entries[0].transitionType === 'auto_toplevel' ? 1 : 0;
    this.#entries = entries.slice(blank).map(({ id, url, title }) => ({ id, url, title }));
    this.#index = currentIndex - blank;
  }
}
