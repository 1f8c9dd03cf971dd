import { sleep } from '../clean';
import { hasOwnScrollbar } from './interactive';

export const pointerEvents = {
  move: 'Tendril::MovePointerTo',
  click: 'Tendril::ClickPointer',
  passThrough: 'Tendril::EnablePassThrough',
  capture: 'Tendril::DisablePassThrough',
} as const;

// Elements in frames have their own classes, so check the tag name instead of using `instanceof`.
const isHTMLElement = (value: unknown): value is HTMLElement => (value as Node | null | undefined)?.nodeType === 1;
const isTag = (value: unknown, tag: string) => isHTMLElement(value) && value.tagName.toUpperCase() === tag;
const isInputElement = (value: unknown): value is HTMLInputElement => isTag(value, 'INPUT');
const isTextAreaElement = (value: unknown): value is HTMLTextAreaElement => isTag(value, 'TEXTAREA');
const isSelectElement = (value: unknown): value is HTMLSelectElement => isTag(value, 'SELECT');
export const isAnchorElement = (value: unknown): value is HTMLAnchorElement => isTag(value, 'A');
export { isHTMLElement };

/** Also false for an element of a frame that is gone. */
export const isOnPage = (element: Element) => element.isConnected && !!element.ownerDocument.defaultView;

const frameOf = (element: Element) => element.ownerDocument.defaultView?.frameElement ?? null;

let lastClickedElement: HTMLElement | undefined;

const announce = (type: string, detail?: unknown) => window.dispatchEvent(new CustomEvent(type, { detail }));
const clickPointer = () => announce(pointerEvents.click);
const enablePassThrough = () => announce(pointerEvents.passThrough);
const disablePassThrough = () => announce(pointerEvents.capture);

async function movePointerToElement(element: Element, x: number, y: number) {
  const offset = frameOf(element)?.getBoundingClientRect();
  announce(pointerEvents.move, { x: x + (offset?.left ?? 0), y: y + (offset?.top ?? 0) });
  await sleep(0.3);
}

/**
 * A background window defers focus events until it is in front, but a field's popups and validation depend on them, so they are dispatched
 * here.
 */
function moveFocus(element: HTMLElement, isGiven: boolean) {
  const isActive = () => (element.getRootNode() as Document | ShadowRoot).activeElement === element;
  const wasActive = isActive();
  if (isGiven) element.focus({ preventScroll: true });
  else element.blur();
  if (document.hasFocus() || isActive() === wasActive) return;
  element.dispatchEvent(new FocusEvent(isGiven ? 'focus' : 'blur', { composed: true }));
  element.dispatchEvent(new FocusEvent(isGiven ? 'focusin' : 'focusout', { bubbles: true, composed: true }));
}

/** Takes the pointer and the focus off the element that the last click went to. */
function blurLastClickedElement() {
  const element = lastClickedElement;
  if (!element) return;
  element.dispatchEvent(new PointerEvent('pointerout', { bubbles: true }));
  element.dispatchEvent(new PointerEvent('pointerleave'));
  element.dispatchEvent(new MouseEvent('mouseout', { bubbles: true }));
  element.dispatchEvent(new MouseEvent('mouseleave'));
  moveFocus(element, false);
  lastClickedElement = undefined;
}

function scrollIntoViewIfNeeded(element: Element & { scrollIntoViewIfNeeded?(): void }) {
  if (element.scrollIntoViewIfNeeded) element.scrollIntoViewIfNeeded();
  else element.scrollIntoView({ behavior: 'instant', block: 'center', inline: 'nearest' });
}

