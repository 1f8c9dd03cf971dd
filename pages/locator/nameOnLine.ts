import { namesInLine, subjectOf } from '../../common/skill/fieldName';
import { isElement, queryAll } from './paths';
import { boxOf } from './readOnce';

/** What a user fills in, ticks or chooses. */
export const fieldControl =
  'textarea, select, [contenteditable=""], [contenteditable="true"], input:not([type="hidden" i], [type="button" i], [type="submit" i], [type="reset" i], [type="image" i])';
/** Their texts name something else than a field. */
export const notCaption = 'button, [role="button"], a[href], select, textarea, script, style, [role="option"], [role="alert"]';
export const heading = 'h1, h2, h3, h4, h5, h6, legend, [role="heading"]';
const toggle = 'input[type="checkbox" i], input[type="radio" i]';
export const columnHeader = 'th, [role="columnheader"]';
const tablePart = /table|grid|scroll/i;

/** The table around a cell, with the headers of its columns, which in many libraries belong to a table of their own. */
export function tableWithHeaders(place: Element): Element | null {
  let table = place.closest('table, [role="grid"], [role="table"]');
  while (table && !table.querySelector(columnHeader) && tablePart.test(table.parentElement?.className ?? '')) table = table.parentElement;
  return table;
}

/** A field, or a text between fields. */
type Part = Element | Text;
const isText = (part?: Part) => part?.nodeType === Node.TEXT_NODE;
const endsWithColon = (part?: Part) => isText(part) && /[:：]\s*$/.test((part as Text).data);

function boxOfPart(part: Part): DOMRect {
  if (isElement(part)) return boxOf(part);
  const range = part.ownerDocument.createRange();
  range.selectNodeContents(part);
  return range.getBoundingClientRect();
}

/** Whether a block ends between a part and another one, which a window of another width doesn't change. */
function endsBlock(part: Part, other: Part): boolean {
  for (let node = part.parentElement; node && !node.contains(other); node = node.parentElement)
    if (!/^(inline|contents)/.test(getComputedStyle(node).display) || node.querySelector('br')) return true;
  return false;
}

function areSideBySide(one: Part, other: Part): boolean {
  const [here, there] = [one, other].map(boxOfPart);
  const holdsCentre = (box: DOMRect, { top, bottom }: DOMRect) => box.top < (top + bottom) / 2 && box.bottom > (top + bottom) / 2;
  return holdsCentre(here, there) || holdsCentre(there, here);
}

/** A line that goes on for longer isn't read any further. */
const maxParts = 100;

/** What follows a part on its line, in one direction, and what comes after that. */
function partsBeside(start: Part, direction: 'previousNode' | 'nextNode'): { parts: Part[]; next?: Part } {
  const { body } = start.ownerDocument;
  const walker = start.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  walker.currentNode = start;
  const parts: Part[] = [];
  let [last, isBroken] = [start, false];
  for (let node = walker[direction](); node && node !== body; node = walker[direction]()) {
    const part = node as Part;
    if (isElement(part) && part.matches('br, hr')) isBroken = true;
    // Fields with labels, and their labels, say nothing of others.
    const counts = isElement(part)
      ? part.matches(fieldControl) && !(part as HTMLInputElement).labels?.length
      : /\p{L}/u.test(part.data) &&
        !part.parentElement?.closest(`${notCaption}, ${fieldControl}`) &&
        !part.parentElement?.closest('label')?.control;
    if (!counts || !boxOfPart(part).width) continue;
    if ((isBroken || endsBlock(last, part) || endsBlock(part, last)) && !areSideBySide(last, part)) return { parts, next: part };
    if (parts.length === maxParts) return { parts };
    parts.push(part);
    [last, isBroken] = [part, false];
  }
  return { parts };
}

/** Whether the text above a field that is alone on its line names it, and the one behind it is a unit or an answer. */
function isNamedAbove(above: Part | undefined, below: Part | undefined): boolean {
  if (!above || !isText(above) || above.parentElement?.closest(heading)) return false;
  // The fields of a form are named alike: the next one has nothing above it but this line.
  if (below && !isText(below)) return false;
  return [...partsBeside(above, 'previousNode').parts, ...partsBeside(above, 'nextNode').parts].every(isText);
}

/** Whether a line begins with a text field and its name. */
const isNamedBehind = (start?: Part) => isElement(start) && !start.matches(toggle) && isText(partsBeside(start, 'nextNode').parts[0]);

interface NameOnLine {
  name: string;
  isBehind: boolean;
  /** Whether it is the name of one of several choices. Another line can be that of a record. */
  isOfChoice: boolean;
}

/**
 * The name of a field that has no label. A line that has as many names as fields has one for each, in their order, whether they stand before the fields
 * or behind them. Undefined if that isn't so; the text before a field may name it nevertheless.
 */
