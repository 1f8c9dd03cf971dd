import type { ElementLocator, ItemSelectorHint, IterationEvidence, LocatorAnchor } from '../../common/locator';
import { picksElement } from '../../common/skill/actions';
import {
  anchorFor,
  applyAnchors,
  deriveItemSelector,
  fixedPartOf,
  isElement,
  isVisible,
  iterationEvidence,
  queryAll,
  readOnce,
  recorderDialect,
  stableIterationClasses,
  tagOf,
} from '../locator';
import type { Layer, Layers } from '../overlay/layers';
import { createPickBoxes } from '../overlay/pickBoxes';
import { keepDuplicates, pickAuxiliary as pickByHand, showReview } from '../overlay/reviewDialog';
import type { Bar } from './bar';
import type { NodeContext } from './context';
import { distinctionOf, positionOf, twinsOf } from './distinction';
import type { PageFocus } from './pageFocus';
import { questionOf, type ReviewState } from './reviewTexts';
import type { RecorderSession } from './session';

const auxiliaryKinds = 'a, button, [role], input, select, textarea, label, li, td, th, div, span';

/**
 * The narrowest selector for the records that hold the repeated element. Headers match too, and so do records that lack the element because
 * they are done already.
 */
function narrowestRange(sel: string, twins: Element[]): string {
  const [first] = twins;
  const kindOf = (element: Element) => [tagOf(element), ...stableIterationClasses(element).map(name => CSS.escape(name))].join('.');
  const part = fixedPartOf(first);
  const row = part ? `${kindOf(part)} tbody ${sel || 'tr'}` : sel;
  if (!row) return '';
  const wide = sel ? [sel, `tbody ${sel}`] : [];
  const ranges = [...wide, `${row}:has(td)`, `${row}:has(${tagOf(first)})`, `${row}:has(${kindOf(first)})`];
  const sizes = ranges.map(css => {
    const items = new Set(queryAll(document, css).filter(isVisible));
    return twins.every(twin => items.has(twin.closest(css) as Element)) ? items.size : Number.POSITIVE_INFINITY;
  });
  const smallest = Math.min(...sizes);
  return Number.isFinite(smallest) ? ranges[sizes.indexOf(smallest)] : sel;
}

interface Options {
  session: RecorderSession;
  layers: Layers;
  focus: PageFocus;
  bar: Bar;
  /** Called when the step is dropped, to remove its traces from the page. */
  onDropped(): void;
}
type Proceed = (decision: IterationEvidence | null) => void;
interface PendingPick {
  context: NodeContext;
  item: ItemSelectorHint;
  anchors: LocatorAnchor[];
  proceed: Proceed;
}

/** Whether one of an element's containers has been scrolled, so that another record is in its place when the page is opened again. */
function isInScrolledList({ parentElement, ownerDocument }: Element): boolean {
  for (let node = parentElement; node && node !== ownerDocument.body; node = node.parentElement)
    if (node.scrollTop > 0 && node !== ownerDocument.scrollingElement) return true;
  return false;
}

