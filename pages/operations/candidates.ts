import type { LocatorAnchor } from '../../common/locator';
import { lastingWords } from '../../common/skill/fieldName';
import type { StepLocator } from '../../common/skill/pageOperations';
import {
  captionOf,
  compactText,
  iconMarkIn,
  innermost,
  isElement,
  isHitTestVisible,
  isNamedOnOtherSide,
  isOpenedEntry,
  isReachable,
  isShown,
  isShownOrIcon,
  isToldByPath,
  matchesRelation,
  pathOfKind,
  poolFor,
  queryAll,
  queryCounted,
  type Root,
  readDistance,
  tableRow,
  tagOf,
  wholeRowOf,
  withRoot,
} from '../locator';
import { topDialog } from './dialogs';
import { attributeOf, readMeaning, renderedText, saysOnly, saysStable, typedInto } from './meaning';
import { type Form, fields, isOtherElement, isReplacement } from './otherElement';

export type Pick =
  { status: 'hit'; element: Element; count: number } | { status: 'miss' | 'ambiguous'; element?: Element; count?: number; reason?: string };

const textPool = 'a, button, [role], input, select, textarea, [contenteditable="true"], li, td, th, span, div, label, i';
const stableTextPool = 'a, button, [role], li, td, th, span, div, label';

/** Short texts that say more than the wanted one, for the message about a missing target. */
export function textsAround(wanted: string, root: Root): string[] {
  const longer = innermost(queryAll(root, textPool).filter(element => isHitTestVisible(element) && renderedText(element).includes(wanted)));
  return [...new Set(longer.map(renderedText))].filter(text => text !== wanted && text.length < wanted.length + 20).slice(0, 3);
}

/** Where a locator is looked for, and which elements count there. */
interface Scope {
  root: Root;
  counts(element: unknown): element is Element;
  /** Whether an element would count as a button if nothing lay over it. Not asked for texts beside the target, which aren't pressed. */
  isCoveredButton?(element: Element): boolean;
}

const isPathEnough = (locator: StepLocator, root: Root) => isToldByPath(locator, locator.css ?? '', selector => withRoot(root, selector));

const isPositional = ({ matchPolicy }: StepLocator) => (matchPolicy ?? 'unique') !== 'unique';

const usable = ({ counts }: Scope, elements: Element[], fits: (element: Element) => boolean) =>
  elements.filter(element => fits(element) && counts(element));

/** The innermost elements that fit. Covered buttons are among them, since the box around one has the same text and would be pressed in its place. */
const innermostOf = ({ counts, isCoveredButton }: Scope, elements: Element[], fits: (element: Element) => boolean) =>
  innermost(elements.filter(element => fits(element) && (counts(element) || isCoveredButton?.(element))));

function evaluateXPath(xpath: string, { root, counts }: Scope): Element[] {
  const page = root instanceof Document ? root : root.ownerDocument;
  try {
    const node = page.evaluate(xpath, root, null, XPathResult.FIRST_ORDERED_NODE_TYPE).singleNodeValue;
    return counts(node) ? [node] : [];
  } catch {
    return []; // invalid expression
  }
}

function labelled(recorded: string, scope: Scope): Element[] {
  const { root } = scope;
  const labels = queryAll(root, 'label');
  const wanted = compactText(recorded);
  const textOf = (label: Element) => compactText(renderedText(label), Number.POSITIVE_INFINITY);
  const exact = usable(scope, labels, label => textOf(label) === wanted);
  const shown = exact.length ? exact : usable(scope, labels, label => textOf(label).includes(wanted));
  if (shown.length) return innermost(shown);
  for (const label of labels) {
    const id = label.getAttribute('for');
    const control = id && textOf(label).includes(wanted) ? queryAll(root, `[id="${CSS.escape(id)}"]`)[0] : undefined;
    if (scope.counts(control)) return [control];
  }
  return [];
}