export function nameOnLine(field: Element): NameOnLine | undefined {
  const before = partsBeside(field, 'previousNode');
  const after = partsBeside(field, 'nextNode');
  // A hint may follow the name of a field that is alone.
  if (!before.parts.length && !after.parts.some(isElement)) after.parts.splice(1);
  const parts = [...before.parts.reverse(), field, ...after.parts];
  if (parts.length > maxParts) return { name: '', isBehind: true, isOfChoice: false };
  const inputs = parts.filter(isElement);
  const isAlone = inputs.length === 1;
  const [partBefore = before.next] = before.parts.slice(-1);
  // A single tick box answers 要求：, if no list of them begins with it and it says more than 是.
  const isAnswer =
    isAlone &&
    field.matches(toggle) &&
    endsWithColon(partBefore) &&
    !isElement(after.next) &&
    /\p{L}{2}/u.test(after.parts[0]?.textContent ?? '');
  const isOfChoice = isAnswer || inputs.filter(one => one.matches(toggle)).length > 1;
  const endsWithText = isText(parts.at(-1));
  const textsIn = (some: Part[]) => some.filter(isText).map(text => text.textContent ?? '');
  const texts = textsIn(parts);
  // Several choices can have a heading.
  if (!isAlone && endsWithText && texts.length === inputs.length + 1 && inputs.every(one => one.matches(toggle))) texts.shift();
  // One text can hold the names of two fields between which it stands.
  const namesIn = (some: string[]) => (texts.length === inputs.length ? some : namesInLine(some.join(' ')));
  const names = namesIn(texts);
  if (!texts.length || names.length !== inputs.length) {
    // The text before a field is its neighbour's name here.
    const isUnclear = !isAlone && isElement(parts[0]) && endsWithText;
    return isUnclear ? { name: '', isBehind: true, isOfChoice } : undefined;
  }
  const place = inputs.indexOf(field);
  const textsBehind = textsIn(after.parts);
  const isBehind = textsBehind.length > 0 && namesIn(textsBehind).length === inputs.length - place;
  // Behind 单价： and its field is a unit or a hint. What stands before several fields that are named behind is their heading.
  if (isBehind && isAlone && !field.matches(toggle) && before.parts.length && endsWithColon(partBefore) && !isNamedBehind(after.next))
    return undefined;
  // What stands behind a field that says by itself what it takes is a hint.
  if (isBehind && /\p{L}/u.test(subjectOf(field.getAttribute('placeholder')) + (field.getAttribute('aria-label') ?? ''))) return undefined;
  // A record begins with the box that selects it: its name is before its fields, and their units behind them.
  if (isBehind && inputs[0].matches(toggle) && !field.matches(toggle)) return undefined;
  // Behind a row's field are its data where the columns have headers.
  if (isBehind && tableWithHeaders(field)?.querySelector('th + th')) return undefined;
  if (isBehind && isAlone && !isAnswer && !field.matches('[type="radio" i]') && isNamedAbove(before.next, after.next)) return undefined;
  return { name: names[place].replace(/^.*[:：](?=.*\p{L})/su, ''), isBehind, isOfChoice };
}

/** The controls that stand together with a text, apart from a field. */
export function fieldsWith(text: Element, field: Element): Element[] {
  let group = text;
  while (group.parentElement && !group.parentElement.contains(field)) group = group.parentElement;
  return group.contains(field) ? [] : queryAll(group, fieldControl);
}

/** The text over a field: in a table, that of its column, below which there may be other rows of fields. */
function textOver(field: Element): string {
  const { next } = partsBeside(field, 'previousNode');
  const cell = field.closest('td');
  const row = cell?.closest('tr');
  if (!cell || !row || (next && cell.contains(next))) {
    const isOwn = next?.parentElement && isText(next) && !fieldsWith(next.parentElement, field).length;
    return (isOwn && next.textContent) || '';
  }
  const { rows } = row.closest('table') ?? { rows: [] };
  for (let place = row.rowIndex - 1; place >= 0; place--) {
    const over = rows[place].cells.length === row.cells.length ? rows[place].cells[cell.cellIndex] : undefined;
    if (!over?.querySelector(fieldControl)) return over?.textContent?.trim() ?? '';
  }
  return '';
}

/** The text under a radio button, if they stand together apart from the other answers. */
function textUnder(choice: Element): string {
  const { next } = partsBeside(choice, 'nextNode');
  let group = choice.parentElement;
  while (next && group && !group.contains(next)) group = group.parentElement;
  return next && isText(next) && group && queryAll(group, fieldControl).length === 1 ? (next.textContent ?? '') : '';
}

/**
 * The name that stands over a field whose line has no text, as in tables, or over or under a radio button. Each of those fields or choices has its own
 * then: a text over several of them is a title or a question.
 */
export function nameOver(field: Element): string {
  const choices = field.matches('[type="radio" i]') && field.getAttribute('name');
  const line = choices ? [] : [...partsBeside(field, 'previousNode').parts.reverse(), field, ...partsBeside(field, 'nextNode').parts];
  if (line.some(isText)) return '';
  const fields = choices ? queryAll(field.closest('form, body') ?? field, `[name="${CSS.escape(choices)}"]`) : line.filter(isElement);
  const read = (choices ? [textOver, textUnder] : [textOver]).find(textOf => {
    const [first, second] = fields.slice(0, 2).map(textOf);
    return first && second && first !== second;
  });
  return read?.(field) ?? '';
}