/** Clicks as a user does: the pointer moves there, hovers, presses, focuses and releases. An abort during the move prevents the click. */
export async function clickElement(element: HTMLElement, signal?: AbortSignal) {
  blurLastClickedElement();
  lastClickedElement = element;
  scrollIntoViewIfNeeded(element);
  const frame = frameOf(element);
  if (frame) scrollIntoViewIfNeeded(frame);

  const { left, top, width, height } = element.getBoundingClientRect();
  const x = left + width / 2;
  const y = top + height / 2;
  await movePointerToElement(element, x, y);
  signal?.throwIfAborted();
  clickPointer();
  await sleep(0.1, signal);
  // A re-render may have replaced the element while the pointer was moving.
  if (!isOnPage(element)) throw new Error('Element is no longer on the page');

  const target = targetAt(element, x, y);
  const pointer = { bubbles: true, cancelable: true, clientX: x, clientY: y, pointerType: 'mouse' };
  const mouse = { bubbles: true, cancelable: true, clientX: x, clientY: y, button: 0 };
  target.dispatchEvent(new PointerEvent('pointerover', pointer));
  target.dispatchEvent(new PointerEvent('pointerenter', { ...pointer, bubbles: false }));
  target.dispatchEvent(new MouseEvent('mouseover', mouse));
  target.dispatchEvent(new MouseEvent('mouseenter', { ...mouse, bubbles: false }));
  target.dispatchEvent(new PointerEvent('pointerdown', pointer));
  target.dispatchEvent(new MouseEvent('mousedown', mouse));
  moveFocus(element, true);
  target.dispatchEvent(new PointerEvent('pointerup', pointer));
  target.dispatchEvent(new MouseEvent('mouseup', mouse));
  target.click();
  if (isTag(element, 'OPTION')) pickOption(element as HTMLOptionElement);
  await sleep(0.2);
}

