/*
 * Runs one picking session in a frame, from the first hover to a single submitted or cancelled
 * result. Listeners hand a pressed element to finish, which shows a message, analyses the pick and
 * then submits it or opens a review. From the review the user can keep the position, add an
 * auxiliary element, accept the recommended one or ask for a batch, and narrowing leads back to
 * the same decision. The flag `active`, the pending target and the open review are shared by these
 * steps, and end clears them all.
 */
import type { BridgeApi } from '../../common/bridge/contract';
import type { elementPickerPage, PickAnalysis, PickerContext } from '../../common/browser/elementPicker';
import { anchorDistance } from '../../common/locator';
import { anchorFor, createSecrets, locatorFor, type PartialLocator, uiSnapshot } from '../locator';
import { createLayers, type Layer } from '../overlay/layers';
import { createPickBoxes } from '../overlay/pickBoxes';
import { listenInBlankFrames, markOwnFrame } from '../tab/blankFrames';
import { createAnalysis, type PendingTarget } from './analysis';
import { showChecking, waitForCheckingPaint } from './checking';
import { listenForPicks } from './listeners';
import { createPickMode } from './mode';
import { createOutline } from './outline';
import { createRegionDrag } from './region';
import { showDuplicates } from './review';

/**
 * Lets the user pick an element in any frame of the page. Call it before the page's own scripts run, so that a pick is captured before the
 * page can react to it.
 */
export function startPicker(api: BridgeApi<typeof elementPickerPage>, context: PickerContext): void {
  markOwnFrame();
  const isRegionMode = context.selectionMode === 'region';
  const secrets = createSecrets();
  // The analysis gets this same function, so locators of recommended elements also pass through
  // withoutSecret.
  const locate = (element: Element) => secrets.withoutSecret(element, locatorFor(element));
  const layers = createLayers();
  const boxes = createPickBoxes(layers, '__qiwu_element_picker_auxiliary_selection__');
  const region = createRegionDrag({ locate, isSecret: secrets.isSecret });
  const mode = createPickMode({ api, isRegionMode, outline: createOutline(), boxes, region });
  const analysis = createAnalysis(context, locate);

  // Goes from true to false once and is never set again, so a finished session cannot be resumed.
  let active = true;
  // Outlives the review dialog: an auxiliary pick closes the dialog first, and finish then reads
  // the target from here.
  let pending: PendingTarget | undefined;
  let review: Layer | undefined;

  function closeReview() {
    review?.remove();
    review = undefined;
  }
  /** Ends picking in this frame after the user's final action. */
  function end(): boolean {
    // A second call returns false, and both submitSelection and cancel send only on true. So this
    // frame reports at most one outcome.
    if (!active) return false;
    active = false;
    pending = undefined;
    mode.endSelecting();
    region.drop();
    closeReview();
    return true;
  }
  function submitSelection(locator: PartialLocator, result: PickAnalysis, target?: Element) {
    // end runs before the snapshot is taken, so the outline, the boxes and the review are already
    // gone. Without a target element no `ui` is sent.
    if (end()) api.selected({ ...result, locator, url: location.href, ...(target && { ui: uiSnapshot(target) }) });
  }
  function cancel() {
    if (end()) api.cancel();
  }

  async function finish(element: Element) {
    if (!active) return;
    const locator = locate(element);
    // Must be read before endSelecting, which forgets that an auxiliary element was being picked.
    // The anchor is measured here too, before the wait gives the page time to change.
    const target = mode.isSelectingAuxiliary() ? pending : undefined;
    const anchor = target && anchorFor(target.element, element, locator);
    // Makes isPicking false, so another press does not start a second analysis while this one
    // waits.
    mode.endSelecting();
    const hideChecking = showChecking();
    try {
      await waitForCheckingPaint();
      // The user may have cancelled during the wait.
      if (!active) return;
      if (target && anchor) return continueReview(analysis.narrowed(target, anchor));
      // A known target is either narrowed by the pick and reviewed if more than one match remains,
      // or, without `resolveTargetDuplicates`, only has its relation to the pick reported.
      if (context.targetLocator && context.resolveTargetDuplicates) {
        const resolution = analysis.targetResolutionForAuxiliary(element, locator);
        return resolution.analysis.matchCount > 1 ? continueReview(resolution) : submitSelection(locator, resolution.analysis);
      }
      const result = analysis.selectionAnalysis(element, locator);
      if (context.targetLocator) return submitSelection(locator, result);
      continueReview({ element, locator, analysis: result });
    } finally {
      // Runs on each early return and on an error too, so the message cannot stay on the page.
      hideChecking();
    }
  }

  /** Submits the target if it is the only one left; otherwise the user decides. */
  function continueReview(next: PendingTarget) {
    // Stored before the decision, because a later auxiliary pick narrows exactly this target.
    pending = next;
    if (next.analysis.matchCount <= 1) return submitSelection(next.locator, next.analysis, next.element);
    showDuplicateReview(next);
  }

  function showDuplicateReview(target: PendingTarget) {
    const { locator, analysis: result } = target;
    // Hands the pointer back to the page and forgets the previous auxiliary pick. `pending` is
    // left alone.
    mode.browse();
    closeReview();
    review = showDuplicates(layers, result, {
      onKeep(position, count) {
        // The user's position is stored as an index counted from 1. For an auxiliary resolution
        // the same locator must also replace `resolvedTargetLocator`, so `resolved` is spread
        // last.
        const kept: PartialLocator = { ...locator, matchPolicy: 'nth', matchIndex: position };
        const resolved = result.auxiliaryResolution && { resolvedTargetLocator: kept };
        submitSelection(kept, { ...result, matchCount: count, selectedMatchIndex: position, ...resolved }, target.element);
      },
      onPick() {
        closeReview();
        mode.selectAuxiliary(target.element);
      },
      onAccept({ relation, locator: auxiliary }) {
        closeReview();
        // Uses the default distance of the relation instead of measuring the elements. If several
        // targets still match, continueReview opens a new dialog.
        const anchor = { relation, maxDistance: anchorDistance(relation), locator: auxiliary as ReturnType<typeof locate> };
        continueReview(analysis.narrowed(target, anchor));
      },
      onBatch: () => submitSelection(locator, { ...result, listIterationRequested: true }, target.element),
    });
  }

  const listeners = listenForPicks({
    isRegionMode,
    region,
    boxes,
    secrets,
    // Stays true while the user browses or reads a review, so Escape cancels there too. isPicking
    // is true only while presses select elements.
    isActive: () => active,
    isPicking: () => active && mode.isSelecting(),
    onHover: mode.onHover,
    onPick: element => void finish(element),
    onRegion: (locator, container) =>
      submitSelection(locator, { matchCount: 1, selectedMatchIndex: 1, selectionMode: 'region' }, container),
    onCancel: cancel,
  });

  function install() {
    if (!isRegionMode) listenInBlankFrames(listeners); // a region is drawn in this window's own coordinates
    mode.follow();
  }
  // The event listeners are already in place at this point. Only following the mode and entering
  // blank frames wait for the parsed document. If parsing is over, the event would not come again,
  // so install runs directly.
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', install, { once: true });
  else install();
}
