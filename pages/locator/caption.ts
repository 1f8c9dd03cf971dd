import { subjectOf } from '../../common/skill/fieldName';
import { bareNameOf, isDrawnSwitch, isToggle, labelTextOf, toggleControlOf } from './controls';
import { compactText } from './dialect';
import { columnHeader, fieldControl, fieldsWith, heading, nameOver, notCaption, tableWithHeaders } from './nameOnLine';
import { isElement, queryAll } from './paths';
import { boxOf } from './readOnce';
import { isShown } from './visibility';

const radios = 'input[type="radio" i], [role="radio"]';
const inline = 'label, span, b, strong, em, i, u, font, small';
/** Fields that a page draws itself. */
const drawnField = '[tabindex="0"], [role="combobox"], [role="listbox"]';
const labelElement = 'label, [class*="label" i]';
const cell = 'td, [role="cell"], [role="gridcell"]';
const maxLevels = 4;
const maxLength = 20;
/** How far above a field its caption may be. */
const maxGap = 40;
const tolerance = 4;

const clean = (text: string) => compactText(text).replace(/^[*＊\s]+|[*＊:：\s]+$/g, '');
const asCaption = (text: string) => {
  const caption = clean(text);
  return /\p{L}/u.test(caption) && caption.length <= maxLength ? caption : '';
};

/** A control and the part of the page that is drawn for it: libraries put lists and pickers around an input, and switches beside it. */
function fieldAround(element: Element): { box: Element; input: Element } | undefined {
  const toggle = isToggle(element) ? toggleControlOf(element) : null;
  if (toggle) return { box: element, input: toggle };
  if (element.closest('button, a[href], [role="button"]')) return undefined;
  let box: Element | null = element;
  // The only field of a page surrounds nothing.
  for (let level = 0; box && box !== box.ownerDocument.body && level <= maxLevels; level++, box = box.parentElement) {
    if (box.matches(fieldControl)) return { box, input: box };
    const [input, ...others] = queryAll(box, fieldControl);
    if (input) return others.length ? undefined : { box, input };
    if (box.matches('td, th, tr, li, form')) return undefined;
  }
  return undefined;
}

/** The field that a click on an element has entered: libraries put icons and frames around it. */
export function enteredField(element: Element): HTMLElement {
  const isOwn = element.matches(`${fieldControl}, [tabindex]`) || (element as HTMLElement).isContentEditable;
  return ((!isOwn && fieldAround(element)?.input) || element) as HTMLElement;
}

/** The first of the choices of which a radio button is one. */
function firstChoice(radio: Element): Element {
  const name = radio.getAttribute('name');
  const choicesIn = (group: Element) => queryAll(group, radios).filter(one => one.getAttribute('name') === name);
  const isOther = (one: Element) => !one.contains(radio) && !radio.contains(one);
  // Without a name, those belong together that are next to each other.
  let group = name ? radio.closest('[role="radiogroup"], fieldset, form, body') : radio.parentElement;
  while (!name && group?.parentElement && !choicesIn(group).some(isOther)) group = group.parentElement;
  const first = (group && choicesIn(group)[0]) ?? radio;
  const label = first.closest('label') ?? (first as HTMLInputElement).labels?.[0];
  // The label may stand before its button, and libraries hide the button.
  const isLabelFirst = label && (!isShown(first) || label.compareDocumentPosition(first) & Node.DOCUMENT_POSITION_FOLLOWING);
  return isLabelFirst ? label : first;
}

/** Whether a text stands before a field on its line. */
const isOnLine = (text: DOMRect, field: DOMRect) => text.top < field.bottom && text.bottom > field.top && text.left < field.left;

/** Whether a text stands just above a field. */
const isAbove = (text: DOMRect, field: DOMRect) =>
  text.bottom <= field.top + tolerance && field.top - text.bottom <= maxGap && text.left < field.right && text.right > field.left;

/**
 * Whether a field says by itself what it takes, in other words than the text above it: that is then the title of the page, or the customer that
 * a dialog is about.
 */