/** Searches for an element whose path no longer matches, from most to least reliable; the first that finds anything wins. */
function* fallbackSearches(locator: StepLocator, scope: Scope, meaning: ReturnType<typeof readMeaning>): Generator<Element[]> {
  const { root } = scope;
  const { recorded, text, hasRecordedText } = meaning;
  if (recorded || text) {
    const pool = queryAll(root, textPool);
    const says = (element: Element) => (recorded ? hasRecordedText(element) : renderedText(element) === text);
    yield innermostOf(scope, pool, element => says(element) && !element.matches(typedInto));
    if (!recorded) yield innermostOf(scope, pool, element => saysOnly(renderedText(element), text));
  }
  const { textStable, labelText: label, placeholder, ariaLabel, xpath, css } = locator;
  if (textStable) yield innermostOf(scope, queryAll(root, stableTextPool), element => saysStable(element, textStable));
  if (label) yield labelled(label, scope);
  if (placeholder)
    yield usable(scope, queryAll(root, '[placeholder]'), element => attributeOf(element, 'placeholder').includes(placeholder));
  if (ariaLabel) yield usable(scope, queryAll(root, '[aria-label]'), element => attributeOf(element, 'aria-label').includes(ariaLabel));
  // A field that has moved still has its name beside it.
  const { caption } = locator;
  if (caption && !recorded && !text) yield usable(scope, queryAll(root, fields), element => captionOf(element) === caption);
  // Another entry stands in an option's place once the list has changed, and another button in a button's. A field that showed 请选择 is still in
  // its place.
  const icon = iconMarkIn(css) || '*';
  const isOther = (element: Element) => !!(recorded || text) && isReplacement(element, recorded || text);
  if (xpath) yield evaluateXPath(xpath, scope).filter(element => element.matches(icon) && !isOther(element));
}

/**
 * The elements that a locator describes: by its path and what it says of them, else by what is left of that. One that says it is another element
 * counts as missing. Of several, the caption, the position or an anchor selects one later.
 */
function search(locator: Form, scope: Scope): Element[] {
  const { root } = scope;
  const meaning = readMeaning(locator);
  const byPath = locator.css ? withRoot(root, locator.css) : [];
  let bound = byPath.length === 1;
  let found = byPath.filter(scope.counts);
  let isCovered = false;
  if (meaning.given) {
    const pool = isPathEnough(locator, root) ? byPath : withRoot(root, poolFor(locator.tag));
    const described = innermostOf(scope, pool, meaning.equals);
    const alike = described.filter(scope.counts);
    isCovered = !!(meaning.recorded || meaning.text) && described.length > alike.length;
    const narrowed = !!locator.anchors?.length || isPositional(locator);
    // A unique recorded path must not hide duplicates from anchors and positions, nor be replaced by a single look-alike.
    if (alike.length > 1 || (alike.length === 1 && (narrowed || !bound))) {
      if (alike.length > 1 || narrowed) bound = false;
      found = alike;
    }
    const bindsPath = bound;
    found = found.filter(element => meaning.agrees(element, bindsPath));
  }
  const isMissing = ([element, ...others]: Element[]) => !element || (!others.length && isOtherElement(element, locator, root));
  if (!isMissing(found)) return found;
  if (bound && !found.length) return [];
  if (isCovered && !found.length) {
    // An open dialog may have the button that is meant, in another form than the one behind it.
    const dialog = topDialog();
    return dialog && dialog !== root && root.contains(dialog) ? search({ ...locator, xpath: undefined }, { ...scope, root: dialog }) : [];
  }
  for (const elements of fallbackSearches(locator, scope, meaning)) if (!isMissing(elements)) return elements.filter(scope.counts);
  return [];
}

const auxiliaryOf = (anchor: LocatorAnchor): StepLocator => ({
  ...((anchor.locator ?? anchor) as StepLocator),
  fallbacks: undefined,
  anchors: undefined,
});

