import type { ActionAnswer, ActionResult, ListItem, PageOperations, PreparedTarget, StepLocator } from '../../common/skill/pageOperations';
import {
  checkedStateOf,
  enteredField,
  innermost,
  isReachable,
  isShown,
  isShownOrIcon,
  isVisible,
  queryAll,
  tagOf,
  wholeRowOf,
} from '../locator';
import { fileInputOpenedBy } from '../tab/fileChooserGuard';
import { candidates, hiddenTarget, type Pick, pick, renderedText, withRoot } from './candidates';
import { inFieldFormat, isFormatOf, isSameValue } from './fieldValues';
import { leaveFilledField } from './leaving';
import { memory } from './memory';
import { centreOf, press, pressAt } from './pointer';
import { loadingAround, rootFor } from './readiness';

const menuPool = 'a, button, li, [role="menuitem"], [role="tab"], span, div';
const hoverEvents = ['pointerover', 'pointerenter', 'mouseover', 'mouseenter', 'mousemove'];

// On pages without a doctype, a bare `:hover` matches only links.
const isHovered = (element: Element) => element.matches(':is(:hover)');

function scrollToCentre(element: Element) {
  // A menu that is open only under the pointer would close if the page moved away from it.
  const isInOpenMenu = memory().openers.some(opener => opener !== element && opener.contains(element) && isHovered(opener));
  const position = isInOpenMenu ? 'nearest' : 'center';
  // The page moves a row's fixed columns together with the row.
  const row = element.closest('tr');
  if (row && wholeRowOf(row) !== row) wholeRowOf(row).scrollIntoView({ block: position, inline: 'nearest', behavior: 'instant' });
  element.scrollIntoView({ block: position, inline: position, behavior: 'instant' });
}

interface Sought {
  locator?: StepLocator | null;
  item?: ListItem;
}

/** A target in the current list item if that is its scope, else anywhere on the page. */
export function pickIn(operation: Sought): Pick {
  const root = operation.locator?.scope === 'loopItem' ? rootFor(operation) : document;
  return root ? pick(operation.locator, root) : { status: 'miss' };
}

function notPicked(result: Pick) {
  return { status: result.status as 'miss' | 'ambiguous' };
}

/** Writes a value as typing would, before the field is left: frameworks that watch the element's own property notice it too. */
function setNativeValue(element: HTMLElement, value: string) {
  if (element.isContentEditable) {
    element.focus();
    element.innerText = value; // preserves line breaks
    element.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: value }));
  } else {
    const prototype = element instanceof HTMLTextAreaElement ? HTMLTextAreaElement.prototype : HTMLInputElement.prototype;
    const setter = Object.getOwnPropertyDescriptor(prototype, 'value')?.set;
    if (setter) setter.call(element, value);
    else (element as HTMLInputElement).value = value;
    element.dispatchEvent(new Event('input', { bubbles: true }));
  }
}

const typedText = (element: HTMLElement) =>
  element.isContentEditable ? (element.innerText ?? element.textContent ?? '') : String((element as HTMLInputElement).value ?? '');

/** Opens the list of a field that only a click opens. A combobox opens its list when something is typed. */
function openOwnList(element: Element) {
  const isInList = [element.parentElement, element.parentElement?.parentElement].some(one => /select/i.test(one?.className ?? ''));
  if (isInList && element.getAttribute('role') !== 'combobox' && document.activeElement !== element) press(element);
}

/** Types a text that a user could type too. Pages format it when the field changes, so it is compared before. */
function typeText(element: HTMLElement, { value, isRecorded }: ActOptions): ActionResult {
  const expected = String(value ?? '').replace(/\r\n?/g, '\n'); // fields normalize line endings this way
  const { readOnly, maxLength = -1 } = element as HTMLInputElement;
  // Recorded values of read-only fields come from the page's own picker.
  if (readOnly && !isRecorded) return { valueVerified: false, error: 'input-read-only' };
  const inOwnFormat = inFieldFormat(element, expected);
  // Fields with a format of their own, for example for numbers, have no such limit.
  if (inOwnFormat === undefined && maxLength >= 0 && expected.length > maxLength)
    return { valueVerified: false, error: 'input-too-long', actualLength: maxLength, expectedLength: expected.length };
  const fail = (): ActionResult => ({
    valueVerified: false,
    error: 'input-value-mismatch',
    actualLength: typedText(element).length,
    expectedLength: expected.length,
  });
  openOwnList(element);
  for (const text of [expected, inOwnFormat]) {
    if (text === undefined) continue;
    setNativeValue(element, text);
    // Many pages filter their lists or check the text only when a key is released. Input methods report every key like this.
    element.dispatchEvent(new KeyboardEvent('keyup', { bubbles: true, composed: true, key: 'Process', keyCode: 229 }));
    const shown = typedText(element);
    if (shown !== text && (shown === '' || !isSameValue(shown, text))) continue;
    element.dispatchEvent(new Event('change', { bubbles: true }));
    const typed = typedText(element);
    if (typed !== text && !isFormatOf(typed, text)) return fail();
    if (!element.isContentEditable && !readOnly) memory().filled = element as HTMLInputElement;
    return { valueVerified: true, typed, document: memory().items.document };
  }
  element.dispatchEvent(new Event('change', { bubbles: true }));
  return fail();
}

