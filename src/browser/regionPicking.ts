/*
 * Runs the session in which a user marks regions of a hosted page, relaying between the main
 * window and that page. The handlers share the picked page and its selections: a start sets them,
 * updates from the page replace the selections, and the end clears both and reports the outcome.
 * Messages from pages count only while their sender is the picked page.
 */
import type { WebContents } from 'electron';
import { browserBridge, type HideRegionSelection } from '../../common/bridge/browser';
import { pageBridge } from '../../common/browser/pageBridge';
import type { Ipc } from '../ipc';
import type { BrowsedPage } from './pages';

interface Options {
  ipc: Ipc;
  pageOf(navId: string): BrowsedPage | undefined;
  /** Reapplies the page's style: hidden regions are shown during picking and hidden again afterwards. */
  restyle(page: BrowsedPage): void;
}

/**
 * Normalizes what either side sends. A value that isn't an array gives an empty list, and an entry
 * without a nonempty string as selector is dropped. The limit of 200 is applied first, so dropped
 * entries count towards it. `[{ selector: 'main' }, 'rubbish']` becomes `[{ selector: 'main',
 * note: '' }]`.
 */
const toSelections = (value: unknown): HideRegionSelection[] =>
  Array.isArray(value)
    ? value.slice(0, 200).flatMap(entry => {
        const { selector, note } = (entry ?? {}) as Partial<HideRegionSelection>;
        return typeof selector === 'string' && selector
          ? [{ selector: selector.slice(0, 1000), note: String(note ?? '').slice(0, 200) }]
          : [];
      })
    : [];

/** Lets the user pick the regions to hide on a hosted page. Only one picking session runs at a time. */
export function handleRegionPicking({ ipc, pageOf, restyle }: Options) {
  let picked: BrowsedPage | undefined;
  let selections: HideRegionSelection[] = [];
  const isPickedPage = (caller: WebContents) => picked?.contents === caller;

  // Without a session this changes nothing and returns `ok: false`, so stopping twice does no
  // harm.
  function end(finished: 'done' | 'cancel') {
    const page = picked;
    if (!page) return { ok: false, selections: [] };
    const chosen = selections;
    // Cleared before the page is restyled, so that `isPicked` already answers false when `restyle`
    // runs.
    picked = undefined;
    selections = [];
    ipc.push(page.contents, pageBridge.onPickToggle, { active: false });
    ipc.push('main', browserBridge.onPickState, { active: false, selections: chosen, finished });
    restyle(page);
    return { ok: true, selections: chosen };
  }

  ipc.handle(browserBridge.pickStart, ({ navId, selections: given }) => {
    const page = pageOf(navId);
    if (!page) return { ok: false };
    // Starting again on the same page only replaces the selections; a session on another page is
    // first reported as cancelled.
    if (picked && picked !== page) end('cancel');
    picked = page;
    selections = toSelections(given);
    restyle(page);
    ipc.push(page.contents, pageBridge.onPickToggle, { active: true, selections });
    ipc.push('main', browserBridge.onPickState, { active: true, selections });
    return { ok: true };
  });
  ipc.handle(browserBridge.pickStop, () => end('done'));
  // Any other page learns only that it isn't being picked.
  ipc.handleFrom(pageBridge.pickQuery, caller => (isPickedPage(caller) ? { active: true, selections } : { active: false }));
  ipc.listenFrom(pageBridge.pickUpdate, (caller, update) => {
    if (!isPickedPage(caller)) return;
    selections = toSelections(update?.selections);
    ipc.push('main', browserBridge.onPickState, { active: true, selections });
  });
  ipc.listenFrom(pageBridge.pickDone, caller => {
    if (isPickedPage(caller)) end('done');
  });
  ipc.listenFrom(pageBridge.pickCancel, caller => {
    if (isPickedPage(caller)) end('cancel');
  });

  return {
    isPicked: (page: BrowsedPage) => picked === page,
    /** Ends the picking session of a page that has closed. */
    closed(page: BrowsedPage) {
      if (picked === page) end('cancel');
    },
  };
}