/** Whether a text goes on beside an element without a space: sites mark what was searched for, also in longer names. */
const isPartOfText = ({ previousSibling: before, nextSibling: after }: Element) =>
  (before instanceof Text && /[\p{L}\d]$/u.test(before.data)) || (after instanceof Text && /^[\p{L}\d]/u.test(after.data));

/** The elements that an auxiliary locator describes. A text moves with its record, whose place another one may have taken. */
function referencesOf(auxiliary: StepLocator, { root, counts }: Scope): Element[] {
  const isWhole = (element: Element) => tagOf(element) === auxiliary.tag || !isPartOfText(element);
  const scope = { root, counts: (element: unknown): element is Element => counts(element) && isWhole(element) };
  if (!auxiliary.domText && !auxiliary.textStable) return search(auxiliary, scope);
  const own = search({ ...auxiliary, xpath: undefined }, scope);
  return own.length ? own : search({ ...auxiliary, css: undefined, xpath: undefined }, scope);
}

function holds(anchor: LocatorAnchor, locator: StepLocator, scope: Scope): (candidate: Element) => boolean {
  if (!anchor || typeof anchor !== 'object') return () => true;
  const auxiliary = auxiliaryOf(anchor);
  const references = referencesOf(auxiliary, scope);
  // The text can be the field's own name, which tells another balance in each record.
  const words = references.length ? '' : lastingWords(auxiliary.domText || auxiliary.textStable || '');
  if (words) return candidate => lastingWords(captionOf(candidate)) === words;
  const label = locator.labelText?.trim();
  // A checkbox's box and its caption, recorded as target and anchor, can both resolve to the same label.
  const mayBeItself = !!label && label === auxiliary.labelText?.trim();
  const distance = Math.max(1, readDistance(anchor.maxDistance));
  return candidate =>
    references.some(
      reference => (mayBeItself || reference !== candidate) && matchesRelation(candidate, reference, anchor.relation || 'near', distance),
    );
}

function searchByAnchors(locator: StepLocator, scope: Scope): Element[] {
  const { anchors = [], css } = locator;
  const rules = anchors.map(anchor => holds(anchor, locator, scope));
  const isMeant = (candidate: Element) => rules.every(rule => rule(candidate));
  const found = search(locator, scope).filter(isMeant);
  const isInRecord = anchors.length > 0 || locator.scope === 'loopItem';
  if (found.length || !isInRecord || readMeaning(locator).given) return found;
  // The page has counted its records anew, but the anchor or the item tells which one is meant.
  return usable(scope, queryCounted(scope.root, css), isMeant);
}

export const pointsAt = (element: Element | null) => !!element && getComputedStyle(element).cursor === 'pointer';

/** Whether an element is a button or a link, or looks like one under the pointer, unlike the box around it. */
const isButton = (element: Element) =>
  element.matches('a, button, [role="button"]') || (pointsAt(element) && !pointsAt(element.parentElement));

/** Whether somebody could type into an element now, although the calendar that it has opened may lie over it. */
export const isInUse = (element: Element) => element === element.ownerDocument.activeElement && element.matches('input');

/** The elements inside a root that match a locator. */
export function candidates(locator: Form, root: Root): Element[] {
  // Positions must not depend on what happens to be covered; reachability is checked after the pick.
  const isInReach = (element: Element) => isPositional(locator) || isReachable(element) || isInUse(element);
  const searchAmong = (isThere: (element: unknown) => element is Element) =>
    searchByAnchors(locator, {
      root,
      counts: (element): element is Element => isThere(element) && isInReach(element),
      isCoveredButton: element => isButton(element) && isThere(element) && !isInReach(element),
    });
  const found = searchAmong(isShown);
  return found.length || locator.domText || locator.text ? found : searchAmong(isShownOrIcon);
}

