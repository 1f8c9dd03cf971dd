import type { StepLocator } from '../../common/skill/pageOperations';
import { compactText, contentOf, labelTextOf, renderedTextOf, roleOf, tagOf } from '../locator';

export const renderedText = (element: Element) => renderedTextOf(element).trim();
export const attributeOf = (element: Element, name: string) => (element.getAttribute(name) ?? '').trim();
/** What the run has typed into a field is not the name of an element. */
export const typedInto =
  'textarea, input:not([type="submit" i], [type="button" i], [type="reset" i], [type="image" i], [type="checkbox" i], [type="radio" i])';

/** Whether a text is the wanted one, possibly with a count, an icon or a mark beside it. */
export function saysOnly(shown: string, wanted: string): boolean {
  if (!wanted) return true;
  const at = shown.indexOf(wanted);
  return at >= 0 && /^[\s\d\p{P}\p{S}\p{Co}\p{Cf}]*$/u.test(shown.slice(0, at) + shown.slice(at + wanted.length));
}

/** No name of a button is longer. */
const maxNameLength = 20;

/** Whether an element says the part of a recorded text that stays when its numbers change: 提交(5) says 提交, and 提交并打印(3) something else. */
export function saysStable(element: Element, stable: string): boolean {
  const shown = renderedText(element);
  const at = shown.indexOf(stable);
  if (at < 0 || stable.length > maxNameLength) return at >= 0;
  const between = /[\d\n]/;
  const before = shown.slice(0, at).split(between).at(-1) ?? '';
  const [after] = shown.slice(at + stable.length).split(between, 1);
  return !/\p{L}/u.test(before + after);
}

/** The label as a replayed step reads it: the first one, as it is rendered. */
function labelText(element: Element): string {
  const page = element.ownerDocument;
  const own = (element as HTMLInputElement).labels?.[0];
  const named = attributeOf(element, 'aria-labelledby')
    .split(/\s+/)
    .map(id => (id ? page.getElementById(id) : null))
    .filter(label => label !== null)
    .map(renderedText)
    .join(' ')
    .trim();
  const label =
    own ??
    (!named &&
      ((element.id && Array.from(page.querySelectorAll('label')).find(one => one.htmlFor === element.id)) || element.closest('label')));
  const header = !label && !named ? element.closest('td, th')?.closest('tr')?.querySelector('th') : undefined;
  return label ? renderedText(label) : named || (header ? renderedText(header) : '');
}

/** Whether a text equals the recorded one. A recorded text of the maximum length was truncated, so it is compared as a prefix. */
function isAsRecorded(text: string, recorded: string, cutAt: number): boolean {
  const [now, then] = [text, recorded].map(one => compactText(one, Number.POSITIVE_INFINITY));
  return recorded.length < cutAt ? now === then : now.startsWith(then);
}
/** Recorders store a label's source text, while users write it as it is displayed. */
export const isLabelled = (element: Element, recorded: string) =>
  isAsRecorded(labelText(element), recorded, 40) || isAsRecorded(labelTextOf(element), recorded, 40);

/** What an element says, as a user writes it: some component libraries draw 保存 as 保 存. */
const saidBy = (element: Element, written: string) =>
  /\s/.test(written) ? renderedText(element) : renderedText(element).replace(/^(\p{Script=Han}) (?=\p{Script=Han}$)/u, '$1');

/** The fields of a locator that describe what an element is, rather than where it is. */
export function readMeaning(locator: StepLocator) {
  const recorded = !locator.textVolatile && locator.domText?.trim() ? locator.domText : '';
  const text = locator.text ?? '';
  const given = [recorded, text, locator.ariaLabel, locator.placeholder, locator.labelText, locator.role, locator.tag].some(Boolean);
  const hasRecordedText = (element: Element) =>
    isAsRecorded(contentOf(element), recorded, 160) && (!!locator.tag || !element.matches(typedInto));
  const sameKind = (element: Element) =>
    (!locator.labelText || isLabelled(element, locator.labelText)) &&
    (!locator.role || roleOf(element) === locator.role.toLowerCase()) &&
    (!locator.tag || tagOf(element) === locator.tag.toLowerCase());
  return {
    recorded,
    text,
    given,
    hasRecordedText,
    equals: (element: Element) =>
      (recorded ? hasRecordedText(element) : !text || saidBy(element, text) === text) &&
      (!locator.ariaLabel || attributeOf(element, 'aria-label') === locator.ariaLabel.trim()) &&
      (!locator.placeholder || attributeOf(element, 'placeholder') === locator.placeholder.trim()) &&
      sameKind(element),
    /** `bound`: a unique path found the element, so a changed placeholder or a longer text does not count against it. */
    agrees: (element: Element, bound: boolean) =>
      (recorded ? hasRecordedText(element) : bound ? saidBy(element, text).includes(text) : saysOnly(saidBy(element, text), text)) &&
      attributeOf(element, 'aria-label').includes(locator.ariaLabel ?? '') &&
      (bound || attributeOf(element, 'placeholder').includes(locator.placeholder ?? '')) &&
      sameKind(element),
  };
}

/** Whether an element has the text of a locator, if that has one. */
export function says(element: Element, locator: StepLocator): boolean {
  const { recorded, text, hasRecordedText } = readMeaning(locator);
  return recorded ? hasRecordedText(element) : saysOnly(saidBy(element, text), text);
}
