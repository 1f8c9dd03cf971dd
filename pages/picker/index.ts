import type { BridgeApi } from '../../common/bridge/contract';
import type { elementPickerPage, PickAnalysis, PickerContext, PickerMode } from '../../common/browser/elementPicker';
import { anchorDistance, anchorFor, createSecrets, locatorFor, type PartialLocator } from '../locator';
import { createLayers, type Layer } from '../overlay/layers';
import { createPickBoxes } from '../overlay/pickBoxes';
import { listenInBlankFrames, markOwnFrame } from '../tab/blankFrames';
import { createAnalysis, type PendingTarget } from './analysis';
import { showChecking, waitForCheckingPaint } from './checking';
import { listenForPicks } from './listeners';
import { createOutline } from './outline';
import { createRegionDrag } from './region';
import { showDuplicates } from './review';

const MODE_MESSAGE = '__qiwu_element_picker_mode__';

const regionTexts: Record<'browsing' | 'selecting', Omit<PickerMode, 'selecting'>> = {
  browsing: { title: '浏览网页', helper: '到达目标页面后，点击“开始框选”选择数据区域', modeButton: '开始框选' },
  selecting: { title: '框选采集区域', helper: '按住鼠标拖动，框住需要一次采集的全部内容', modeButton: '浏览页面' },
};
const auxiliaryTexts = { title: '选择辅助元素', helper: '请点击与目标同一行、同一列或附近的唯一文字或字段' };

/**
 * Lets the user pick an element in any frame of the page. Call it before the page's own scripts run, so that a pick is captured before the
 * page can react to it.
 */
export function startPicker(api: BridgeApi<typeof elementPickerPage>, context: PickerContext): void {
  markOwnFrame();
  const isTop = window.top === window;
  const isRegionMode = context.selectionMode === 'region';
  const secrets = createSecrets();
  const locate = (element: Element) => secrets.withoutSecret(element, locatorFor(element));
  const layers = createLayers();
  const boxes = createPickBoxes(layers, '__qiwu_element_picker_auxiliary_selection__');
  const outline = createOutline();
  const region = createRegionDrag({ locate, isSecret: secrets.isSecret });
  const analysis = createAnalysis(context, locate);

  let active = true;
  let selecting = false;
  let selectingAuxiliary = false;
  let pending: PendingTarget | undefined;
  let review: Layer | undefined;

  function modeTexts(): Omit<PickerMode, 'selecting'> {
    if (selectingAuxiliary) return auxiliaryTexts;
    return isRegionMode ? regionTexts[selecting ? 'selecting' : 'browsing'] : {};
  }

  function setSelecting(next: boolean) {
    selecting = next;
    outline.unhighlight();
    if (selecting && selectingAuxiliary && pending?.element.isConnected) boxes.showAuxiliarySelection(pending.element);
    else boxes.closeAuxiliarySelection();
    region.drop();
    if (isTop) api.modeChanged({ selecting, ...modeTexts() });
    for (let index = 0; index < window.length; index++) window[index].postMessage({ type: MODE_MESSAGE, selecting }, '*');
  }

  /** Leaves the selection modes without notifying the main process. */
  function endSelecting() {
    selecting = false;
    selectingAuxiliary = false;
    outline.unhighlight();
    boxes.closeAuxiliarySelection();
  }
  function closeReview() {
    review?.remove();
    review = undefined;
  }
  /** Ends picking in this frame after the user's final action. */
  function end(): boolean {
    if (!active) return false;
    active = false;
    pending = undefined;
    endSelecting();
    region.drop();
    closeReview();
    return true;
  }
  function submitSelection(locator: PartialLocator, result: PickAnalysis) {
    if (end()) api.selected({ ...result, locator, url: location.href });
  }
  function cancel() {
    if (end()) api.cancel();
  }

  async function finish(element: Element) {
    if (!active) return;
    const locator = locate(element);
    const target = selectingAuxiliary ? pending : undefined;
    const anchor = target && anchorFor(target.element, element, locator);
    endSelecting();
    const hideChecking = showChecking();
    try {
      await waitForCheckingPaint();
      if (!active) return;
      if (target && anchor) return continueReview(analysis.narrowed(target, anchor));
      if (context.targetLocator && context.resolveTargetDuplicates) {
        const resolution = analysis.targetResolutionForAuxiliary(element, locator);
        return resolution.analysis.matchCount > 1 ? continueReview(resolution) : submitSelection(locator, resolution.analysis);
      }
      const result = analysis.selectionAnalysis(element, locator);
      if (context.targetLocator) return submitSelection(locator, result);
      continueReview({ element, locator, analysis: result });
    } finally {
      hideChecking();
    }
  }

  /** Submits the target if it is the only one left; otherwise the user decides. */
  function continueReview(next: PendingTarget) {
    pending = next;
    if (next.analysis.matchCount <= 1) return submitSelection(next.locator, next.analysis);
    showDuplicateReview(next);
  }

  function showDuplicateReview(target: PendingTarget) {
    const { locator, analysis: result } = target;
    selectingAuxiliary = false;
    setSelecting(false);
    closeReview();
    review = showDuplicates(layers, result, {
      onKeep(position, count) {
        const kept: PartialLocator = { ...locator, matchPolicy: 'nth', matchIndex: position };
        const resolved = result.auxiliaryResolution && { resolvedTargetLocator: kept };
        submitSelection(kept, { ...result, matchCount: count, selectedMatchIndex: position, ...resolved });
      },
      onPick() {
        closeReview();
        selectingAuxiliary = true;
        setSelecting(true);
      },
      onAccept({ relation, locator: auxiliary }) {
        closeReview();
        const anchor = { relation, maxDistance: anchorDistance(relation), locator: auxiliary as ReturnType<typeof locate> };
        continueReview(analysis.narrowed(target, anchor));
      },
      onBatch: () => submitSelection(locator, { ...result, listIterationRequested: true }),
    });
  }

  function onHover(element: Element | null) {
    if (!selectingAuxiliary) return element ? outline.highlight(element) : outline.unhighlight();
    const isPage = element === document.body || element === document.documentElement || element === pending?.element;
    boxes.highlightAuxiliaryCandidate(isPage ? undefined : (element ?? undefined));
  }

  const listeners = listenForPicks({
    isRegionMode,
    region,
    boxes,
    secrets,
    isActive: () => active,
    isPicking: () => active && selecting,
    onHover,
    onPick: element => void finish(element),
    onRegion: locator => submitSelection(locator, { matchCount: 1, selectedMatchIndex: 1, selectionMode: 'region' }),
    onCancel: cancel,
  });

  function install() {
    if (!isRegionMode) listenInBlankFrames(listeners); // a region is drawn in this window's own coordinates
    if (isTop) {
      api.onSetMode(next => setSelecting(Boolean(next)));
      return setSelecting(false);
    }
    window.addEventListener('message', ({ source, data }) => {
      if (source === window.parent && data?.type === MODE_MESSAGE) setSelecting(Boolean(data.selecting));
    });
  }
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', install, { once: true });
  else install();
}
