import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { isComposing, sendsForm } from '../input/keys';
import { drawDeferred, undrawn } from '../layout/ViewportDeferred';

/** What takes typed text; not what only opens a choice, such as a date, or is switched. */
const typingField = 'input:not([readonly], [type=checkbox], [type=radio], [type=file], [type=hidden]), textarea:not([readonly])';

/** Presses of Enter that end a text whose field keeps the focus. */
const ending = new WeakSet<Event>();
export const staysInField = ({ nativeEvent }: ReactKeyboardEvent) => ending.add(nativeEvent);

let entering = false;
/** True while `enterField` focuses a field. */
export const isEntering = () => entering;
/** Focuses a field for further typing. Its list stays closed: the next Enter would choose the option that is highlighted for being the first. */
function enterField(field: HTMLElement): void {
  entering = true;
  field.focus();
  entering = false;
  if (field instanceof HTMLInputElement) field.select();
}

/** Lets the user go on in a field that lost the focus when it was disabled, unless they are in another one by now. */
export function returnToField(field: HTMLElement | null): void {
  if (field && document.activeElement?.contains(field)) enterField(field);
}

/** Whether the user has gone on in another place, which must keep the focus. */
export function isElsewhere(form: HTMLElement): boolean {
  const focused = document.activeElement;
  return !focused?.contains(form) && !form.contains(focused);
}

/** Lets the user begin the next record in a page's form that is empty again after a save, unless they are elsewhere by now. */
export function enterFirstField(form: HTMLElement | null, first: HTMLElement | undefined | null = form && fieldAfter(form, form)): void {
  if (form && first && !isElsewhere(form)) enterField(first);
}

/**
 * An Enter that neither sends the form nor does anything in its own field goes on to the next field: many people end each field with it, and
 * would otherwise write two numbers into one.
 */
export function goToNextField(event: KeyboardEvent, form: Element): void {
  const { target } = event;
  if (event.key !== 'Enter' || event.defaultPrevented || isComposing(event) || sendsForm(event)) return;
  if (!(target instanceof HTMLInputElement) || !form.contains(target)) return;
  // A `<form>` inside decides for itself, since Enter may send it.
  if (target.form && target.form !== form) return;
  // The key press would otherwise go on in the next field, and send the form from there.
  event.preventDefault();
  if (event.repeat || ending.has(event)) return;
  const next = fieldAfter(target, form);
  if (next) enterField(next);
}

/** For the `ref` of a page's form: lets Enter go from field to field in it. */
export function followEnter(form: HTMLElement | null) {
  if (!form) return;
  const onKey = (event: KeyboardEvent) => goToNextField(event, form);
  // The fields come first: their handlers run before those of the window.
  window.addEventListener('keydown', onKey);
  return () => window.removeEventListener('keydown', onKey);
}

function fieldAfter(field: Element, form: Element): HTMLInputElement | HTMLTextAreaElement | undefined {
  const places = [...form.querySelectorAll<HTMLElement>(`${typingField}, ${undrawn}`)];
  const next = places.find(place => isBehind(place, field) && (place.matches(undrawn) || canBeEntered(place)));
  if (!next?.matches(undrawn)) return next as HTMLInputElement | undefined;
  drawDeferred(next);
  return next.matches(undrawn) ? undefined : fieldAfter(field, form);
}

const isBehind = (place: Element, field: Element) => !!(field.compareDocumentPosition(place) & Node.DOCUMENT_POSITION_FOLLOWING);
const canBeEntered = (place: HTMLElement) =>
  place.tabIndex >= 0 && !place.matches(':disabled') && !place.closest('[inert]') && place.checkVisibility({ visibilityProperty: true });
