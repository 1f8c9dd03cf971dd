import type { ActionAnswer, ActionResult, PageOperations, PreparedTarget } from '../../common/skill/pageOperations';
import { checkedStateOf, enteredField, isReachable, isShownOrIcon, isVisible, tagOf, wholeRowOf } from '../locator';
import { candidates, isInUse, pick, pointsAt } from './candidates';
import { isHovered } from './hovering';
import { leaveFilledField } from './leaveFilledField';
import { renderedText } from './meaning';
import { memory } from './memory';
import { moveFocus, press, pressAt } from './pointer';
import { isDisabled, loadingAround } from './readiness';
import { chooseOption } from './selecting';
import { notPicked, pickIn, rootFor, type Sought } from './target';
import { typeText } from './typing';

function scrollToCentre(element: Element) {
  // A menu that is open only under the pointer would close if the page moved away from it.
  const isInOpenMenu = memory().openers.some(opener => opener !== element && opener.contains(element) && isHovered(opener));
  const position = isInOpenMenu ? 'nearest' : 'center';
  // The page moves a row's fixed columns together with the row.
  const row = element.closest('tr');
  for (const part of row ? wholeRowOf(row) : [])
    if (part !== row) part.scrollIntoView({ block: position, inline: 'nearest', behavior: 'instant' });
  element.scrollIntoView({ block: position, inline: position, behavior: 'instant' });
}

/** What lies at the centres of an element's lines: the centre of a link with two lines can lie between them. */
function hitsOn(element: Element): Element[] {
  const centres = [...element.getClientRects()].map(({ left, top, width, height }) => [left + width / 2, top + height / 2]);
  return centres.map(([x, y]) => document.elementFromPoint(x, y)).filter(hit => hit !== null);
}

const ignoresPointer = (element: Element) => getComputedStyle(element).pointerEvents === 'none';

/** Whether a press reaches neither the button or link that an element belongs to nor one around that: pages switch off what they load anew. */
function takesNoPress(element: Element): boolean {
  const used = element.closest('a, button, [role="button"]');
  if (!used || !ignoresPointer(used)) return false;
  let around = used.parentElement;
  while (around && ignoresPointer(around)) around = around.parentElement;
  return !around?.closest('a, button, label, [role="button"]') && !pointsAt(around);
}

type ActOptions = PageOperations['act'][0];

/** Acts on an element that was picked. */
function act(element: Element, options: ActOptions & { isPager?: boolean }): ActionAnswer {
  const { action, value, isPicked, suggests, optionText, isDoubleClick, locator, isPager } = options;
  scrollToCentre(element);
  const isInReach = isReachable(element) || (action === 'input' && isInUse(element));
  if (!isShownOrIcon(element) || !isInReach) return { status: 'miss', count: 0 }; // a positional locator can also match a covered element
  // Events sent to a disabled button's caption would reach the page.
  if (isDisabled(element) || (action === 'input' && isDisabled(enteredField(element)))) return { status: 'miss', count: 0 };
  // Many pagers take none on the last page, which the unchanged list tells.
  if (action === 'click' && !isPager && takesNoPress(element)) return { status: 'occluded', count: 1 };
  const matchedText = renderedText(element).slice(0, 60);
  const { loading: loadingState } = loadingAround(element);
  let result: ActionResult = {};
  if (action === 'input' || action === 'select') leaveFilledField(element);
  if (action === 'input') result = typeText(enteredField(element), { value, isPicked, suggests });
  else if (action === 'select') result = chooseOption(element, value, optionText);
  else if (locator?.toggle && typeof locator.wantChecked === 'boolean' && checkedStateOf(element) === locator.wantChecked)
    result = { skipped: 'already-in-target-state' };
  else {
    press(element, isDoubleClick ? 2 : 1);
    setTimeout(endSuggestions); // once the page has applied the choice
  }
  return { status: result.error ? 'action-mismatch' : 'ok', matchedText, loadingState, ...result };
}

/** Takes the focus from a field that needed it for its suggestions, so that they don't stay open over the next one. */
function endSuggestions() {
  const { suggesting } = memory();
  memory().suggesting = undefined;
  if (suggesting && suggesting === document.activeElement) moveFocus(document.body);
}

const targetKey = ({ locator, item }: Sought) => JSON.stringify([locator, item?.id, item?.index]);

export function actOn(options: ActOptions): ActionAnswer {
  const root = rootFor(options);
  if (!root) return { status: 'miss', reason: options.locator?.scope === 'dialog' ? 'no-dialog' : 'no-item', count: 0 };
  if (options.needsReach) {
    const { status, count = 0 } = prepareTarget(options);
    if (status !== 'ok') return { status, count };
  }
  const { prepared } = memory();
  memory().prepared = undefined;
  // Reuse the prepared element: scrolling to it may have changed the list, so picking again could find another one.
  if (prepared?.element.isConnected && prepared.target === targetKey(options)) return act(prepared.element, options);
  const target = pick(options.locator, root);
  return target.status === 'hit' ? act(target.element, options) : { ...notPicked(target), count: target.count ?? 0 };
}

