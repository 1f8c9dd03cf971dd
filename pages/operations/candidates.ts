import type { LocatorAnchor } from '../../common/locator';
import { lastingWords, namesInLine } from '../../common/skill/fieldName';
import type { StepLocator } from '../../common/skill/pageOperations';
import {
  captionOf as captionBeside,
  compactText,
  contentOf,
  enteredField,
  iconMarkIn,
  innermost,
  isElement,
  isHitTestVisible,
  isOpenedEntry,
  isReachable,
  isShown,
  isShownOrIcon,
  isToggle,
  isToldByPath,
  labelTextOf,
  matchesRelation,
  nameInNextCell,
  pathOfKind,
  poolFor,
  queryAll,
  readDistance,
  renderedTextOf,
  roleOf,
  tableRow,
  tagOf,
  toggleControlOf,
  wholeRowOf,
} from '../locator';

export type Root = Document | Element;
export type Pick =
  { status: 'hit'; element: Element; count: number } | { status: 'miss' | 'ambiguous'; element?: Element; count?: number; reason?: string };

export const renderedText = (element: Element) => renderedTextOf(element).trim();
const attributeOf = (element: Element, name: string) => (element.getAttribute(name) ?? '').trim();
/** What the run has typed into a field is not the name of an element. */
const typedInto =
  'textarea, input:not([type="submit" i], [type="button" i], [type="reset" i], [type="image" i], [type="checkbox" i], [type="radio" i])';
const textPool = 'a, button, [role], input, select, textarea, [contenteditable="true"], li, td, th, span, div, label, i';
const stableTextPool = 'a, button, [role], li, td, th, span, div, label';

/** The name of a field as its user reads it. Tick boxes without a label share a line with their names. */
function captionOf(field: Element): string {
  const hasOwnLabel = !field.matches('input[type="checkbox" i]') || labelTextOf(field) !== '';
  const line = hasOwnLabel ? null : field.parentElement;
  if (!line) return captionBeside(field);
  const inputs = queryAll(line, ':scope > input:not([type="hidden" i])');
  const text = renderedText(line);
  const names = namesInLine(text);
  const ownName = names.length === inputs.length ? names[inputs.indexOf(field)] : '';
  return text && inputs.length > 1 ? ownName : captionBeside(field) || ownName;
}

/** All that a selector matches inside a root, and the root itself. */
export function withRoot(root: Root, selector: string): Element[] {
  const inside = queryAll(root, selector);
  if (!(root instanceof Element)) return inside;
  try {
    return root.matches(selector) ? [root, ...inside] : inside;
  } catch {
    return []; // invalid selector
  }
}

/** Whether a text is the wanted one, possibly with a count, an icon or a mark beside it. */
function saysOnly(shown: string, wanted: string): boolean {
  if (!wanted) return true;
  const at = shown.indexOf(wanted);
  return at >= 0 && /^[\s\d\p{P}\p{S}\p{Co}\p{Cf}]*$/u.test(shown.slice(0, at) + shown.slice(at + wanted.length));
}

/** No name of a button is longer. */
const maxNameLength = 20;

/** Whether an element says the part of a recorded text that stays when its numbers change: 提交(5) says 提交, and 提交并打印(3) something else. */
function saysStable(element: Element, stable: string): boolean {
  const shown = renderedText(element);
  const at = shown.indexOf(stable);
  const isWhole = !/\p{L}[^\d\n]*$/u.test(shown.slice(0, at)) && !/^[^\d\n]*\p{L}/u.test(shown.slice(at + stable.length));
  return at >= 0 && (isWhole || stable.length > maxNameLength);
}

/** Short texts that say more than the wanted one, for the message about a missing target. */
export function textsAround(wanted: string, root: Root): string[] {
  const longer = innermost(queryAll(root, textPool).filter(element => isHitTestVisible(element) && renderedText(element).includes(wanted)));
  return [...new Set(longer.map(renderedText))].filter(text => text !== wanted && text.length < wanted.length + 20).slice(0, 3);
}

