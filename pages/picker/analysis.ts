/*
 * Works out how many elements a picked locator matches and what could tell them apart. A first
 * pick gets a match count, its position and optional suggestions. When the context already holds a
 * target, the pick is treated as an auxiliary element and measured against that target. Narrowing
 * adds an anchor to a copy of the locator, matches again and returns a new PendingTarget, which
 * can be narrowed further in the same way.
 */
import type { ListIterationConfig, PickAnalysis, PickerContext } from '../../common/browser/elementPicker';
import { anchorDistance, type ElementLocator, type LocatorAnchor } from '../../common/locator';
import {
  anchorFor,
  applyAnchors,
  narrowestRange,
  nearestTo,
  type PartialLocator,
  pickerDialect,
  relationBetween,
  repeatedItemCss,
  semanticCandidates,
} from '../locator';
import { recommendedAuxiliary, targetsNear } from './recommendation';

/**
 * Shared by the two optional suggestions of a first pick. Matching itself is not cut short by it,
 * so the count is there even when the time has run out.
 */
const SELECTION_ANALYSIS_BUDGET_MS = 120;

/** A pick that is under review. */
export interface PendingTarget {
  /**
   * The target itself, not the auxiliary element. Further anchors are measured from it.
   */
  element: Element;
  /**
   * Carries the anchors gathered so far, in the order in which they were added.
   */
  locator: PartialLocator;
  analysis: PickAnalysis;
}

/**
 * Returns a copy, so a review that still holds the earlier locator is unaffected. A missing or
 * malformed anchor list counts as empty.
 */
const withAnchor = (locator: PartialLocator, anchor: LocatorAnchor): PartialLocator => ({
  ...locator,
  anchors: [...(Array.isArray(locator.anchors) ? locator.anchors : []), anchor],
});

const candidatesOf = (locator: PartialLocator) => semanticCandidates(locator, pickerDialect);

/** What a locator matches, its anchors applied. */
const filteredTargets = (locator: PartialLocator) => applyAnchors(candidatesOf(locator), locator.anchors, pickerDialect);

/** The target from which a stored locator was taken. */
const recordedTarget = (targets: Element[], { rect }: PartialLocator) => nearestTo(rect, targets) ?? targets[0];

/**
 * Counts from 1: the second of three targets gives 2. An element that is undefined or not among
 * the targets gives 1, because the -1 of indexOf is raised to 0 first.
 */
const positionIn = (targets: Element[], element: Element | undefined) => Math.max(0, element ? targets.indexOf(element) : 0) + 1;

/** A loop over the list whose items hold one target each. */
function listIterationSuggestion(locator: ElementLocator, targets: Element[]): ListIterationConfig | undefined {
  const container = repeatedItemCss(targets);
  if (!container) return undefined;
  // Anchors, index and rectangle describe one occurrence on the page. They are dropped because the
  // loop uses the same locator inside each item.
  const { anchors, matchIndex, rect, ...rest } = locator;
  return {
    over: { css: narrowestRange(container.css, targets), desc: '列表的每一项' },
    locator: { ...rest, css: '', cssSelector: '', xpath: '', scope: 'loopItem', matchPolicy: 'unique' },
    count: targets.length,
  };
}

/** Analyses how well a pick is distinguished from its duplicates, and what would help. */
export function createAnalysis(context: PickerContext, locate: (element: Element) => ElementLocator) {
  function elementAnalysis(element: Element, locator: ElementLocator): PickAnalysis {
    const deadline = performance.now() + SELECTION_ANALYSIS_BUDGET_MS;
    const hasTime = () => performance.now() < deadline;
    // Searches the document of the element itself, which is not this window's document when the
    // pick comes from a blank frame.
    const targets = semanticCandidates(locator, pickerDialect, element.ownerDocument);
    const suggestedAuxiliary = hasTime() ? recommendedAuxiliary(element, targets, locate, deadline) : undefined;
    // The time is checked again because the recommendation may have used it up. In that case the
    // list suggestion is left out.
    const listIteration = context.allowListIteration && hasTime() ? listIterationSuggestion(locator, targets) : undefined;
    return {
      matchCount: Math.max(1, targets.length),
      selectedMatchIndex: positionIn(targets, element),
      ...(suggestedAuxiliary && { suggestedAuxiliary }),
      ...(listIteration && { listIteration }),
    };
  }

  /** The picked element's relation to the given target. */
  function relationAnalysis(element: Element, locator: ElementLocator, target: PartialLocator): PickAnalysis {
    const targets = filteredTargets(target);
    const recorded = recordedTarget(targets, target);
    // Without a recorded target there is nothing to measure from, so the loosest assumption,
    // 'near', is used. In the test grid, a row header picked for four equal buttons gives
    // 'sameRow' and 2 remaining.
    const suggestedRelation = recorded ? relationBetween(recorded, element) : 'near';
    const remainingMatchCount = targetsNear(targets, candidatesOf(locator), suggestedRelation).length;
    return { matchCount: targets.length, remainingMatchCount, suggestedRelation };
  }

  return {
    selectionAnalysis: (element: Element, locator: ElementLocator) =>
      context.targetLocator ? relationAnalysis(element, locator, context.targetLocator) : elementAnalysis(element, locator),

    /** The given target, narrowed by the picked element. */
    targetResolutionForAuxiliary(element: Element, auxiliaryLocator: ElementLocator): PendingTarget {
      const target = context.targetLocator ?? {};
      const targets = filteredTargets(target);
      const recorded = recordedTarget(targets, target);
      // Measured from the recorded target to the picked element. If the known locator matches
      // nothing, a 'near' anchor with its default distance stands in.
      const anchor: LocatorAnchor = recorded
        ? anchorFor(recorded, element, auxiliaryLocator)
        : { relation: 'near', maxDistance: anchorDistance('near'), locator: auxiliaryLocator };
      const resolved = withAnchor(target, anchor);
      // Matched again with the new anchor, so the counts below describe the narrowed locator and
      // can be 0.
      const remaining = filteredTargets(resolved);
      const suggestedAuxiliary = recommendedAuxiliary(recorded, remaining, locate);
      // The recorded target becomes the pending element, so the next auxiliary pick is measured
      // from it and not from the element just clicked. The picked element is used only if no
      // target was found.
      return {
        element: recorded ?? element,
        locator: resolved,
        analysis: {
          matchCount: remaining.length,
          remainingMatchCount: remaining.length,
          selectedMatchIndex: positionIn(remaining, recorded),
          suggestedRelation: anchor.relation,
          resolvedTargetLocator: resolved,
          auxiliaryResolution: true,
          ...(suggestedAuxiliary && { suggestedAuxiliary }),
        },
      };
    },

    /** A pick that is under review, narrowed by one more anchor. */
    narrowed({ element, locator, analysis }: PendingTarget, anchor: LocatorAnchor): PendingTarget {
      // The locator passed in stays unchanged. If the pick began as an auxiliary resolution, that
      // flag is carried along and `resolvedTargetLocator` is replaced by the new locator, so the
      // two do not drift apart.
      const next = withAnchor(locator, anchor);
      const targets = filteredTargets(next);
      const suggestedAuxiliary = recommendedAuxiliary(element, targets, locate);
      return {
        element,
        locator: next,
        analysis: {
          matchCount: targets.length,
          remainingMatchCount: targets.length,
          selectedMatchIndex: positionIn(targets, element),
          ...(analysis.auxiliaryResolution && { auxiliaryResolution: true, resolvedTargetLocator: next }),
          ...(suggestedAuxiliary && { suggestedAuxiliary }),
        },
      };
    },
  };
}