/** Whether a click at the target's centre would reach it. */
export function prepareTarget({ locator, item }: PageOperations['prepareTarget'][0]): PageOperations['prepareTarget'][1] {
  const url = location.href;
  const root = rootFor({ locator, item });
  memory().prepared = undefined;
  if (!root) return { status: 'miss', reason: locator?.scope === 'dialog' ? 'dialog-missing' : 'item-missing', url };
  const target = pick(locator, root);
  if (target.status !== 'hit') return { ...notPicked(target), count: target.count ?? 0, reason: target.reason ?? '', url };
  const { element, count } = target;
  scrollToCentre(element);
  const { left, top, width, height } = element.getBoundingClientRect();
  const x = Math.round(left + width / 2);
  const y = Math.round(top + height / 2);
  const inViewport = width > 0 && height > 0 && x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;
  const hit = inViewport ? document.elementFromPoint(x, y) : null;
  const leavesPress = ignoresPointer(element) && !!hit?.contains(element) && !takesNoPress(element);
  const reachable = inViewport && (leavesPress || hitsOn(element).some(one => element.contains(one)));
  if (reachable) memory().prepared = { target: targetKey({ locator, item }), element };
  const describe = (one: Element) => ({ tag: tagOf(one), text: renderedText(one).slice(0, 160) });
  const occluder: PreparedTarget['occluder'] =
    hit && !reachable ? { ...describe(hit), className: (hit.getAttribute('class') ?? '').slice(0, 160) } : null;
  return {
    status: reachable ? 'ok' : inViewport ? 'occluded' : 'offscreen',
    count,
    url,
    viewport: { width: innerWidth, height: innerHeight },
    rect: { x: Math.round(left), y: Math.round(top), width: Math.round(width), height: Math.round(height) },
    matched: describe(element),
    occluder,
  };
}

const isSwitchedOff = (element: Element) =>
  [element, element.parentElement].some(one => [...(one?.classList ?? [])].some(name => /(^|[-_])disabled$/i.test(name)));

/** Clicks a pager or a filter. With `anyOf`, one of several equal ones is enough: lists often have a pager above and below. */
export function clickNext({ locator, anyOf }: PageOperations['clickNext'][0]): PageOperations['clickNext'][1] {
  const picked = pick(locator, document);
  const target = anyOf && picked.status === 'ambiguous' ? pick({ ...locator, matchPolicy: 'first' }, document) : picked;
  if (target.status !== 'hit') {
    const covered = picked.status === 'miss' && pick({ ...locator, matchPolicy: 'first' }, document);
    return { status: covered && covered.status === 'hit' ? 'occluded' : 'miss' };
  }
  if (isSwitchedOff(target.element)) return { status: 'miss', reason: 'disabled' };
  const result = act(target.element, { action: 'click', isPager: true });
  if (result.status === 'miss') return { status: 'miss' };
  return { status: 'ok', matchedText: 'matchedText' in result ? result.matchedText : '' };
}

export function visualClick({
  locator,
  item,
  x: givenX,
  y: givenY,
  xRatio,
  yRatio,
  isDoubleClick,
}: PageOperations['visualClick'][0]): PageOperations['visualClick'][1] {
  let x = Number(givenX);
  let y = Number(givenY);
  if (locator && Number.isFinite(xRatio) && Number.isFinite(yRatio)) {
    const target = pickIn({ locator, item });
    if (target.status !== 'hit') return { status: 'miss' };
    const { left, top, width, height } = target.element.getBoundingClientRect();
    x = left + width * Number(xRatio);
    y = top + height * Number(yRatio);
  }
  const element = Number.isFinite(x) && Number.isFinite(y) ? document.elementFromPoint(x, y) : null;
  if (!isVisible(element)) return { status: 'miss' };
  const answer = { status: 'ok', matchedText: renderedText(element).slice(0, 60), tag: element.tagName } as const;
  pressAt(element, { x, y }, isDoubleClick ? 2 : 1);
  return answer;
}

export function checkState(operation: PageOperations['checkState'][0]): PageOperations['checkState'][1] {
  // The locator may select a particular one of several identical boxes.
  const target = pickIn(operation);
  const root = target.status === 'ambiguous' ? rootFor(operation) : undefined;
  const found = target.status === 'hit' ? [target.element] : root ? candidates(operation.locator ?? {}, root) : [];
  const states: boolean[] = [];
  for (const element of found) {
    if (states.length === 5) break;
    const state = checkedStateOf(element);
    if (state !== null) states.push(state);
  }
  if (!states.length) return { status: 'unknown', count: found.length };
  return { status: 'ok', checked: states[0], consistent: states.every(state => state === states[0]), count: found.length };
}