/** The label as a replayed step reads it: the first one, as it is rendered. */
function labelText(element: Element): string {
  const page = element.ownerDocument;
  const own = (element as HTMLInputElement).labels?.[0];
  const named = attributeOf(element, 'aria-labelledby')
    .split(/\s+/)
    .map(id => (id ? page.getElementById(id) : null))
    .filter(label => label !== null)
    .map(renderedText)
    .join(' ')
    .trim();
  const label =
    own ??
    (!named &&
      ((element.id && Array.from(page.querySelectorAll('label')).find(one => one.htmlFor === element.id)) || element.closest('label')));
  const header = !label && !named ? element.closest('td, th')?.closest('tr')?.querySelector('th') : undefined;
  return label ? renderedText(label) : named || (header ? renderedText(header) : '');
}

/** Whether a text equals the recorded one. A recorded text of the maximum length was truncated, so it is compared as a prefix. */
function isAsRecorded(text: string, recorded: string, cutAt: number): boolean {
  const [now, then] = [text, recorded].map(one => compactText(one, Number.POSITIVE_INFINITY));
  return recorded.length < cutAt ? now === then : now.startsWith(then);
}
/** Recorders store a label's source text, while users write it as it is displayed. */
const isLabelled = (element: Element, recorded: string) =>
  isAsRecorded(labelText(element), recorded, 40) || isAsRecorded(labelTextOf(element), recorded, 40);

/** The fields of a locator that describe what an element is, rather than where it is. */
function readMeaning(locator: StepLocator) {
  const recorded = !locator.textVolatile && locator.domText?.trim() ? locator.domText : '';
  const text = locator.text ?? '';
  const given = [recorded, text, locator.ariaLabel, locator.placeholder, locator.labelText, locator.role, locator.tag].some(Boolean);
  const hasRecordedText = (element: Element) =>
    isAsRecorded(contentOf(element), recorded, 160) && (!!locator.tag || !element.matches(typedInto));
  const sameKind = (element: Element) =>
    (!locator.labelText || isLabelled(element, locator.labelText)) &&
    (!locator.role || roleOf(element) === locator.role.toLowerCase()) &&
    (!locator.tag || tagOf(element) === locator.tag.toLowerCase());
  return {
    recorded,
    text,
    given,
    hasRecordedText,
    equals: (element: Element) =>
      (recorded ? hasRecordedText(element) : !text || renderedText(element) === text) &&
      (!locator.ariaLabel || attributeOf(element, 'aria-label') === locator.ariaLabel.trim()) &&
      (!locator.placeholder || attributeOf(element, 'placeholder') === locator.placeholder.trim()) &&
      sameKind(element),
    /** `bound`: a unique path found the element, so a changed placeholder or a longer text does not count against it. */
    agrees: (element: Element, bound: boolean) =>
      (recorded ? hasRecordedText(element) : bound ? renderedText(element).includes(text) : saysOnly(renderedText(element), text)) &&
      attributeOf(element, 'aria-label').includes(locator.ariaLabel ?? '') &&
      (bound || attributeOf(element, 'placeholder').includes(locator.placeholder ?? '')) &&
      sameKind(element),
  };
}

/** A locator, or one of its fallbacks: then `taught` is the locator itself, which tells most about the element. */
type Form = StepLocator & { taught?: StepLocator };

/** Where a locator is looked for, and which elements count there. */
interface Scope {
  root: Root;
  counts(element: unknown): element is Element;
}

const isPathEnough = (locator: StepLocator, root: Root) => isToldByPath(locator, locator.css ?? '', selector => withRoot(root, selector));

const isPositional = ({ matchPolicy }: StepLocator) => (matchPolicy ?? 'unique') !== 'unique';

