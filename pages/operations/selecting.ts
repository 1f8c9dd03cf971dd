/*
 * Picks an option of a select by its visible text or else its value, sets it, fires the events
 * that page scripts listen for, and reports what is selected afterwards. Failures come back as an
 * `error` in the result.
 */
import type { ActionResult } from '../../common/skill/pageOperations';

/** Selects an entry of the browser's own list. */
export function chooseOption(element: Element, value: unknown, optionText: unknown): ActionResult {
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
  // Listeners have run by now and may have changed the choice, so the result is read from the
  // select again. With a wanted text, only the label counts, even for an option found by its
  // value.
  const now = select.options[select.selectedIndex];
  const valueVerified = wantedText ? labelOf(now).includes(wantedText) : now?.value === wantedValue;
  return { matchedText: labelOf(now).slice(0, 60), valueVerified, ...(!valueVerified && { error: 'select-value-mismatch' }) };
}