/**
 * Pages that load their own data late overwrite what was typed before. A field that has gone isn't reported, and one that was filled twice is
 * compared with its last text.
 */
export function changedFields({ fields }: PageOperations['changedFields'][0]): PageOperations['changedFields'][1] {
  const elements = fields.map(field => {
    const root = rootFor(field);
    const target = root && pick(field.locator, root);
    return target?.status === 'hit' ? enteredField(target.element) : undefined;
  });
  const changed = elements.flatMap((element, place) => {
    const isOther = (fields[place].document ?? memory().items.document) !== memory().items.document;
    if (!element || isOther || elements.lastIndexOf(element) !== place) return [];
    const shown = typedText(element);
    return isSameValue(shown, fields[place].value) || memory().formatted.get(element) === shown ? [] : [place];
  });
  return { status: 'ok', changed };
}

function chooseOption(element: Element, value: unknown, optionText: unknown): ActionResult {
  const select = element instanceof HTMLSelectElement ? element : element.querySelector('select');
  if (!select) return { error: 'not-a-select' };
  const options = Array.from(select.options);
  const wantedText = String(optionText ?? '').trim();
  const wantedValue = String(value ?? '');
  const labelOf = (option?: HTMLOptionElement) => (option?.label || option?.text || '').trim();
  const alike = options.filter(one => labelOf(one).includes(wantedText));
  // Match the visible text first: option values are often ids that differ between installations.
  const option =
    (wantedText && (options.find(one => labelOf(one) === wantedText) ?? (alike.length === 1 && alike[0]))) ||
    (wantedValue && options.find(one => one.value === wantedValue));
  if (!option) return { error: 'option-not-found' };
  select.selectedIndex = option.index;
  for (const type of ['input', 'change']) select.dispatchEvent(new Event(type, { bubbles: true }));
  const now = select.options[select.selectedIndex];
  const valueVerified = wantedText ? labelOf(now).includes(wantedText) : now?.value === wantedValue;
  return { matchedText: labelOf(now).slice(0, 60), valueVerified, ...(!valueVerified && { error: 'select-value-mismatch' }) };
}

type ActOptions = PageOperations['act'][0];

/** Acts on an element that was picked. */
function act(element: Element, { action, value, isRecorded, optionText, locator }: ActOptions): ActionAnswer {
  scrollToCentre(element);
  if (!isShownOrIcon(element) || !isReachable(element)) return { status: 'miss', count: 0 }; // a positional locator can also match a covered element
  const matchedText = renderedText(element).slice(0, 60);
  const { loading: loadingState } = loadingAround(element);
  let result: ActionResult = {};
  if (action === 'input' || action === 'select') leaveFilledField(element);
  if (action === 'input') result = typeText(enteredField(element), { value, isRecorded });
  else if (action === 'select') result = chooseOption(element, value, optionText);
  else if (locator?.toggle && typeof locator.wantChecked === 'boolean' && checkedStateOf(element) === locator.wantChecked)
    result = { skipped: 'already-in-target-state' };
  else press(element);
  return { status: result.error ? 'action-mismatch' : 'ok', matchedText, loadingState, ...result };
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
  const reachable = !!hit && element.contains(hit);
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
  const result = act(target.element, { action: 'click' });
  if (result.status === 'miss') return { status: 'miss' };
  return { status: 'ok', matchedText: 'matchedText' in result ? result.matchedText : '' };
}

function sendHover(element: Element) {
  const { x, y } = centreOf(element);
  for (const type of hoverEvents)
    try {
      element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, clientX: Math.round(x), clientY: Math.round(y) }));
    } catch {
      // skip this event type; the others still reach the page
    }
}

export function hover(operation: PageOperations['hover'][0]): PageOperations['hover'][1] {
  const target = pickIn(operation);
  if (target.status !== 'hit') return notPicked(target);
  const { element } = target;
  element.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
  const { x, y, empty } = centreOf(element);
  if (empty) return { status: 'miss' };
  sendHover(element);
  return { status: 'ok', x: Math.round(x), y: Math.round(y), matchedText: renderedText(element).slice(0, 60), tag: element.tagName };
}

export function hoverState(operation: PageOperations['hoverState'][0]): PageOperations['hoverState'][1] {
  const target = pickIn(operation);
  const hovered = target.status === 'hit' && isHovered(target.element);
  return target.status === 'hit' ? { status: 'ok', hovered } : { ...notPicked(target), hovered };
}

