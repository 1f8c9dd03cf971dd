/*
 * Turns picking on and off as the main process says, and reports each changed list of regions back
 * to it. While picking is on, capturing listeners on the window take clicks away from the page,
 * toggle the region under the pointer and keep the drawn layer in step. The list, the abort
 * controller and the layer are shared by the inner functions, and `apply` is the one place that
 * starts or ends a session. Finishing and cancelling just send a message; the session lasts until
 * an inactive toggle arrives.
 */
import type { HideRegionSelection } from '../../common/bridge/browser';
import type { BridgeApi } from '../../common/bridge/contract';
import type { PickToggle, pageBridge } from '../../common/browser/pageBridge';
import { cssPath, isElement } from '../locator';
import { briefOf, showRegionLayer } from './regionLayer';

type Api = Pick<BridgeApi<typeof pageBridge>, 'pickQuery' | 'pickUpdate' | 'pickDone' | 'pickCancel' | 'onPickToggle'>;

const siteRegion = 'header, nav, aside, [role="banner" i], [role="navigation" i]';

/** A user who points at a link in a navigation bar means the whole bar. */
function pickTarget(raw: unknown): Element | undefined {
  // A click on empty page area lands on `html` or `body`, which must not be chosen, since hiding
  // either would hide the whole page.
  if (!isElement(raw) || raw === document.documentElement || raw === document.body) return undefined;
  return raw.closest(siteRegion) ?? raw;
}

/**
 * Lets an administrator pick the page's regions to hide. The main process starts the picking and stores the result. Only the top document
 * can be styled, so frames are excluded.
 */
export function startRegionPicking(api: Api): void {
  if (window.top !== window) return;
  /** Set while regions are picked. */
  let listening: AbortController | undefined;
  let selections: HideRegionSelection[] = [];
  let drawn: ReturnType<typeof showRegionLayer> | undefined;
  const redrawMarks = () => drawn?.redrawMarks(selections);

  function ensureLayers() {
    // DOMContentLoaded may come after picking has been turned off again, and then nothing may be
    // drawn.
    if (!listening || drawn) return;
    drawn = showRegionLayer({ onDone: () => api.pickDone(), onCancel: () => api.pickCancel() });
    redrawMarks();
  }

  function pickRegion(event: Event) {
    // Events of the bar pass untouched, or its buttons would get no click.
    if (drawn?.isPickHudEvent(event)) return;
    // The click is stopped before the target is examined, so a click that chooses nothing doesn't
    // reach the page either.
    event.preventDefault();
    event.stopImmediatePropagation();
    const region = pickTarget(event.target);
    const selector = region && cssPath(region);
    if (!selector) return;
    // A second click on a chosen region removes it: if the filter shortened the list, the selector
    // was in it. Otherwise the region is appended with its note.
    const others = selections.filter(selection => selection.selector !== selector);
    selections = others.length < selections.length ? others : [...selections, { selector, note: briefOf(region) }];
    redrawMarks();
    api.pickUpdate(selections);
  }

  function leaveOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    api.pickCancel();
  }

  function listen(signal: AbortSignal) {
    const options = { capture: true, signal };
    window.addEventListener(
      'pointermove',
      event => drawn?.showCandidate(drawn.isPickHudEvent(event) ? undefined : pickTarget(event.target)),
      options,
    );
    window.addEventListener('click', pickRegion, options);
    window.addEventListener('keydown', leaveOnEscape, options);
    for (const name of ['scroll', 'resize']) window.addEventListener(name, redrawMarks, options);
  }

  function apply(toggle: PickToggle | undefined) {
    const isActive = toggle?.active === true;
    // A toggle that repeats the current state is ignored, so listeners are not added twice and the
    // user's choice is not overwritten.
    if (isActive === (listening !== undefined)) return;
    selections = isActive && Array.isArray(toggle?.selections) ? [...toggle.selections] : [];
    if (!isActive) {
      listening?.abort();
      listening = undefined;
      drawn?.remove();
      drawn = undefined;
      return;
    }
    // One signal carries all listeners of the session, so a single abort removes them.
    listening = new AbortController();
    listen(listening.signal);
    if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', ensureLayers, { once: true });
    else ensureLayers();
  }

  // Subscribed before the query, so that a toggle sent while the query is under way is not missed.
  api.onPickToggle(apply);
  api.pickQuery().then(
    reply => reply?.active && apply(reply),
    () => {}, // if the query fails, picking stays off
  );
}
