import type { ListIterationConfig, PickerSelection } from '../../../../../common/browser/elementPicker';
import {
  anchorDistance,
  itemLevelsIn,
  type LocatorAnchor,
  type LocatorRelation,
  type MatchPolicy,
  pathInRecords,
} from '../../../../../common/locator';
import type { StepLocator } from '../../../../../common/skill/pageOperations';
import { listOf, textOf } from '../../../../../common/skill/values';
import { withoutKeys } from './dynamicValues';

/** What the last pick reported about the target's duplicates. */
export interface Matches {
  count?: number;
  /** The position of the picked duplicate, starting at 1. */
  place?: number;
  asksForAnchors: boolean;
}
export interface Picked {
  locator: StepLocator;
  matches: Partial<Matches>;
}
export interface TargetKind {
  /** The element's text changes between runs. */
  dynamicContent?: boolean;
  /** The element is looked up in each item of a list. */
  inListItem?: boolean;
}

const atLeast = (least: number, value: unknown) => (typeof value === 'number' ? Math.max(least, value) : undefined);
const policyOf = ({ matchPolicy }: StepLocator) => matchPolicy || 'unique';
const mayBeSeveral = (count: number | undefined, locator: StepLocator) =>
  (count === undefined || count > 1) && policyOf(locator) === 'unique';

export const anchorsOf = ({ anchors }: StepLocator) => listOf<LocatorAnchor>(anchors);

export const isLocated = ({ css, xpath, text, ariaLabel, labelText, placeholder, domText, textStable }: StepLocator) =>
  [css, xpath, text, ariaLabel, labelText, placeholder, domText, textStable].some(Boolean);

/** A short text by which the user recognises the element. */
export function summaryOf({ sampleText, text, ariaLabel, labelText, placeholder, domText, textStable }: StepLocator = {}): string {
  const texts = [sampleText, text, ariaLabel, labelText, placeholder, domText, textStable].map(value => textOf(value).trim());
  return (texts.find(Boolean) ?? '').slice(0, 48);
}

export function withPickedTarget(current: StepLocator, answer: PickerSelection, { dynamicContent, inListItem }: TargetKind): Picked {
  const count = atLeast(1, answer.matchCount);
  const matchPolicy = answer.locator.matchPolicy || (count === 1 ? 'unique' : policyOf(current));
  // These fields were derived from the previous target. Its fallbacks would lead a run back to it.
  const kept = withoutKeys(current, 'anchors', 'fallbacks', 'textVolatile', 'textStable', 'sampleText', 'toggle', 'wantChecked');
  let locator: StepLocator = { ...kept, ...answer.locator, matchPolicy };
  if (matchPolicy !== 'nth') locator = withoutKeys(locator, 'matchIndex');
  if (dynamicContent) locator = withSampleOnly(locator);
  if (current.scope === 'loopItem' || inListItem) return { locator: inEveryItem(locator), matches: { count: 1, asksForAnchors: false } };
  return { locator, matches: { count, place: atLeast(1, answer.selectedMatchIndex), asksForAnchors: mayBeSeveral(count, locator) } };
}

function withSampleOnly(locator: StepLocator): StepLocator {
  const sampleText = locator.sampleText || locator.text || '';
  const changing = ['text', 'domText', 'textStable', ...(locator.ariaLabel === sampleText ? ['ariaLabel'] : [])];
  // Without its text, tag and role would match every cell and make the locator ambiguous.
  const kind = locator.css ? ['tag', 'role'] : [];
  return { ...withoutKeys(locator, ...changing, ...kind), sampleText, dynamicContent: true };
}

const isNamed = ({ text, domText, ariaLabel, placeholder, labelText }: StepLocator) =>
  [text, domText, ariaLabel, placeholder, labelText].some(Boolean);

/** The picker describes the element in one item. Its path and anchors would match that same item from every other item. */
function inEveryItem(locator: StepLocator): StepLocator {
  const css = pathInRecords(locator.css ?? '');
  // Without a name, tag and role would match all fields of the item.
  const kind = css && !isNamed(locator) ? ['tag', 'role'] : [];
  const own = withoutKeys(locator, 'xpath', 'cssSelector', 'anchors', 'matchIndex', ...kind);
  return { ...own, css, scope: 'loopItem', matchPolicy: 'unique' };
}

/** The list that is to be worked through; undefined if the page hasn't told it. Only its path tells an element without a name from the others of its item. */
export function pickedList({ listIteration, locator }: PickerSelection): ListIterationConfig | undefined {
  if (!listIteration?.over || !listIteration.locator) return undefined;
  return isNamed(locator) ? listIteration : { ...listIteration, locator: inEveryItem(locator) as ListIterationConfig['locator'] };
}

/** The selector for the items of the list that contains a picked element; empty when its path shows no list. */
export function listAround({ listIteration, locator: { css = '' } }: PickerSelection): string {
  if (listIteration?.over?.css) return listIteration.over.css.trim();
  const item = /^(.*(?:^|> )(?:tr|li)):nth-of-type\(\d+\)/.exec(css) ?? /^(.*?):nth-of-type\(\d+\)/.exec(css);
  // A bare `tr` would also match the table's header row.
  return item?.[1] === 'tr' ? 'tbody > tr' : (item?.[1] ?? '');
}

/** Replaces the anchor at `slot` with the picked one, or appends it. */
export function withPickedAnchor(current: StepLocator, slot: number, answer: PickerSelection): Picked {
  const count = atLeast(0, answer.remainingMatchCount);
  const resolved = answer.resolvedTargetLocator;
  if (resolved) return { locator: resolved, matches: { count, asksForAnchors: mayBeSeveral(count, resolved) } };
  const anchors = anchorsOf(current);
  const former = anchors[slot];
  const locator = withoutKeys(answer.locator, 'matchPolicy', 'matchIndex', 'anchors', 'fallbacks') as LocatorAnchor['locator'];
  const relation = answer.suggestedRelation || former?.relation || 'sameRow';
  // The levels in a list's item are those of the former element.
  const keepsDistance = former && !(former.relation === 'sameRow' && itemLevelsIn(former.maxDistance) !== undefined);
  const anchor = { ...former, ...(!keepsDistance && { maxDistance: anchorDistance(relation) }), relation, locator };
  return { locator: { ...current, anchors: anchors.toSpliced(slot, 1, anchor) }, matches: { count, asksForAnchors: (count ?? 0) > 1 } };
}

export const withoutAnchor = (locator: StepLocator, slot: number): StepLocator => ({
  ...locator,
  anchors: anchorsOf(locator).toSpliced(slot, 1),
});

export function withRelation(locator: StepLocator, slot: number, relation: LocatorRelation): StepLocator {
  const anchors = anchorsOf(locator);
  const hasDistance = relation !== 'within' && relation !== 'contains';
  const anchor = { ...withoutKeys(anchors[slot], 'maxDistance'), relation, ...(hasDistance && { maxDistance: anchorDistance(relation) }) };
  return { ...locator, anchors: anchors.with(slot, anchor) };
}

export function withPolicy(locator: StepLocator, matchPolicy: MatchPolicy, index: unknown = locator.matchIndex): StepLocator {
  const matchIndex = Math.max(1, Math.trunc(Number(index)) || 1);
  return { ...withoutKeys(locator, 'matchIndex'), matchPolicy, ...(matchPolicy === 'nth' && { matchIndex }) };
}
