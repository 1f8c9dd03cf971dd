// Handles the product UI's requests to the browser in the main window.
import { browserBridge } from '../../common/bridge/browser';
import type { Ipc } from '../ipc';
import { unknownTab } from './facade';
import { homeAddress } from './home';
import { leave } from './leaving';
import type { createNavigationViews } from './navigationViews';
import type { BrowsedPage } from './pages';
import { requestDevice } from './permissions';
import { type Stage, tabsOwner } from './stage';
import type { Tabs } from './tabs';
import { addressToLoad, closeTabIfAllowed, describeTabs, openTab } from './userTabs';
import { toZoomFactor } from './zoom';

/** `onUserNavigation` is called when the user begins to take a page to another address. */
export function handleTabs(
  ipc: Ipc,
  tabs: Tabs,
  userZoom: { get(): number; set(factor: number): void },
  onUserNavigation: (page: BrowsedPage) => void,
) {
  // `ok` tells only whether the id was found. The result of `act` is dropped, so the reply does
  // not wait for a promise that it returns.
  const withTab = (id: unknown, act: (page: BrowsedPage) => unknown) => {
    const page = tabs.find(id);
    if (!page) return { ok: false, error: unknownTab };
    act(page);
    return { ok: true };
  };
  /** Resolves to whether the user has left the page. */
  const go = (page: BrowsedPage, act: () => void) =>
    new Promise<boolean>(done => {
      // `onUserNavigation` runs before the promise resolves, and not at all if the user chooses to
      // stay.
      leave(page.contents, act, isLeaving => {
        if (isLeaving) onUserNavigation(page);
        done(isLeaving);
      });
    });
  // Resolves with the decision to leave, not with the end of loading, because `loadURL` is not
  // awaited. Without the empty `catch`, a failed load would become an unhandled rejection.
  const load = (page: BrowsedPage, url: unknown) => go(page, () => void page.contents.loadURL(addressToLoad(url)).catch(() => {})); // the page displays the load error
  ipc.handle(browserBridge.getState, () => describeTabs(tabs, userZoom.get()));
  // The tab opens on the home address first, so its id can be returned without waiting for `url`.
  // The keyboard moves to the page only if an address was given.
  ipc.handle(browserBridge.newTab, url => {
    const page = tabs.open(homeAddress);
    void load(page, url);
    if (url) page.contents.focus();
    return { ok: true, id: page.id };
  });
  ipc.handle(browserBridge.closeTab, id => withTab(id, page => void closeTabIfAllowed(tabs, page)));
  ipc.handle(browserBridge.activateTab, id => withTab(id, page => tabs.activate(page)));
  // An unknown `toId` leaves the order as it is and still gives `ok: true`; only an unknown
  // `fromId` is reported.
  ipc.handle(browserBridge.reorderTab, ({ fromId, toId }) =>
    withTab(fromId, moved => {
      const before = tabs.find(toId);
      if (before) tabs.reorder(moved, before);
    }),
  );
  ipc.handle(browserBridge.navigate, async ({ id, url }) => {
    const page = tabs.find(id);
    if (!page) return { ok: false, error: unknownTab };
    // Loading is started and the page focused before the wait, so the focus does not depend on how
    // long the decision takes.
    const isLeft = load(page, url);
    page.contents.focus();
    return { ok: true, hasStayed: !(await isLeft) };
  });
  // Goes one entry back for -1 and one forward for 1.
  const travel = (by: 1 | -1) => (id: unknown) => withTab(id, page => go(page, () => page.contents.navigationHistory.goToOffset(by)));
  ipc.handle(browserBridge.goBack, travel(-1));
  ipc.handle(browserBridge.goForward, travel(1));
  // Calls `leave` directly and not through `go`: a reload keeps the address, so `onUserNavigation`
  // is not called.
  ipc.handle(browserBridge.reload, id => withTab(id, ({ contents }) => leave(contents, () => contents.reload())));
  ipc.handle(browserBridge.stop, id => withTab(id, ({ contents }) => contents.stop()));
  ipc.handle(browserBridge.setZoomFactor, value => {
    const factor = toZoomFactor(value);
    if (factor) userZoom.set(factor);
    return { ok: factor !== undefined };
  });
}

export function handleStage(ipc: Ipc, stage: Stage, tabs: Tabs) {
  ipc.handle(browserBridge.setBounds, rectangle => {
    // 99.6 becomes 100; a missing or non-numeric value becomes NaN and then 0.
    const whole = (value: unknown) => Math.round(Number(value)) || 0;
    const { x, y, width, height } = rectangle ?? {};
    // Only the size is kept from going below 0; `x` and `y` may be negative.
    stage.setArea({ x: whole(x), y: whole(y), width: Math.max(0, whole(width)), height: Math.max(0, whole(height)) });
    return { ok: true };
  });
  ipc.handle(browserBridge.setVisible, isVisible => {
    // Done before the tabs take the stage, so that there is an active tab to show.
    if (isVisible && !tabs.active()) openTab(tabs);
    const showsTabs = stage.owner() === tabsOwner;
    // Hiding clears the stage only if the tabs own it, so a view of another owner stays in place.
    if (isVisible && !showsTabs) stage.setOwner(tabsOwner);
    else if (!isVisible && showsTabs) stage.setOwner(null);
    return { ok: true };
  });
  ipc.handle(browserBridge.setViewOwner, (next, expected) => {
    // An empty `next` with an `expected` owner is a conditional release: the stage gets the
    // expected owner, and its answer becomes `ok`.
    if (!next && expected) return { ok: stage.release(expected) };
    stage.setOwner(typeof next === 'string' && next ? next : null);
    return { ok: true };
  });
  ipc.handle(browserBridge.setOverlayFrozen, ({ frozen, reason }) => stage.freeze.setFrozen(frozen, reason));
  ipc.handle(browserBridge.overlaySnapshotPainted, stage.freeze.painted);
}

export function handleHostedApplications(ipc: Ipc, views: ReturnType<typeof createNavigationViews>) {
  ipc.handle(browserBridge.openNavView, views.open);
  ipc.handle(browserBridge.restoreNavView, views.restore);
  ipc.handle(browserBridge.reloadNavView, views.reload);
  ipc.handle(browserBridge.closeNavView, views.close);
  ipc.handle(browserBridge.requestNavMediaPermission, requestDevice);
}
