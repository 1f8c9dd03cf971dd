import type { HideRegionSelection, NavViewOptions, Rectangle } from '../../common/bridge/browser';
import { isWebAddress } from '../../common/browser/address';
import { originOf } from '../../common/originOf';
import { callInPage } from '../callInPage';
import { pageCall } from '../pageScript';
import type { Log } from '../shell';
import { createPageStyle, type RegionRules } from './hiddenRegions';
import { leave, leaveFreely, mayClose } from './leaving';
import type { BrowsedPage, OpenPage, PageEvents } from './pages';
import { within } from './waiting';

interface NavView {
  id: string;
  page: BrowsedPage;
  /** The configured address; the page itself may have been loaded from a sign-in ticket address. */
  sourceUrl: string;
  rules: RegionRules;
  version?: string;
  /** The application's present version, if the page shows an earlier one. */
  newVersion?: string;
  /** While its user is asked whether it may be closed. */
  closing?: Promise<boolean>;
  /** Whether the page's process has ended since it was opened. */
  hasCrashed: boolean;
  /** The page kept crashing, and now says so. */
  isGivenUp?: boolean;
  style: ReturnType<typeof createPageStyle>;
}

interface Options extends Required<Pick<PageEvents, 'onNavigate' | 'onNewWindow'>> {
  openPage: OpenPage;
  onOpened(page: BrowsedPage, address: string): void;
  onClosed(page: BrowsedPage): void;
  owner(): string | null;
  setOwner(owner: string | null): void;
  /** See the stage. */
  prepare(owner: string): () => void;
  area(): Rectangle | undefined;
  isPicked(page: BrowsedPage): boolean;
  /** The page of an application has loaded its new version. */
  onUpdated(navId: string): void;
  log: Log;
}

const ownerOf = (navId: string) => `nav:${navId}`;
const loadMs = 20_000;

/**
 * Hosted applications. Each keeps its view, with its sign-in and half-filled forms, while other sections are shown, and also when there is a new
 * version. A view is closed with its tab, after a crash, and when its account leaves; the next opening signs in again.
 */