/** Selects an option of an open list, which the browser does only for a real pointer. In a multi-select, the other selections are kept. */
function pickOption(option: HTMLOptionElement) {
  const select = option.closest('select');
  if (!select || option.matches(':disabled')) return;
  option.selected = !(select.multiple && option.selected);
  select.dispatchEvent(new Event('input', { bubbles: true }));
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

/** What the user would hit: the innermost part of the element at that point, or the element when something else covers it. */
function targetAt(element: HTMLElement, x: number, y: number): HTMLElement {
  enablePassThrough();
  const hit = element.ownerDocument.elementFromPoint(x, y);
  disablePassThrough();
  return hit instanceof HTMLElement && element.contains(hit) ? hit : element;
}

export async function inputTextElement(element: HTMLElement, text: string, signal?: AbortSignal) {
  const isField = isInputElement(element) || isTextAreaElement(element);
  if (!isField && !element.isContentEditable) throw new Error('Element is not an input, textarea, or contenteditable');
  if (isInputElement(element)) assertAccepted(element, text);
  await clickElement(element, signal);
  signal?.throwIfAborted();
  if (isField) await typeIntoField(element, text);
  else {
    // In a fully editable document, setting the root's text would replace the body.
    replaceEditableText(isTag(element, 'HTML') ? element.ownerDocument.body : element, text);
    await sleep(0.1);
  }
  blurLastClickedElement();
}

async function typeIntoField(field: HTMLInputElement | HTMLTextAreaElement, text: string) {
  // Checked only now, because some fields become editable when they get the focus.
  if (field.readOnly || field.matches(':disabled'))
    throw new Error('Element takes no typed text; the click may have opened something to choose from');
  const { get, set } = nativeValue(field);
  const before = get.call(field);
  set.call(field, text);
  field.dispatchEvent(new Event('input', { bubbles: true }));
  await sleep(0.1);
  // Typing ends in a `change`, in which many pages calculate; the browser sends none for a value that a script has set.
  if (get.call(field) !== before) field.dispatchEvent(new Event('change', { bubbles: true }));
}

/** A date or number field treats text in another format as no value, which would empty it. */
function assertAccepted(field: HTMLInputElement, text: string) {
  const probe = field.cloneNode() as HTMLInputElement;
  probe.value = text;
  if (text && !probe.value)
    throw new Error(`A field of type "${field.type}" does not accept "${text}"; use the value format that HTML defines for it`);
}

/** The browser's own property: frameworks put their own on the element and would mistake the change for theirs. */
function nativeValue(element: HTMLInputElement | HTMLTextAreaElement) {
  for (let owner = Object.getPrototypeOf(element); owner; owner = Object.getPrototypeOf(owner)) {
    const { get, set } = Object.getOwnPropertyDescriptor(owner, 'value') ?? {};
    if (get && set) return { get: get as () => string, set: set as (value: string) => void };
  }
  throw new Error('Element has no value to set');
}

function replaceEditableText(element: HTMLElement, text: string) {
  edit(element, 'deleteContent', undefined, '');
  edit(element, 'insertText', text, text);
  if (element.innerText.trim() !== text.trim()) {
    // Editors that keep their own model cancel the events above and listen to the editing commands instead.
    const owner = element.ownerDocument;
    element.focus();
    const range = owner.createRange();
    range.selectNodeContents(element);
    const selection = owner.getSelection();
    selection?.removeAllRanges();
    selection?.addRange(range);
    owner.execCommand('delete', false);
    owner.execCommand('insertText', false, text);
  }
  element.dispatchEvent(new Event('change', { bubbles: true }));
  moveFocus(element, false);
}

function edit(element: HTMLElement, inputType: string, data: string | undefined, result: string) {
  const isAllowed = element.dispatchEvent(new InputEvent('beforeinput', { bubbles: true, cancelable: true, inputType, data }));
  if (!isAllowed) return;
  element.innerText = result;
  element.dispatchEvent(new InputEvent('input', { bubbles: true, inputType, data }));
}

export async function selectOptionElement(element: HTMLElement, text: string) {
  if (!isSelectElement(element)) throw new Error('Element is not a select element');
  const option = [...element.options].find(candidate => candidate.textContent?.trim() === text.trim());
  if (!option) throw new Error(`Option with text "${text}" not found in select element`);
  if (option.matches(':disabled')) throw new Error(`Option with text "${text}" is disabled`);
  element.selectedIndex = option.index; // several options may have the same value
  element.dispatchEvent(new Event('change', { bubbles: true }));
  await sleep(0.1);
}

/** What differs between the two directions of scrolling. */
const axes = {
  y: {
    overflow: 'overflowY',
    scrollSize: 'scrollHeight',
    clientSize: 'clientHeight',
    offset: 'scrollTop',
    windowSize: 'innerHeight',
    windowOffset: 'scrollY',
    side: 'top',
    how: '',
    ends: { start: 'top', end: 'bottom', back: 'scroll up', on: 'scroll down' },
    none: 'No scrollable container',
  },
  x: {
    overflow: 'overflowX',
    scrollSize: 'scrollWidth',
    clientSize: 'clientWidth',
    offset: 'scrollLeft',
    windowSize: 'innerWidth',
    windowOffset: 'scrollX',
    side: 'left',
    how: ' horizontally',
    ends: { start: 'left edge', end: 'right edge', back: 'scroll left', on: 'scroll right' },
    none: 'No horizontally scrollable container',
  },
} as const;
type Axis = (typeof axes)[keyof typeof axes];

export const scrollVertically = (amount: number, element?: HTMLElement) => scroll(axes.y, amount, element);
export const scrollHorizontally = (amount: number, element?: HTMLElement) => scroll(axes.x, amount, element);

async function scroll(axis: Axis, amount: number, element?: HTMLElement): Promise<string> {
  if (element) return scrollAround(axis, amount, element);
  const page = document.scrollingElement ?? document.documentElement;
  const chosen = findMainContainer(axis) ?? page;
  // The window does the body's scrolling, unless the root element scrolls separately.
  const isBodyPage = chosen === document.body && getComputedStyle(document.documentElement)[axis.overflow] === 'visible';
  return chosen === page || chosen === document.documentElement || isBodyPage
    ? scrollWindow(axis, amount)
    : scrollContainer(axis, amount, chosen);
}

const scrolls = (element: Element, { overflow, scrollSize, clientSize }: Axis, orBar: boolean) => {
  const style = getComputedStyle(element);
  return (
    (/^(auto|scroll|overlay)$/.test(style[overflow]) || (orBar && hasOwnScrollbar(style))) && element[scrollSize] > element[clientSize]
  );
};

/** Scrolls the element's nearest container that can still scroll, by a third of the amount. */
function scrollAround(axis: Axis, amount: number, element: HTMLElement): string {
  const { scrollSize, clientSize, offset } = axis;
  let candidate: Element | null = element;
  for (let tries = 0; candidate && tries < 10; tries++) {
    if (scrolls(candidate, axis, true)) {
      const before = candidate[offset];
      const room = candidate[scrollSize] - candidate[clientSize] - before;
      candidate.scrollTo({ [axis.side]: before + Math.max(-before, Math.min(room, amount / 3)), behavior: 'instant' });
      const moved = candidate[offset] - before;
      if (Math.abs(moved) > 0.5) return `Scrolled container (${candidate.tagName})${axis.how} by ${moved}px`;
    }
    const { body, documentElement }: Document = candidate.ownerDocument;
    if (candidate === body || candidate === documentElement) break;
    candidate = candidate.parentElement;
  }
  return `${axis.none} found for element (${element.tagName})`;
}

/** The container that scrolls instead of the page: the one around the focus, else the first large one. */
function findMainContainer(axis: Axis): Element | undefined {
  const isMain = (element: Element) => element[axis.clientSize] >= window[axis.windowSize] / 2 && scrolls(element, axis, false);
  for (let element = document.activeElement; element && element !== document.body; element = element.parentElement)
    if (isMain(element)) return element;
  for (const element of document.querySelectorAll('*')) if (isMain(element)) return element;
}

function scrollWindow(axis: Axis, amount: number): string {
  const { windowOffset, windowSize, scrollSize, ends } = axis;
  const before = window[windowOffset];
  window.scrollBy({ [axis.side]: amount, behavior: 'instant' });
  const after = window[windowOffset];
  const moved = after - before;
  const max = document.documentElement[scrollSize] - window[windowSize];
  if (Math.abs(moved) < 1)
    return amount > 0
      ? `⚠️ Already at the ${ends.end} of the page, cannot ${ends.on} further.`
      : `⚠️ Already at the ${ends.start} of the page, cannot ${ends.back} further.`;
  if (amount > 0 && after >= max - 1) return `✅ Scrolled page by ${moved}px. Reached the ${ends.end} of the page.`;
  if (amount < 0 && after <= 1) return `✅ Scrolled page by ${moved}px. Reached the ${ends.start} of the page.`;
  return `✅ Scrolled page${axis.how} by ${moved}px.`;
}

async function scrollContainer(axis: Axis, amount: number, container: Element): Promise<string> {
  const { offset, scrollSize, clientSize, ends } = axis;
  const note = 'The document is not scrollable. Falling back to container scroll.';
  console.log(`[PageController] ${note}`);
  const before = container[offset];
  const max = container[scrollSize] - container[clientSize];
  // A hidden page draws nothing, so a smooth scroll would never begin there.
  container.scrollBy({ [axis.side]: amount, behavior: document.hidden ? 'instant' : 'smooth' });
  const hasRoom = amount > 0 ? before < max - 1 : amount < 0 && before > 1;
  // A busy page may start scrolling late, which would look like the end of the container.
  let tries = 0;
  do await sleep(0.1);
  while (hasRoom && container[offset] === before && ++tries < 10);
  const after = container[offset];
  const moved = after - before;
  const name = `container (${container.tagName})`;
  if (Math.abs(moved) < 1)
    return amount > 0
      ? `⚠️ ${note} Already at the ${ends.end} of ${name}, cannot ${ends.on} further.`
      : `⚠️ ${note} Already at the ${ends.start} of ${name}, cannot ${ends.back} further.`;
  if (amount > 0 && after >= max - 1) return `✅ ${note} Scrolled ${name} by ${moved}px. Reached the ${ends.end}.`;
  if (amount < 0 && after <= 1) return `✅ ${note} Scrolled ${name} by ${moved}px. Reached the ${ends.start}.`;
  return `✅ ${note} Scrolled ${name}${axis.how} by ${moved}px.`;
}