/** Decides which of several identical elements a step means, on the live page, before the step is recorded. */
export function createDuplicates({ session, layers, focus, bar, onDropped }: Options) {
  const { locate } = session;
  const boxes = createPickBoxes(layers, '__qiwu_rec_auxiliary_selection');
  let dialog: Layer | undefined;
  let pendingRepeatAuxiliary: PendingPick | null = null;

  function closeDuplicateReview() {
    dialog?.remove();
    dialog = undefined;
  }

  const rivalsOf = (element: Element, locator: ElementLocator | null) => session.rivalsOf(element, twinsOf(element, locator));

  /** The duplicates of the chosen element, and the repeated container around them. */
  const repeatedItem = (element: Element) => readOnce(() => findRepeatedItem(element));
  function findRepeatedItem(element: Element): ItemSelectorHint | null {
    const locator = locate(element);
    const rivals = rivalsOf(element, locator);
    const hint = rivals.length ? deriveItemSelector(element, rivals) : null;
    if (!hint) return null;
    return { sel: narrowestRange(hint.sel, rivals), count: rivals.length, matchedIndex: positionOf(element, rivals, locator) };
  }

  /** Keeps the demonstrated element by its position, where it is now. */
  function keepCurrent({ el, identity }: NodeContext, item: ItemSelectorHint, given: LocatorAnchor[]): IterationEvidence {
    const element = identity?.find() ?? el;
    const locator = locate(element);
    const rivals = rivalsOf(element, locator);
    const anchors = given.length || !isInScrolledList(element) ? given : (distinctionOf(element, rivals, locate).anchors ?? []);
    const matchedIndex = anchors.length
      ? applyAnchors(rivals, anchors, recorderDialect).indexOf(element)
      : positionOf(element, rivals, locator);
    return iterationEvidence({ ...item, matchedIndex }, false, anchors, true);
  }

  function endPick(): PendingPick | null {
    const pick = pendingRepeatAuxiliary;
    pendingRepeatAuxiliary = null;
    boxes.closeAuxiliarySelection();
    if (pick) bar.setPicking(false);
    return pick;
  }

  function review(context: NodeContext, proceed: Proceed, reviewState: ReviewState) {
    const { item, anchors } = reviewState;
    const close = (next: () => void) => () => {
      closeDuplicateReview();
      focus.restoreRecordingPageFocus();
      next();
    };
    closeDuplicateReview();
    const isFirst = !reviewState.auxiliaryError && !anchors.length;
    const batch = {
      count: Math.max(2, item.count),
      onPress: close(() => proceed(iterationEvidence(item, true))),
    };
    const pick = () => {
      pendingRepeatAuxiliary = { context, item, anchors, proceed };
      bar.setPicking(true);
      boxes.showAuxiliarySelection(context.el);
    };
    dialog = showReview(layers, {
      id: '__qiwu_rec_duplicate_review',
      question: questionOf(reviewState),
      batch: isFirst && item.sel ? batch : undefined,
      buttons: [
        { label: '取消本次操作', look: 'quiet', onPress: close(onDropped) },
        { label: keepDuplicates, onPress: close(() => proceed(keepCurrent(context, item, anchors))) },
        { label: pickByHand, onPress: close(pick) },
      ],
    });
  }

  function auxiliaryOf({ target }: Event, operated: Element): Element | undefined {
    const element = isElement(target) ? (target.closest(auxiliaryKinds) ?? target) : undefined;
    const isPage = element === document.body || element === document.documentElement || element === operated;
    return isPage ? undefined : element;
  }

  function pickAuxiliary(event: Event) {
    const pick = endPick();
    if (!pick) return;
    const { context, item, anchors, proceed } = pick;
    const auxiliary = auxiliaryOf(event, context.el);
    const locator = auxiliary && locate(auxiliary);
    if (!locator) return onDropped();
    const rivals = rivalsOf(context.el, locate(context.el));
    const targets = rivals.length ? rivals : [context.el];
    const all = [...anchors, anchorFor(context.el, auxiliary, locator)];
    const left = applyAnchors(targets, all, recorderDialect);
    if (left.length === 1) return proceed(iterationEvidence(item, false, all));
    if (left.length === 0) {
      const remainingCount = applyAnchors(targets, anchors, recorderDialect).length;
      return review(context, proceed, { item, anchors, remainingCount, auxiliaryError: true });
    }
    const matchedIndex = Math.max(0, left.indexOf(context.el));
    review(context, proceed, { item: { ...item, matchedIndex }, anchors: all, remainingCount: left.length, auxiliaryError: false });
  }

  return {
    /** Calls `proceed` with the decision, or with null if there is nothing to decide; doesn't call it if the user cancels. */
    reviewRepeatedElement(context: NodeContext, action: string, proceed: Proceed) {
      const item = picksElement(action) ? repeatedItem(context.el) : null;
      if (!item || item.count < 2) return proceed(null);
      review(context, proceed, { item, anchors: [], remainingCount: 0, auxiliaryError: false });
    },
    isPicking: () => pendingRepeatAuxiliary !== null,
    pickAuxiliary,
    showCandidate(event: Event) {
      if (pendingRepeatAuxiliary) boxes.highlightAuxiliaryCandidate(auxiliaryOf(event, pendingRepeatAuxiliary.context.el));
    },
    redraw: boxes.redrawAuxiliarySelection,
    cancelPick() {
      if (endPick()) onDropped();
    },
    close() {
      closeDuplicateReview();
      endPick();
    },
  };
}
export type Duplicates = ReturnType<typeof createDuplicates>;