const usable = ({ counts }: Scope, elements: Element[], fits: (element: Element) => boolean) =>
  elements.filter(element => fits(element) && counts(element));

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
    yield innermost(usable(scope, pool, element => says(element) && !element.matches(typedInto)));
    if (!recorded) yield innermost(usable(scope, pool, element => saysOnly(renderedText(element), text)));
  }
  const { textStable, labelText: label, placeholder, ariaLabel, xpath, css } = locator;
  if (textStable) yield innermost(usable(scope, queryAll(root, stableTextPool), element => saysStable(element, textStable)));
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
  const isOther = (element: Element) =>
    !!(recorded || text) && (isOpenedEntry(element) || (isPressed(element) && differs(recorded || text, contentOf(element))));
  if (xpath) yield evaluateXPath(xpath, scope).filter(element => element.matches(icon) && !isOther(element));
}

/** Whether an element is a button, a link or an entry, which is called by its text, and not one that shows what is chosen in its list. */
function isPressed(element: Element): boolean {
  const pressed = element.closest(
    'a, button, [role="button"], [role="tab"], [role="menuitem"], input[type="button" i], input[type="submit" i]',
  );
  return element.matches('li') || (!!pressed && !pressed.matches('[aria-haspopup], [aria-expanded], [role="combobox"]'));
}

