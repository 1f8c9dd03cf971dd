import { toFieldDate } from '../../common/skill/notation';
import type { ActionResult, PageOperations } from '../../common/skill/pageOperations';
import { savesForm } from '../../common/skill/siteWords';
import { enteredField } from '../locator';
import { isCovered, pick } from './candidates';
import { inFieldFormat, isFormatOf, isSameValue } from './fieldValues';
import { leaveFilledField } from './leaveFilledField';
import { renderedText } from './meaning';
import { memory } from './memory';
import { moveFocus, press, textFields } from './pointer';
import { isDisabled } from './readiness';
import { rootFor } from './target';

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

/** Whether a page takes a pasted text over itself. It shows the text only later. */
function takesPasted(element: HTMLElement, text: string): boolean {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  return !element.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, composed: true, clipboardData }));
}

const typedText = (element: HTMLElement) =>
  element.isContentEditable ? (element.innerText ?? element.textContent ?? '') : String((element as HTMLInputElement).value ?? '');

/** Opens the list of a field that only a click opens. A combobox opens its list when something is typed. */
function openOwnList(element: Element) {
  const isInList = [element.parentElement, element.parentElement?.parentElement].some(one => /select/i.test(one?.className ?? ''));
  if (isInList && element.getAttribute('role') !== 'combobox' && document.activeElement !== element) press(element);
}

/** Types a text that a user could type too. Pages format it when the field changes, so it is compared before. */
export function typeText(
  element: HTMLElement,
  { value, isPicked, suggests }: Pick<PageOperations['act'][0], 'value' | 'isPicked' | 'suggests'>,
): ActionResult {
  const expected = String(value ?? '').replace(/\r\n?/g, '\n'); // fields normalize line endings this way
  const { readOnly, maxLength = -1 } = element as HTMLInputElement;
  if (readOnly && !isPicked) return { valueVerified: false, error: 'input-read-only' };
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
  if (suggests) {
    if (document.activeElement !== element) moveFocus(element);
    memory().suggesting = element;
  }
  for (const text of [expected, inOwnFormat]) {
    if (text === undefined) continue;
    setNativeValue(element, text);
    // Many pages filter their lists or check the text only when a key is released. Input methods report every key like this.
    element.dispatchEvent(new KeyboardEvent('keyup', { bubbles: true, composed: true, key: 'Process', keyCode: 229 }));
    const shown = typedText(element);
    if (shown !== text && !isFormatOf(shown, text)) continue;
    element.dispatchEvent(new Event('change', { bubbles: true }));
    const typed = typedText(element);
    if (typed !== text && !isFormatOf(typed, text)) return fail();
    if (!element.isContentEditable && !readOnly) Object.assign(memory(), { filled: element, filledWith: typed });
    return { valueVerified: true, typed, document: memory().items.document };
  }
  // A date field of several parts is typed part by part, but also takes a whole date. What it has made of it is compared before it is submitted.
  if (toFieldDate('date', expected) && takesPasted(element, expected)) {
    Object.assign(memory(), { filled: element, filledWith: expected });
    return { valueVerified: true, typed: expected, document: memory().items.document };
  }
  element.dispatchEvent(new Event('change', { bubbles: true }));
  return fail();
}

/** Whether a field has made a label beside it of the text, and is ready for the next one. */
function isTakenOver({ parentElement }: Element, text: string): boolean {
  for (let around = parentElement; around && around.querySelectorAll('input, textarea, button').length === 1; around = around.parentElement)
    if (around.textContent?.includes(text)) return true;
  return false;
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
    const { value } = fields[place];
    const isKept = isSameValue(shown, value) || memory().formatted.get(element) === shown || (shown === '' && isTakenOver(element, value));
    return isKept ? [] : [place];
  });
  return { status: 'ok', changed };
}

/** Whether an element lies over the page, apart from a field, as a calendar does that the field has opened and that closes without the focus. */
function isOpenedBy(field: Element, element: Element): boolean {
  for (let node: Element | null = element; node && !node.contains(field); node = node.parentElement) {
    const { position } = getComputedStyle(node);
    if (position === 'absolute' || position === 'fixed') return position === 'absolute' && !savesForm(renderedText(element));
  }
  return false;
}

/** Whether a button belongs to the field that a table cell has become, and may go with it when the field is left before the button is pressed. */
function isInSameCell(field: Element, button: Element): boolean {
  const { pressedCell: cell } = memory();
  return !!cell && cell.contains(field) && cell.contains(button) && cell.querySelectorAll(textFields).length === 1;
}

export async function leaveField({ fields, ...target }: PageOperations['leaveField'][0]): Promise<PageOperations['leaveField'][1]> {
  const answer = changedFields({ fields });
  if (answer.changed.length > 0) return answer;
  const root = rootFor(target);
  // What the field suggests can lie over the next target until the field is left.
  if (root && target.locator && memory().filled && isCovered(target.locator, root)) moveFocus(document.body);
  const next = root && pick(target.locator, root);
  const button = next?.status === 'hit' && next.element.closest('button, input[type="submit"], input[type="button"]');
  const { filled } = memory();
  if (button && filled && !isInSameCell(filled, button)) {
    if (filled !== document.activeElement) leaveFilledField(button);
    else if (!isOpenedBy(filled, button)) moveFocus(button);
  }
  // Frameworks show a little later what a field has made of its text.
  await new Promise<void>(done => setTimeout(() => setTimeout(done)));
  return { ...changedFields({ fields }), isDisabled: !!button && isDisabled(button) };
}
