import type { ItemSelectorHint, IterationEvidence, LocatorAnchor } from '../../common/locator';
import { fingerprint } from './build';
import { recorderDialect } from './dialect';
import { fixedPartOf, wholeRowOf } from './fixedColumns';
import { semanticCandidates } from './matching';
import { queryAll, tagOf } from './paths';
import { isVisible } from './visibility';

interface RepeatedItemContainer {
  css: string;
  /** The container of each target. The selector may match more: records that are done already lack the target. */
  owners: Element[];
  score: number;
}

const maxOwnersRead = 50;
const iterationControls = new Set(['a', 'button', 'input', 'label', 'option', 'select', 'span', 'textarea']);
/** Unlike in a path, "open" counts anywhere in a name. */
const passingClass = /active|focus|hover|selected|disabled|open|loading|checked|css-|\d{4,}/i;
const recordWord = /row|item|card|record|celebrity|product|order|entry/i;
const partWord = /option|action|operation|button|control|content/i;

/** The classes that all records of a list share, whatever their state. */
const stableIterationClasses = (element: Element) =>
  Array.from(element.classList).filter(name => name.length < 48 && !passingClass.test(name));
const classWeight = (name: string) => (recordWord.test(name) ? 100 : partWord.test(name) ? -60 : 0);

function containerCandidates(node: Element, target: Element): [css: string, semantic: number][] {
  const tag = tagOf(node);
  const role = node.getAttribute('role')?.toLowerCase();
  const classes = stableIterationClasses(node);
  const withClass = (...names: string[]) => tag + names.map(name => `.${CSS.escape(name)}`).join('');
  const list: [string, number][] = [];
  // A record's row can hold a table or a list of its own.
  if (tag === 'tr' || tag === 'li') list.push(target.closest(tag) === node ? [tag, 120] : [`${tag}:has(${tag})`, 90]);
  if (role === 'row' || role === 'listitem') list.push([`${tag}[role="${node.getAttribute('role')}"]`, 120]);
  for (const name of classes.slice(0, 5)) list.push([withClass(name), classWeight(name)]);
  if (classes.length > 1) list.push([withClass(classes[0], classes[1]), 20]);
  return list;
}

function isInside(element: Element, containers: Set<Element>): boolean {
  for (let node = element.parentElement; node; node = node.parentElement) if (containers.has(node)) return true;
  return false;
}

/** How well containers tell their records apart: 1 if each says something else, 0 if all say the same, as their buttons do. */
function tellsApart(owners: Element[]): number {
  const texts = new Set(
    owners.map(owner =>
      wholeRowOf(owner)
        .map(({ textContent }) => textContent?.replace(/\s+/g, ' ').trim())
        .join(' '),
    ),
  );
  return (texts.size - 1) / (owners.length - 1);
}
/** More than the names of a container can weigh. */
const weightOfText = 300;

/** The boundary of the business record around each target of a list: a row, an item, a card, never the repeated button. */
export function repeatedItemCss(targets: Element[]): RepeatedItemContainer | null {
  if (targets.length < 2) return null;
  const page = targets[0].ownerDocument;
  let best: RepeatedItemContainer | null = null;
  let node = targets[0].parentElement;
  for (let depth = 1; node && node !== page.body && node !== page.documentElement && depth <= 10; depth++, node = node.parentElement) {
    if (iterationControls.has(tagOf(node))) continue;
    for (const [css, semantic] of containerCandidates(node, targets[0])) {
      const owners = targets.map(target => target.closest(css)).filter(owner => owner !== null);
      // One container for each target, and one target in each container.
      const distinct = new Set(owners);
      if (owners.length < targets.length || distinct.size < owners.length || owners.some(owner => isInside(owner, distinct))) continue;
      // They are alike and hold something visible, so a few stand for all.
      const some = owners.slice(0, maxOwnersRead);
      if (!some.every(isVisible)) continue;
      const score = semantic + weightOfText * tellsApart(some) + Math.max(0, 40 - 4 * depth);
      if (!best || score > best.score) best = { css, owners, score };
    }
  }
  return best;
}

/** Selects the containers whose texts tell items apart better than their own, such as the cards around rows of buttons. Often there are none. */
export function recordCss(items: Element[]): string | undefined {
  const some = items.slice(0, maxOwnersRead);
  const known = some.length > 1 ? tellsApart(some) : 1;
  const record = known < 1 ? repeatedItemCss(some) : null;
  return record && tellsApart(record.owners) > known ? record.css : undefined;
}

/**
 * The narrowest selector for the records that hold the repeated element. Headers match too, and so do records that lack the element because
 * they are done already.
 */
export function narrowestRange(sel: string, twins: Element[]): string {
  const [first] = twins;
  const kindOf = (element: Element) => [tagOf(element), ...stableIterationClasses(element).map(name => CSS.escape(name))].join('.');
  const part = fixedPartOf(first);
  const row = part ? `${kindOf(part)} tbody ${sel || 'tr'}` : sel;
  if (!row) return '';
  const wide = sel ? [sel, `tbody ${sel}`] : [];
  const ranges = [...wide, `${row}:has(td)`, `${row}:has(${tagOf(first)})`, `${row}:has(${kindOf(first)})`];
  // Where the page itself is laid out in a table, one of its rows holds the whole list.
  const inner = ranges.map(css => `${css}:not(:has(${sel || 'tr'}))`);
  return smallestRange(ranges, twins) ?? smallestRange(inner, twins) ?? sel;
}

/** The selector with the fewest items that hold each target once. */
function smallestRange(ranges: string[], targets: Element[]): string | undefined {
  const sizes = ranges.map(css => {
    const items = new Set(queryAll(document, css).filter(isVisible));
    const isHeldOnce = (target: Element) => {
      const item = target.closest(css);
      return item !== null && items.has(item) && !isInside(item, items);
    };
    // An invalid selector, such as one `:has` in another, has no items.
    return items.size > 0 && targets.every(isHeldOnce) ? items.size : Number.POSITIVE_INFINITY;
  });
  const smallest = Math.min(...sizes);
  return Number.isFinite(smallest) ? ranges[sizes.indexOf(smallest)] : undefined;
}

/** Whether a recorded element has duplicates, and the repeated container around them. Pass the duplicates as `known` if available. */
export function deriveItemSelector(element: unknown, known?: Element[]): ItemSelectorHint | null {
  try {
    const locator = known ? null : fingerprint(element);
    const twins = known ?? (locator ? semanticCandidates(locator, recorderDialect) : []);
    if (twins.length < 2) return null;
    const container = repeatedItemCss(twins);
    const members = container?.owners ?? twins;
    const own = container ? (element as Element).closest(container.css) : (element as Element);
    return { sel: container?.css ?? '', count: members.length, matchedIndex: Math.max(0, own ? members.indexOf(own) : 0) };
  } catch {
    return null; // if the page breaks this check, duplicates are not reviewed
  }
}

export function iterationEvidence(
  item: Partial<ItemSelectorHint>,
  requested: boolean,
  anchors: LocatorAnchor[] = [],
  selectCurrent = false,
): IterationEvidence {
  const matchedIndex = Math.max(0, Number(item.matchedIndex) || 0);
  return {
    requested,
    decision: requested ? 'all' : 'single',
    over: { css: String(item.sel ?? '') },
    count: Math.max(2, Number(item.count) || 2),
    matchedIndex,
    source: 'recording-review',
    ...(anchors.length > 0 && { anchors }),
    ...(selectCurrent && { matchPolicy: 'nth' as const, matchIndex: matchedIndex + 1 }),
  };
}
