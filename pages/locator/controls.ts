import { nameOnLine, nameOver } from './nameOnLine';
import { isElement } from './paths';

const toggleInput = 'input[type="checkbox" i], input[type="radio" i]';
const toggleRole = '[role="checkbox"], [role="switch"], [role="radio"]';

/** A field whose content never leaves the page: passwords and payment cards. */
export function isSecretControl(element: Element): boolean {
  const type = element.getAttribute('type')?.toLowerCase();
  const autocomplete = element.getAttribute('autocomplete')?.toLowerCase() ?? '';
  // A list with a search field asks for "new-password" only to keep the browser's own suggestions away.
  const isList = element.getAttribute('role') === 'combobox';
  return type === 'password' || /cc-|credit/.test(autocomplete) || (!isList && autocomplete.includes('password'));
}

/** A control's value; empty for a secret control or another kind of element. */
export function controlValue(element: Element): string {
  const { value } = element as HTMLInputElement;
  return typeof value === 'string' && !isSecretControl(element) ? value : '';
}

export const contentOf = (element: Element) => element.textContent || controlValue(element);
export const renderedTextOf = (element: Element) => (element as HTMLElement).innerText || element.textContent || '';

const isUnseen = (input: Element) => {
  const { width, height } = input.getBoundingClientRect();
  return !width || !height || getComputedStyle(input).opacity === '0';
};
const toggleClass = /switch|checkbox|radio/i;

/** The control that a library keeps unseen beside the part that it draws for it: a switch inside that part, others just before it. */
function unseenControlOf(element: Element): Element | null {
  const inner = element.firstElementChild;
  if (inner?.matches(toggleInput) && inner.getAttribute('role') === 'switch') return isUnseen(inner) ? inner : null;
  const before = element.previousElementSibling;
  return before?.matches(toggleInput) && toggleClass.test(element.getAttribute('class') ?? '') && isUnseen(before) ? before : null;
}

const hasClass = (element: Element, name: RegExp) => Array.from(element.classList).some(one => name.test(one));
const otherControls = 'a, button, label, select, textarea, input:not([type="hidden" i]), [role]';

/**
 * Whether a library draws a switch without any control or role; only classes then say what it is, and whether it is on. What pages call a switch may
 * also change the account or the language: that is a text or an icon, and not round.
 */
function isBareSwitch(element: Element): boolean {
  if (!hasClass(element, /(^|[-_])switch$/i) || element.matches(otherControls) || element.querySelector(otherControls)) return false;
  const { width, height } = element.getBoundingClientRect();
  const isRound = Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) >= height / 2 - 1;
  return width > height && (isRound || !(element.textContent?.trim() || element.querySelector('svg, img, i')));
}
const isOn = (bareSwitch: Element) => hasClass(bareSwitch, /(^|[-_])(checked|active|on)$/i);

function bareSwitchAround(element: Element): Element | null {
  const around = element.closest('[class*="switch" i]');
  return !around || isBareSwitch(around) ? around : around.parentElement && bareSwitchAround(around.parentElement);
}

/** Whether an element is what a library draws for a switch. Its text, such as 是 or 否, is then a state and not a name. */
export const isDrawnSwitch = (element: Element) =>
  isBareSwitch(element) || (/switch/i.test(element.getAttribute('class') ?? '') && unseenControlOf(element) !== null);

/** Whether an element shows what is chosen in a list that a library draws, beside the field that it keeps for the keyboard. */
export function isShownChoice(element: Element): boolean {
  let box = element.parentElement;
  for (let level = 0; box && level < 3; level++, box = box.parentElement)
    if (box.querySelector('input[role="combobox"]')) {
      const isOther = element.closest('button, a, label, input') || element.querySelector('input');
      return !isOther && /select/i.test(box.getAttribute('class') ?? '') && box.textContent?.trim() === element.textContent?.trim();
    }
  return false;
}

/** Whether an element's text is the present value of a control, which doesn't tell it from others. */
export const showsValue = (element: Element) => isDrawnSwitch(element) || isShownChoice(element);

/** The drawn checkbox, radio button or switch that an element is a part of, such as the knob of a switch. */
export function drawnToggleOf(part: Element): Element | null {
  let node: Element | null = part;
  for (let level = 0; node && level < 4 && !node.matches('a, label, input, td, li'); level++, node = node.parentElement) {
    if (node.matches(toggleRole) || unseenControlOf(node) || isBareSwitch(node)) return node;
    if (node.matches('button')) return null;
  }
  return null;
}