function isNamedInside(field: Element, above: Element): boolean {
  const placeholder = field.getAttribute('placeholder') ?? '';
  const subject = subjectOf(placeholder);
  if (!/\p{L}/u.test(subject) || /^(内容|文字|关键[字词])$/.test(subject)) return false;
  if (above.closest(heading)) return true;
  // A label says more than a placeholder: 开始日期 above 选择日期.
  if (above.closest(labelElement) || above.textContent?.includes(subject)) return false;
  // A placeholder that doesn't ask for anything can be a sample value.
  return /^\s*请?(输入|选择|填写|录入|搜索)/.test(placeholder);
}

/** Whether a text above a field stands together with another one, such as the name of a record below its own field. */
const isOfOtherField = (text: Element, field: Element) => fieldsWith(text, field).some(one => !isToggle(one) && isShown(one));

/** The last text before the start of a field, unless another field comes between. */
function textBefore(start: Element, field: Element, within: Element): string {
  const page = field.ownerDocument;
  const walker = page.createTreeWalker(within, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  walker.currentNode = start;
  const range = page.createRange();
  for (let node = walker.previousNode(); node; node = walker.previousNode()) {
    if (isElement(node)) {
      if (node.matches(fieldControl) && isShown(node)) return '';
      continue;
    }
    let holder = node.parentElement;
    if (!clean(node.textContent ?? '') || !holder || holder.closest(notCaption) || !isShown(holder)) continue;
    const other = holder.closest(drawnField);
    range.selectNodeContents(node);
    const [place, fieldPlace] = [range.getBoundingClientRect(), boxOf(field)];
    const isBeside =
      isOnLine(place, fieldPlace) || (isAbove(place, fieldPlace) && !isNamedInside(field, holder) && !isOfOtherField(holder, field));
    if ((other && !other.contains(field)) || !isBeside) return '';
    while (holder.parentElement?.matches(inline) && !holder.parentElement.contains(field)) holder = holder.parentElement;
    return (holder.matches(inline) && !holder.contains(field) ? holder : node).textContent ?? '';
  }
  return '';
}

/** The header over a cell. */
function headerOver(place: Element): string {
  const { left, width, top } = place.getBoundingClientRect();
  const x = left + width / 2;
  const headers = queryAll(tableWithHeaders(place) ?? place, columnHeader).filter(header => {
    const box = header.getBoundingClientRect();
    return box.left <= x && box.right > x && box.bottom <= top + tolerance && isShown(header);
  });
  return headers.at(-1)?.textContent ?? '';
}

/** The name of a field as the user reads it: its label, the text beside it or, in a table, its column's header. Empty if it has none. */
export function captionOf(element: Element): string {
  const field = fieldAround(element);
  if (!field) return '';
  const isRadio = field.input.matches(radios);
  // A radio button's own label is one of the values. A drawn check box holds its label.
  const ownText = isToggle(field.box) && !isDrawnSwitch(field.box) ? field.box.textContent : '';
  const label = isRadio ? '' : asCaption(labelTextOf(field.input) || (ownText ?? ''));
  if (label) return label;
  const start = isRadio ? firstChoice(field.input) : field.box;
  const own = bareNameOf(field.input);
  if (own && !isRadio && (own.isBehind || isToggle(field.input))) return asCaption(own.name);
  const textIn = (within: Element) => asCaption(textBefore(start, isShown(start) ? start : field.box, within));
  const ownCell = start.closest(cell);
  const { body } = start.ownerDocument;
  // Answers can stand over their buttons, where a question would.
  const first = isRadio && (toggleControlOf(start) ?? start);
  const answer = first && nameOver(first) === labelTextOf(first) ? asCaption(nameOver(first)) : '';
  const unlessAnswer = (text: string) => (text === answer ? '' : text);
  const caption =
    (ownCell && (textIn(ownCell) || unlessAnswer(asCaption(headerOver(ownCell))))) ||
    unlessAnswer(textIn(body)) ||
    (ownCell && !isRadio ? asCaption(nameOver(field.input)) : '');
  // The first answer stands there too, perhaps behind the question: 性别：男.
  return isRadio && own && !own.isBehind ? (/^(.+?)\s*[:：]/.exec(caption)?.[1] ?? '') : caption;
}