/** An element's own name, which it keeps wherever it stands. One with a number may only be counted. */
const ownName = /(#[^\s>+~:.#[\]\d]+|\[(id|name)=[^\]\d]+\]|\[(title|alt|href)=[^\]]+\])$/;
const fields = 'input, select, textarea';

/** What a page calls a field, by what was recorded of it. */
const nameOf = {
  labelText: (field: Element) =>
    labelTextOf((isToggle(field) && toggleControlOf(field)) || enteredField(field)) || nameInNextCell(field, 1),
  caption: captionOf,
  ariaLabel: (field: Element) => attributeOf(field, 'aria-label'),
  placeholder: (field: Element) => attributeOf(field, 'placeholder'),
};

/** Whether two names are of different things, and not of one thing in two records. */
function differs(one: string, other: string): boolean {
  const [words, otherWords] = [one, other].map(lastingWords);
  return !!words && !!otherWords && words !== otherWords;
}

/** Whether a text beside a field is what its record says, such as a grade behind the name. In a form, the name of each field is before it. */
function isOfRecord(text: string, field: Element, { anchors }: StepLocator): boolean {
  const cells = Array.from(field.closest('td')?.parentElement?.children ?? []);
  const isForm = cells.every((cell, place) => (cell.querySelector(`${fields}, button, a`) !== null) === (place % 2 === 1));
  const isInRow = !isForm && cells.some(cell => compactText(cell.textContent) === text);
  return isInRow || !!anchors?.some(({ locator }) => locator?.domText === text);
}

/** Whether a field was the only one of its kind when it was recorded, and still is. What is beside it needn't be its name then. */
function isOnlyOne(field: Element, { css = '', caption, labelText, anchors, matchPolicy }: StepLocator): boolean {
  if (labelText || anchors?.length || matchPolicy || css.includes(':nth-')) return false;
  if (caption) {
    const words = lastingWords(captionOf(field));
    return (
      withRoot(field, css).includes(field) &&
      !queryAll(field.ownerDocument, 'label, th').some(one => lastingWords(one.textContent) === words)
    );
  }
  const alike = queryAll(field.closest('form, body') ?? field, tagOf(field));
  return alike.filter(one => one.matches(typedInto) && isShown(one)).length === 1;
}

/** Whether a record of the list around an item has fields of both names, which are then no names of records. */
function areInOneRecord(names: string[], kind: keyof typeof nameOf, item: Root): boolean {
  let place = item instanceof Element ? item : item.body;
  while (place.parentElement?.childElementCount === 1) place = place.parentElement;
  const words = names.map(lastingWords);
  return Array.from(place.parentElement?.children ?? []).some(record => {
    // Names are read only where they can be: lists are long.
    const says = (name: string) =>
      kind === 'placeholder' || kind === 'ariaLabel' || compactText(record.textContent, Number.POSITIVE_INFINITY).includes(name);
    if (!names.every(says)) return false;
    const shown = queryAll(record, fields).map(field => lastingWords(nameOf[kind](field)));
    return words.every(name => shown.includes(name));
  });
}

/** A text such as 3 分钟前 becomes 2 小时前. */
const timeUnit = /^(秒|分钟|小时|天)/;

/**
 * Whether an element is called otherwise than the recorded one, which isn't there then: this one only stands in its place, or has a similar name.
 * Whole texts of buttons have been compared before.
 */
function isOther(element: Element, form: Form, root: Root): boolean {
  const taught = form.taught ?? form;
  if (ownName.test(form.css ?? '') && withRoot(element, form.css ?? '').includes(element)) return false;
  const { textStable } = taught;
  if (textStable) return isPressed(element) && !timeUnit.test(textStable) && !saysStable(element, textStable);
  return isOtherField(element, taught, root);
}

function isOtherField(field: Element, taught: StepLocator, root: Root): boolean {
  const isInList = taught.scope === 'loopItem';
  const isRenamed = (kind: keyof typeof nameOf) => {
    const then = taught[kind];
    const now = then && nameOf[kind](field);
    if (!now || now === then || (kind === 'labelText' && isLabelled(field, then))) return false;
    // In a list, the caption can be the record's name.
    if (isInList) return differs(then, now) && areInOneRecord([then, now], kind, root);
    if (differs(then, now)) return now === nameInNextCell(field, 1) || !isOfRecord(now, field, taught);
    // Several fields whose names differ only in a number are told by it.
    const names = queryAll(root, fields).filter(isShown).map(nameOf[kind]);
    return names.some(name => name && name !== now && lastingWords(name) === lastingWords(then));
  };
  // The caption says most, but the answers of a question share it.
  const isRenamedField = taught.caption
    ? isRenamed('caption') || (isToggle(field) && isRenamed('labelText'))
    : isRenamed('labelText') || isRenamed('ariaLabel') || isRenamed('placeholder');
  return isRenamedField && (isInList || !isOnlyOne(field, taught));
}

function search(locator: Form, scope: Scope): Element[] {
  const { root } = scope;
  const meaning = readMeaning(locator);
  const byPath = locator.css ? withRoot(root, locator.css) : [];
  let bound = byPath.length === 1;
  let found = byPath.filter(scope.counts);
  if (meaning.given) {
    const pool = isPathEnough(locator, root) ? byPath : withRoot(root, poolFor(locator.tag));
    const alike = innermost(usable(scope, pool, meaning.equals));
    const narrowed = !!locator.anchors?.length || isPositional(locator);
    // A unique recorded path must not hide duplicates from anchors and positions, nor be replaced by a single look-alike.
    if (alike.length > 1 || (alike.length === 1 && (narrowed || !bound))) {
      if (alike.length > 1 || narrowed) bound = false;
      found = alike;
    }
    const bindsPath = bound;
    found = found.filter(element => meaning.agrees(element, bindsPath));
  }
  // Of several, the caption, the position or an anchor selects one later.
  const isMissing = ([element, ...others]: Element[]) => !element || (!others.length && isOther(element, locator, root));
  if (!isMissing(found)) return found;
  if (bound && !found.length) return [];
  for (const elements of fallbackSearches(locator, scope, meaning)) if (!isMissing(elements)) return elements;
  return [];
}

function holds(anchor: LocatorAnchor, locator: StepLocator, scope: Scope): (candidate: Element) => boolean {
  if (!anchor || typeof anchor !== 'object') return () => true;
  const { fallbacks: _fallbacks, anchors: _anchors, ...auxiliary } = (anchor.locator ?? anchor) as StepLocator;
  const references = search(auxiliary, scope);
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
  const found = search(locator, scope);
  if (!found.length || !locator.anchors?.length) return found;
  const rules = locator.anchors.map(anchor => holds(anchor, locator, scope));
  return found.filter(candidate => rules.every(rule => rule(candidate)));
}

/** Whether somebody could type into an element now, although the calendar that it has opened may lie over it. */
export const isInUse = (element: Element) => element === element.ownerDocument.activeElement && element.matches('input');

/** The elements inside a root that match a locator. */
export function candidates(locator: Form, root: Root): Element[] {
  // Positions must not depend on what happens to be covered; reachability is checked after the pick.
  const isInReach = (element: Element) => isPositional(locator) || isReachable(element) || isInUse(element);
  const searchAmong = (isThere: (element: unknown) => element is Element) =>
    searchByAnchors(locator, { root, counts: (element): element is Element => isThere(element) && isInReach(element) });
  const found = searchAmong(isShown);
  return found.length || locator.domText || locator.text ? found : searchAmong(isShownOrIcon);
}

/** The locator itself, then its fallbacks, each with the place in which the locator is looked for. */
function* formsOf({ fallbacks, ...primary }: StepLocator): Generator<Form> {
  yield primary;
  const { matchPolicy, matchIndex, scope, inFrame, frameUrl, anchors } = primary;
  for (const fallback of Array.isArray(fallbacks) ? fallbacks : [])
    if (fallback && typeof fallback === 'object')
      yield { matchPolicy, matchIndex, scope, inFrame, frameUrl, ...fallback, fallbacks: undefined, anchors, taught: primary };
}

/** The elements that match a locator or, if there are none, the first of its fallbacks that finds any. */
export function candidatesOfAnyForm(locator: StepLocator, root: Root): Element[] {
  for (const form of formsOf(locator)) {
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

/** Whether something else lies over all that matches a locator. */
export function isCovered(locator: StepLocator, root: Root): boolean {
  const found = searchByAnchors(locator, { root, counts: isShown });
  return found.length > 0 && !found.some(isReachable);
}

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

/** Whether an element is the only one of those found that shares a container with an anchor. The button of the next card can be as near. */
function isInAnchorsCard(element: Element, found: Element[], { anchors = [] }: StepLocator, root: Root): boolean {
  const references = anchors.flatMap(({ locator }) =>
    locator ? search({ ...locator, fallbacks: undefined }, { root, counts: isShown }) : [],
  );
  return references.some(reference => {
    let around: Element | null = reference;
    while (around && !around.contains(element)) around = around.parentElement;
    return !!around && !found.some(other => other !== element && around.contains(other));
  });
}

function pickSingle(locator: Form, root: Root): Pick {
  const picked = pickByPlace(locator, root);
  const found = picked.status === 'ambiguous' ? candidates(locator, root) : picked.status === 'hit' ? [picked.element] : [];
  const isMissing = found.length > 0 && found.every(element => isOther(element, locator, root));
  return isMissing ? { status: 'miss', count: 0 } : picked;
}

function pickByPlace(locator: StepLocator, root: Root): Pick {
  let list = candidates(locator, root);
  const count = list.length;
  if (count === 0) return { status: 'miss' };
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
      const own = entries.length > 0 ? entries : list.filter(isOwn);
      return own.length === 1 ? hit(own[0]) : { status: 'ambiguous', element: list[0], count: list.length };
    }
  }
}

/** Whether an element is an entry of a list with another text than the recorded one. */
function isOtherEntry(element: Element, locator: StepLocator): boolean {
  const { recorded, text, hasRecordedText } = readMeaning(locator);
  return !(recorded ? hasRecordedText(element) : saysOnly(renderedText(element), text)) && isOpenedEntry(element);
}

/** One target, by the locator itself or by the first of its fallbacks that finds one. */
export function pick(locator: StepLocator | null | undefined, root: Root): Pick {
  const [primary, ...fallbacks] = formsOf(locator ?? {});
  let kept = pickSingle(primary, root);
  if (kept.status === 'hit') return kept;
  for (const fallback of fallbacks) {
    const result = pickSingle(fallback, root);
    const saying = fallback.domText || fallback.text ? fallback : primary;
    if (result.status === 'hit' && !isOtherEntry(result.element, saying)) return result;
    if (kept.status === 'miss' && result.status === 'ambiguous') kept = result;
  }
  return kept;
}