/** Drops the names of an older task that may be those of its field's neighbours, see `UiSnapshot.otherSide`. */
function withoutWrongNames({ caption, labelText, otherSide, css = '' }: StepLocator, root: Root): StepLocator {
  const isNamed = otherSide === undefined && (caption || labelText);
  const misnamed = isNamed ? withRoot(root, css).find(isNamedOnOtherSide) : undefined;
  if (!misnamed) return {};
  return { caption: undefined, ...(misnamed.matches('[type="radio" i]') && { labelText: undefined }) };
}

/** The locator itself, then its fallbacks, each with the place in which the locator is looked for. */
function* formsOf({ fallbacks, ...recorded }: StepLocator, root: Root): Generator<Form> {
  const unnamed = withoutWrongNames(recorded, root);
  const primary = { ...recorded, ...unnamed };
  yield primary;
  const { matchPolicy, matchIndex, scope, inFrame, frameUrl, anchors } = primary;
  for (const fallback of Array.isArray(fallbacks) ? fallbacks : [])
    if (fallback && typeof fallback === 'object')
      yield { matchPolicy, matchIndex, scope, inFrame, frameUrl, ...fallback, ...unnamed, fallbacks: undefined, anchors, taught: primary };
}

/** The elements that match a locator or, if there are none, the first of its fallbacks that finds any. */
export function candidatesOfAnyForm(locator: StepLocator, root: Root): Element[] {
  for (const form of formsOf(locator, root)) {
    const found = candidates(form, root);
    if (found.length) return found;
  }
  return [];
}

/** The one element that matches a locator, if it is in the document but not displayed. */
export function hiddenTarget(locator: StepLocator, root: Root): Element | undefined {
  const [found, ...others] = searchByAnchors(locator, { root, counts: isElement });
  return found && others.length === 0 && !isShown(found) ? found : undefined;
}

/** What matches a locator, if something else lies over all of it. */
export function covered(locator: StepLocator, root: Root): Element[] {
  const found = searchByAnchors(locator, { root, counts: isShown });
  return found.some(isReachable) ? [] : found;
}

export const isCovered = (locator: StepLocator, root: Root) => covered(locator, root).length > 0;

/** If only one of several duplicates is left, it can't be assumed to be the nth, unless a recorded positional path leads to it. */
function isPositionUncertain(element: Element, locator: StepLocator, root: Root): boolean {
  const { matchPolicy, matchIndex, css = '', xpath } = locator;
  if (matchPolicy !== 'nth' || !(Number(matchIndex) > 1) || isPathEnough(locator, root)) return false;
  const byCss = /:nth-/.test(css) ? withRoot(root, css) : [];
  const byXPath = xpath ? evaluateXPath(xpath, { root, counts: isShown }) : [];
  return ![byCss, byXPath].some(found => found.length === 1 && found[0] === element);
}

/** Identical buttons of a row are counted within it, so their position means nothing once several records bear the row's name. */
function isRowUncertain(found: Element[], { anchors, matchIndex }: StepLocator): boolean {
  const rows = new Set(found.map(element => element.closest(tableRow)).map(row => row && wholeRowOf(row)[0]));
  const countInRow = found.length / rows.size;
  const isInRow = !rows.has(null) && anchors?.some(({ relation }) => relation === 'sameRow');
  return !!isInRow && rows.size > 1 && countInRow > 1 && Number(matchIndex) <= countInRow;
}

/** Whether an element stands where the recorded one stood in its row. Cells that have no text of their own are told apart by their column. */
function isInColumn(element: Element, { xpath }: StepLocator): boolean {
  const row = element.closest(tableRow);
  let depth = 0;
  for (let node: Element | null = element; row && node !== row; node = node?.parentElement ?? row) depth++;
  const path = xpath?.split('/').slice(-depth).join('/');
  return !!row && !!path && depth > 0 && evaluateXPath(path, { root: row, counts: isElement })[0] === element;
}

/**
 * Whether an element is the only one of those found that shares a card with an anchor. The button of the next card can be as near. A row of a table is
 * one card, not each of its cells.
 */