export function createNavigationViews(options: Options) {
  const { openPage, owner, setOwner, prepare, log } = options;
  const views = new Map<string, NavView>();

  const restyle = ({ page, rules, style }: NavView) => style.apply(rules, options.isPicked(page), options.area());
  /** Also true if the page can't be queried. */
  const isSignedOut = async ({ page }: NavView) =>
    (await within(2000, callInPage(page.contents, pageCall('asksForSignIn', null)))) !== false;

  function forget(view: NavView) {
    if (views.get(view.id) !== view) return;
    views.delete(view.id);
    options.onClosed(view.page);
    if (owner() === ownerOf(view.id)) setOwner(null);
  }

  function create(id: string, url: string): NavView {
    const view = {} as NavView;
    const page = openPage({
      onNavigate(page) {
        void restyle(view);
        options.onNavigate(page);
      },
      onNewWindow: options.onNewWindow,
      onClosed: () => forget(view),
      // A hosted application has no tab whose title would say what happened.
      onGivenUp({ contents }) {
        const url = contents.getURL();
        view.isGivenUp = true;
        contents
          .loadURL('about:blank')
          .then(() => callInPage(contents, pageCall('showLoadFailure', { url, reason: 'CRASHED' })))
          .catch(() => {}); // the application was closed meanwhile
      },
    });
    const rules = { hideSiteNav: false, hideRules: [], origin: '' };
    Object.assign(view, { id, page, sourceUrl: '', rules, hasCrashed: false, style: createPageStyle(page) } satisfies NavView);
    page.contents.on('render-process-gone', () => {
      view.hasCrashed = true;
    });
    page.contents.on('did-navigate', () => {
      view.style.forget();
      if (!view.newVersion) return;
      view.version = view.newVersion;
      view.newVersion = undefined;
      options.onUpdated(id);
    });
    page.contents.on('dom-ready', () => void restyle(view)); // styles injected before this event may have been rejected
    views.set(id, view);
    options.onOpened(page, url);
    return view;
  }

  function close(view: NavView) {
    forget(view); // closing takes a moment, and the application may be reopened before it ends
    view.page.contents.close();
  }

  return {
    pageOf: (owner: unknown) => (typeof owner === 'string' ? views.get(owner.replace(/^nav:/, ''))?.page : undefined),
    /** The view's id, provided that its page is still on the application's own origin. */
    applicationOf(page: { id: number }, origin: string) {
      const view = [...views.values()].find(view => view.page.id === page.id);
      return view && [view.rules.origin, originOf(view.sourceUrl)].includes(origin) ? view.id : undefined;
    },
    all: () => Array.from(views.values(), ({ page }) => page),
    restyle(page: BrowsedPage) {
      const view = [...views.values()].find(view => view.page === page);
      if (view) void restyle(view);
    },

    /** Rejects if the navigation fails. */
    async open({
      navId,
      url = '',
      sourceUrl = '',
      version,
      borderRadius,
      deferAttach,
      hideSiteNav,
      hideRules,
    }: NavViewOptions & { navId: string }) {
      const id = typeof navId === 'string' ? navId.trim() : '';
      if (!id || (url && !isWebAddress(url))) return { ok: false };
      if (deferAttach && owner() === ownerOf(id)) setOwner(null);
      const show = deferAttach ? undefined : prepare(ownerOf(id));
      if (views.get(id)?.closing) await views.get(id)?.closing;
      const known = views.get(id);
      const view = known ?? create(id, url);
      const { page } = view;
      const mustLoad = url && (!known || page.crashed || page.contents.getURL() !== url);
      if (mustLoad && known && !page.crashed && !(await mayClose(page.contents))) {
        show?.();
        return { ok: true, id: String(page.id) };
      }
      view.sourceUrl = sourceUrl;
      if (!known || mustLoad) Object.assign(view, { version, newVersion: undefined });
      view.rules = {
        hideSiteNav: hideSiteNav === true,
        hideRules: Array.isArray(hideRules) ? (hideRules as HideRegionSelection[]) : [],
        origin: originOf(url) ?? '',
      };
      const radius = Number(borderRadius);
      page.view.setBorderRadius(Number.isFinite(radius) ? Math.max(0, radius) : 0);
      if (mustLoad) {
        leaveFreely(page.contents);
        const loaded = load(page, url);
        if (known || deferAttach) await loaded;
        else loaded.catch(() => {}); // the page shows what went wrong
      }
      if (views.get(id) !== view) return { ok: false }; // closed meanwhile
      show?.();
      await restyle(view);
      return { ok: true, id: String(page.id) };
    },

    async restore({ navId, sourceUrl, version }: { navId: string; sourceUrl?: string; version?: string }) {
      if (views.get(navId)?.closing) await views.get(navId)?.closing;
      const view = views.get(navId);
      if (view?.hasCrashed) close(view);
      if (!view || view.hasCrashed || !sourceUrl || view.sourceUrl !== sourceUrl) return { ok: false };
      const url = view.page.contents.getURL();
      if (!URL.canParse(url) || new URL(url).pathname.split('/').includes('login')) return { ok: false };
      const show = prepare(ownerOf(navId));
      if (await isSignedOut(view)) return { ok: false, loginRequired: true };
      if (views.get(navId) !== view) return { ok: false }; // closed meanwhile
      show();
      await restyle(view);
      if (version && view.version) view.newVersion = version === view.version ? undefined : version;
      return { ok: true, id: String(view.page.id), reloaded: false, isOutdated: view.newVersion !== undefined };
    },

    reload(navId: string) {
      const view = views.get(navId);
      if (!view) return { ok: false, error: '应用网页尚未加载完成' };
      if (view.isGivenUp) return { ok: false, mustReopen: true };
      try {
        leave(view.page.contents, () => view.page.contents.reload());
        return { ok: true };
      } catch (error) {
        log('error', `[browser] 刷新应用失败：${(error as Error).message}`);
        return { ok: false, error: '刷新应用失败' };
      }
    },

    /** Not `ok` if the page has asked its user to stay, and they do. */
    async close(navId: string) {
      const view = views.get(navId);
      if (!view) return { ok: true };
      view.closing ??= mayClose(view.page.contents).then(ok => {
        if (ok) close(view);
        view.closing = undefined;
        return ok;
      });
      return { ok: await view.closing };
    },
    /** Called when the account that is signed in to the applications leaves. */
    closeAll() {
      for (const view of [...views.values()]) close(view);
    },
  };
}

/** Rejects if the page fails to load; a page that never stops loading counts as loaded. */
async function load({ contents }: BrowsedPage, url: string) {
  let failure: Error | undefined;
  const loaded = contents.loadURL(url).catch((error: Error & { code?: string }) => {
    // An immediate redirect aborts the load but is not a failure.
    if (error.code !== 'ERR_ABORTED') failure = error;
  });
  await within(loadMs, loaded);
  if (failure) throw failure;
}
