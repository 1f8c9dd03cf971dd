// Replays a key press with the same events, in the same order, as a real one.
import type { PageOperations } from '../../common/skill/pageOperations';
import { enteredField } from '../locator';
import { closeCalendar } from './calendars';
import { candidates } from './candidates';
import { memory } from './memory';
import { moveFocus } from './pointer';
import { pickIn } from './target';

/** Input types that don't prevent Enter from submitting a form without a button. */
const notSubmitting = /^(button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/;
const keyCodes: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
};

/** The key code and physical key by which many widgets identify a key. */
function describeKey(key: string): { keyCode: number; code: string } {
  if (Object.hasOwn(keyCodes, key)) return { keyCode: keyCodes[key], code: key === ' ' ? 'Space' : key };
  if (/^F\d\d?$/.test(key)) return { keyCode: 111 + Number(key.slice(1)), code: key };
  const sign = key.toUpperCase();
  return /^[A-Z\d]$/.test(sign)
    ? { keyCode: sign.charCodeAt(0), code: (/\d/.test(sign) ? 'Digit' : 'Key') + sign }
    : { keyCode: 0, code: '' };
}

export function pressKey({
  locator,
  item,
  key: given,
  code,
  metaKey,
  ctrlKey,
  altKey,
  shiftKey,
  isForField = false,
}: PageOperations['key'][0]): PageOperations['key'][1] {
  const key = given || 'Enter';
  const focused = document.activeElement;
  const target = locator ? pickIn({ locator, item }) : undefined;
  // A key whose target is missing must not reach another field, unless that is one of several possible targets.
  const isMeant = target?.status === 'ambiguous' && focused && candidates(locator ?? {}, document).includes(focused);
  if (target && target.status !== 'hit' && !isMeant) return { status: target.status, count: target.count };
  const element = (target?.status === 'hit' && enteredField(target.element)) || focused || document.body;
  // A filled field is left without ever having had the focus, by which it could open.
  const isLeft = key === 'Tab' && element === memory().filled;
  if (!isLeft && !element.contains(document.activeElement)) moveFocus(element);
  const described = describeKey(key);
  const travels = { bubbles: !isForField, cancelable: true, composed: true };
  const init = { key, code: code || described.code, metaKey, ctrlKey, altKey, shiftKey, ...travels };
  const send = (type: string, keyCode: number, charCode = 0) =>
    element.dispatchEvent(new KeyboardEvent(type, { ...init, view: window, keyCode, which: keyCode, charCode }));

  const character = metaKey || ctrlKey || altKey ? 0 : key === 'Enter' ? 13 : key.length === 1 ? key.charCodeAt(0) : 0;
  const isLeftToBrowser = send('keydown', described.keyCode) && (!character || send('keypress', character, character));
  if (isLeftToBrowser && key === 'Enter' && !isForField) submitForm(element);
  // What the next field would open could cover the page.
  if (isLeftToBrowser && key === 'Tab') moveFocus(document.body);
  send('keyup', described.keyCode);
  if (key === 'Tab') closeCalendar(element);
  return { status: 'ok' };
}

/** Enter in a field submits its form, but the browser does that only for real key presses. */
function submitForm(field: Element) {
  if (!(field instanceof HTMLInputElement) || !field.isConnected || !field.form) return;
  const controls = Array.from(field.form.elements) as HTMLInputElement[];
  const button = controls.find(({ type }) => type === 'submit' || type === 'image');
  if (button) button.click();
  else if (controls.filter(one => one instanceof HTMLInputElement && !notSubmitting.test(one.type)).length === 1)
    field.form.requestSubmit();
}