function isInAnchorsCard(element: Element, found: Element[], { anchors = [] }: StepLocator, root: Root): boolean {
  const references = anchors.flatMap(anchor => (anchor ? referencesOf(auxiliaryOf(anchor), { root, counts: isShown }) : []));
  return references.some(reference => {
    let around: Element | null = reference.closest(tableRow) ?? reference;
    while (around && !around.contains(element)) around = around.parentElement;
    return !!around && !found.some(other => other !== element && around.contains(other));
  });
}

function pickSingle(form: Form, root: Root): Pick {
  const found = candidates(form, root);
  if (found.length === 0) return { status: 'miss' };
  const picked = pickAmong(found, form, root);
  const possible = picked.status === 'hit' ? [picked.element] : found;
  const isGone = picked.status !== 'miss' && possible.every(element => isOtherElement(element, form, root));
  return isGone ? { status: 'miss', count: 0 } : picked;
}

/** Chooses the one that a locator means of those that match it: by its caption, its text, its position, then by its row or card. */
function pickAmong(found: Element[], locator: StepLocator, root: Root): Pick {
  let list = found;
  const count = list.length;
  // A recorded position counts only what was in reach then, and only the questions that have the taught answer.
  const called = locator.caption ? list.filter(one => captionOf(one) === locator.caption) : [];
  if (called.length === 1) return { status: 'hit', element: called[0], count: 1 };
  // An answer that a run gives has no path: the same answer to another question must not take its place while it is covered.
  if (locator.caption && locator.scope !== 'loopItem' && !locator.css && !called.length) return { status: 'miss' };
  if (count === 1 && !isPositionUncertain(list[0], locator, root)) return { status: 'hit', element: list[0], count };
  const exact = locator.text ? list.filter(element => renderedText(element) === locator.text) : [];
  if (exact.length === 1 && !isPositionUncertain(exact[0], locator, root)) return { status: 'hit', element: exact[0], count };
  if (exact.length) list = exact;
  const kind = withRoot(root, pathOfKind(locator, locator.css));
  const ofKind = list.filter(element => kind.includes(element));
  if (ofKind.length && locator.matchPolicy !== 'nth') list = ofKind;
  const hit = (element: Element): Pick => ({ status: 'hit', element, count: list.length });
  switch (locator.matchPolicy) {
    case 'first':
      return hit(list[0]);
    case 'last':
      return hit(list[list.length - 1]);
    case 'nth': {
      if (isRowUncertain(list, locator)) return { status: 'ambiguous', element: list[0], count: list.length };
      const element = list[Math.trunc(Number(locator.matchIndex)) - 1];
      // The elements of other kinds, which are counted too, have changed.
      if (ofKind.length && !ofKind.includes(element)) return { status: 'ambiguous', element: ofKind[0], count: ofKind.length };
      return element ? hit(element) : { status: 'miss', count: list.length, reason: 'match-index-out-of-range' };
    }
    default: {
      // A field shows what was typed into it, and its open list the same text.
      const entries = list.filter(isOpenedEntry);
      const isInRow = locator.anchors?.some(({ relation }) => relation === 'sameRow');
      const isOwn = (element: Element) => (isInRow && isInColumn(element, locator)) || isInAnchorsCard(element, list, locator, root);
      const counted = isInRow ? queryCounted(root, locator.css) : [];
      const named = list.filter(element => counted.includes(element));
      const own = entries.length > 0 ? entries : named.length === 1 ? named : list.filter(isOwn);
      return own.length === 1 ? hit(own[0]) : { status: 'ambiguous', element: list[0], count: list.length };
    }
  }
}

/** One target, by the locator itself or by the first of its fallbacks that finds one. */
export function pick(locator: StepLocator | null | undefined, root: Root): Pick {
  let kept: Pick = { status: 'miss' };
  for (const form of formsOf(locator ?? {}, root)) {
    const result = pickSingle(form, root);
    if (result.status === 'hit') return result;
    if (!form.taught || (kept.status === 'miss' && result.status === 'ambiguous')) kept = result;
  }
  return kept;
}