/** The checkbox, radio button or switch that an element represents. */
export function toggleControlOf(element: unknown): Element | null {
  if (!isElement(element)) return null;
  if (element.matches(toggleInput)) return element;
  const label = element.closest('label');
  const named = label?.control?.matches(toggleInput) ? label.control : null;
  return (
    element.querySelector(toggleInput) ??
    label?.querySelector(toggleInput) ??
    named ??
    unseenControlOf(element) ??
    element.closest(toggleRole) ??
    bareSwitchAround(element)
  );
}

/** Whether a click on an element changes that control, unlike one on a row or a card that contains it. */
export function isToggle(element: Element): boolean {
  const control = toggleControlOf(element);
  return control !== null && (control.contains(element) || element.closest('label') !== null || unseenControlOf(element) !== null);
}

/** The checked state of that control; null if the element represents none. */
export function checkedStateOf(element: unknown): boolean | null {
  const control = toggleControlOf(element);
  if (!control) return null;
  if (control.matches(toggleInput)) return (control as HTMLInputElement).checked;
  if (isBareSwitch(control)) return isOn(control);
  const state = control.getAttribute('aria-checked');
  return state === 'true' || (state === 'false' ? false : null);
}

/** The text that a page ties to an element: its labels, what it is labelled by, or the label around it. */
function tiedLabelOf(element: Element): string {
  const page = element.ownerDocument;
  const { labels } = element as HTMLInputElement;
  if (labels?.length) return Array.from(labels, label => label.textContent ?? '').join(' ');
  const named = (element.getAttribute('aria-labelledby') ?? '')
    .split(/\s+/)
    .map(id => (id ? page.getElementById(id)?.textContent : undefined))
    .filter(text => text !== undefined)
    .join(' ');
  if (named.trim()) return named;
  const label =
    (element.id && Array.from(page.querySelectorAll('label')).find(one => one.htmlFor === element.id)) || element.closest('label');
  return label?.textContent ?? '';
}

/** The name of a field without a label, see `nameOnLine`. */
export const bareNameOf = (element: Element) =>
  element.matches('input, select, textarea') && !tiedLabelOf(element) ? nameOnLine(element) : undefined;

/** The text that labels an element: what the page ties to it, the name beside a tick box or radio button, or its row's header. */
export function labelTextOf(element: Element): string {
  const label = tiedLabelOf(element);
  if (label) return label;
  if (element.matches(toggleInput)) {
    const own = nameOnLine(element);
    const isRadio = element.matches('[type="radio" i]');
    const beside = isRadio && element.nextSibling?.nodeType === Node.TEXT_NODE ? element.nextSibling.textContent : '';
    const name = ((isRadio || own?.isOfChoice) && own?.name) || beside?.trim() || (isRadio && nameOver(element));
    if (name) return name;
  }
  return element.closest('td, th')?.closest('tr')?.querySelector('th')?.textContent ?? '';
}

/**
 * Whether the name of a field without a label stands where older recordings don't look for it: behind it, or before a radio button. What they call it
 * is then its neighbour's name.
 */
export function isNamedOnOtherSide(element: Element): boolean {
  const own = bareNameOf(element);
  return !!own && own.isBehind !== element.matches('[type="radio" i]');
}

/** The role that a page states for an element or for the unseen control that it stands for; often none. */
export const givenRoleOf = (element: Element) =>
  element.getAttribute('role') || (unseenControlOf(element) || isBareSwitch(element) ? roleOf(element) : '');

/** An element's explicit or implicit role. */
export function roleOf(element: Element): string {
  const role = element.getAttribute('role');
  if (role) return role.toLowerCase();
  const control = unseenControlOf(element);
  if (control) return roleOf(control);
  if (isBareSwitch(element)) return 'switch';
  const tag = element.tagName.toLowerCase();
  if (tag === 'a') return 'link';
  if (tag === 'textarea') return 'textbox';
  if (tag !== 'input') return tag;
  const { type } = element as HTMLInputElement;
  if (type === 'checkbox' || type === 'radio') return type;
  return type === 'file' ? 'input' : 'textbox';
}

/**
 * Calls back once the control's state has settled: some libraries update it in a later task or the next frame. If the change makes the page
 * navigate, calls back before the page is gone. The returned function ends the wait.
 */
export function afterToggleSettles(element: unknown, callback: () => void): () => void {
  const control = toggleControlOf(element);
  let timer: ReturnType<typeof setTimeout>;
  const onChange = () => requestAnimationFrame(() => requestAnimationFrame(finish));
  let done = false;
  function finish() {
    if (done) return;
    done = true;
    clearTimeout(timer);
    control?.removeEventListener('change', onChange);
    removeEventListener('beforeunload', finish);
    callback();
  }
  control?.addEventListener('change', onChange);
  addEventListener('beforeunload', finish);
  timer = setTimeout(finish, 120);
  return finish;
}