function ancestorsOf(element: Element): Element[] {
  const { parentElement } = element;
  return parentElement ? [parentElement, ...ancestorsOf(parentElement)] : [];
}

/** Finds the place where the pointer opens the menu that hides a target: on its nearest displayed ancestor. */
export function hiddenUnder(operation: PageOperations['hiddenUnder'][0]): PageOperations['hiddenUnder'][1] {
  const root = rootFor(operation);
  const target = root && hiddenTarget(operation.locator ?? {}, root);
  const opener = target && ancestorsOf(target).find(isShown);
  if (!opener || opener.contains(document.body)) return { status: 'miss' };
  const hovered = isHovered(opener);
  if (!hovered) opener.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  memory().openers = [...memory().openers.filter(one => one.isConnected && one !== opener), opener];
  const { x, y } = centreOf(opener);
  return { status: 'ok', x: Math.round(x), y: Math.round(y), hovered };
}

/** Opens the parent menus of a hidden entry, found by their recorded texts. */
export function hoverReveal({ ancestorTexts }: PageOperations['hoverReveal'][0]): PageOperations['hoverReveal'][1] {
  let hovered = 0;
  for (const text of Array.isArray(ancestorTexts) ? ancestorTexts : []) {
    const name = String(text ?? '').slice(0, 30);
    if (hovered === 2) break;
    if (name.length < 2) continue;
    const pool = queryAll(document, menuPool).filter(isVisible);
    const exact = pool.filter(element => renderedText(element) === name);
    const [element] = innermost(exact.length ? exact : pool.filter(one => renderedText(one).includes(name)));
    if (!element) continue;
    sendHover(element);
    hovered++;
  }
  return { status: 'ok', hovered };
}

export function visualClick({
  locator,
  item,
  x: givenX,
  y: givenY,
  xRatio,
  yRatio,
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
  pressAt(element, { x, y });
  return answer;
}

export function drag({ from, to, item }: PageOperations['drag'][0]): PageOperations['drag'][1] {
  const source = pickIn({ locator: from, item });
  const target = pickIn({ locator: to, item });
  if (source.status !== 'hit' || target.status !== 'hit') return { status: 'miss' };
  const dataTransfer = new DataTransfer();
  const dispatchDrag = (element: Element, type: string, placed = true) => {
    const { x, y } = centreOf(element);
    element.dispatchEvent(
      new DragEvent(type, { bubbles: true, dataTransfer, ...(placed && { cancelable: true, clientX: x, clientY: y }) }),
    );
  };
  dispatchDrag(source.element, 'dragstart');
  dispatchDrag(target.element, 'dragover');
  dispatchDrag(target.element, 'drop');
  dispatchDrag(source.element, 'dragend', false);
  return { status: 'ok' };
}

const fileInput = 'input[type="file" i]';

/** The file input that an element is, holds, labels or opens when it is clicked. */
function fileInputOf(element: Element): HTMLInputElement | undefined {
  if (element.matches(fileInput)) return element as HTMLInputElement;
  const control = element.closest('label')?.control;
  const near = element.querySelector<HTMLInputElement>(fileInput) ?? (control?.matches(fileInput) && (control as HTMLInputElement));
  if (near) return near;
  leaveFilledField(element); // else the click would come too late
  return fileInputOpenedBy(() => press(element));
}

/** Pages often hide their file inputs, so one that the locator identifies exactly doesn't have to be visible. */
function unseenFileInput(operation: PageOperations['markFileInput'][0]): HTMLInputElement | undefined {
  const { locator } = operation;
  const root = rootFor(operation);
  for (const { css } of locator ? [locator, ...(locator.fallbacks ?? [])] : []) {
    const inputs = css && root ? withRoot(root, css).filter(element => element.matches(fileInput)) : [];
    if (inputs.length === 1) return inputs[0] as HTMLInputElement;
  }
  return undefined;
}

/** Marks a file input so that files can be set from outside the page. */
export function markFileInput(operation: PageOperations['markFileInput'][0]): PageOperations['markFileInput'][1] {
  const target = pickIn(operation);
  const input = target.status === 'hit' ? fileInputOf(target.element) : unseenFileInput(operation);
  if (!input) return target.status === 'hit' ? { status: 'miss', reason: 'not-file-input' } : notPicked(target);
  if (!input.isConnected) {
    // Scripts may open inputs that are not in the document; attach it so that it can be found.
    input.hidden = true;
    document.body.append(input);
  }
  const mark = `qiwu-upload-${Date.now()}-${Math.random().toString(16).slice(2)}`;
  input.setAttribute('data-qiwu-upload', mark);
  return { status: 'ok', selector: `[data-qiwu-upload="${mark}"]` };
}

export function checkState(operation: PageOperations['checkState'][0]): PageOperations['checkState'][1] {
  // The locator may select a particular one of several identical boxes.
  const target = pickIn(operation);
  const root = rootFor(operation);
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
