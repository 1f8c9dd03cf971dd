import type { WebContents } from './webContents';

/** The zoom of each site, for each session. */
const siteZooms = new WeakMap<object, Map<string, number>>();

/** Unless a page's zoom is isolated, it is shared by all of the session's pages on the same site. */
export class PageZoom {
  mode: 'default' | 'isolated' = 'default';

  constructor(private readonly page: WebContents) {
    page.on('did-navigate', () => {
      if (this.#site) page.layout.setZoom(siteZooms.get(page.session)?.get(this.#site) ?? 1);
    });
  }

  /** Empty if the page's zoom isn't shared. */
  get #site() {
    const { url } = this.page.navigation;
    return this.mode === 'default' && URL.canParse(url) ? new URL(url).hostname : '';
  }

  set(factor: number) {
    const { layout, session } = this.page;
    layout.setZoom(factor);
    const site = this.#site;
    if (!site) return;
    siteZooms.set(session, (siteZooms.get(session) ?? new Map()).set(site, factor));
    for (const other of session.pages) if (other.zoom.#site === site) other.layout.setZoom(factor);
  }
}
