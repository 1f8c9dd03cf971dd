import { lastingWords } from '../../common/skill/fieldName';
import type { StepLocator } from '../../common/skill/pageOperations';
import {
  bareNameOf,
  captionOf,
  compactText,
  contentOf,
  enteredField,
  isOpenedEntry,
  isShown,
  isToggle,
  labelTextOf,
  queryAll,
  queryCounted,
  type Root,
  tagOf,
  toggleControlOf,
  withRoot,
} from '../locator';
import { attributeOf, isLabelled, says, saysStable, typedInto } from './meaning';

/** A locator, or one of its fallbacks: then `taught` is the locator itself, which tells most about the element. */
export type Form = StepLocator & { taught?: StepLocator };

/** An element's own name, which it keeps wherever it stands. One with a number may only be counted. */
const ownName = /(#[^\s>+~:.#[\]\d]+|\[(id|name)=[^\]\d]+\]|\[(title|alt|href)=[^\]]+\])$/;

/** A text such as 3 分钟前 becomes 2 小时前. */
const timeUnit = /^(秒|分钟|小时|天)/;

/**
 * Whether a found element says that it isn't the recorded one: it stands in its place, or has a similar name. Texts that the form itself tells have
 * been compared before.
 */
export function isOtherElement(element: Element, form: Form, root: Root): boolean {
  const { taught = form, css = '' } = form;
  if (form.taught && isOpenedEntry(element) && !says(element, form.domText || form.text ? form : taught)) return true;
  if (ownName.test(css) && withRoot(element, css).includes(element)) return false;
  const { textStable } = taught;
  if (textStable) return isPressed(element) && !timeUnit.test(textStable) && !saysStable(element, textStable);
  return isOtherField(element, taught, root);
}

/** Whether what stands in an element's place, after no element with its text was found, is another entry of a list, another button or choice. */
export const isReplacement = (element: Element, text: string) =>
  isOpenedEntry(element) || ((isPressed(element) || isToggle(element)) && differs(text, contentOf(element)));

/** Whether a field has another name than the taught one, and that isn't the name of its record. */
function isOtherField(field: Element, taught: StepLocator, root: Root): boolean {
  const isInList = taught.scope === 'loopItem';
  const isRenamed = (kind: keyof typeof nameOf) => {
    const then = taught[kind];
    const now = then && nameOf[kind](field);
    if (!now || now === then || (kind === 'labelText' && isLabelled(field, then))) return false;
    // In a list, the caption can be the record's name.
    if (isInList) return differs(then, now) && areInOneRecord([then, now], kind, root);
    if (differs(then, now)) return !isOfRecord(now, field, taught);
    // Several fields whose names differ only in a number are told by it.
    const names = queryAll(root, fields).filter(isShown).map(nameOf[kind]);
    return names.some(name => name && name !== now && lastingWords(name) === lastingWords(then));
  };
  // The caption says most, but the answers of a question share it.
  const isRenamedField = taught.caption
    ? isRenamed('caption') || (isToggle(field) && isRenamed('labelText'))
    : isRenamed('labelText') || isRenamed('ariaLabel') || isRenamed('placeholder');
  return isRenamedField && (isInList || !isOnlyOne(field, taught));
}

export const fields = 'input, select, textarea';

/** What a page calls a field, by what was recorded of it. */
const nameOf = {
  labelText: (field: Element) => labelTextOf((isToggle(field) && toggleControlOf(field)) || enteredField(field)),
  caption: captionOf,
  ariaLabel: (field: Element) => attributeOf(field, 'aria-label'),
  placeholder: (field: Element) => attributeOf(field, 'placeholder'),
};

/** Whether two names are of different things, and not of one thing in two records. */
function differs(one: string, other: string): boolean {
  const [words, otherWords] = [one, other].map(lastingWords);
  return !!words && !!otherWords && words !== otherWords;
}

/** Whether a text beside a field is what its record says, such as a grade behind the name. In a form, the name of each field is before it. */
function isOfRecord(text: string, field: Element, { anchors }: StepLocator): boolean {
  if (bareNameOf(field)?.isBehind) return false;
  const cells = Array.from(field.closest('td')?.parentElement?.children ?? []);
  const isForm = cells.every((cell, place) => (cell.querySelector(`${fields}, button, a`) !== null) === (place % 2 === 1));
  const isInRow = !isForm && cells.some(cell => compactText(cell.textContent) === text);
  return isInRow || !!anchors?.some(({ locator }) => locator?.domText === text);
}

/** Whether a field was the only one of its kind when it was recorded, and still is. What is beside it needn't be its name then. */
function isOnlyOne(field: Element, { css = '', caption, labelText, anchors, matchPolicy }: StepLocator): boolean {
  if (labelText || anchors?.length || matchPolicy || css.includes(':nth-') || queryCounted(field.ownerDocument, css).length > 1)
    return false;
  if (caption) {
    const words = lastingWords(captionOf(field));
    return (
      withRoot(field, css).includes(field) &&
      !queryAll(field.ownerDocument, 'label, th').some(one => lastingWords(one.textContent) === words)
    );
  }
  const alike = queryAll(field.closest('form, body') ?? field, tagOf(field));
  return alike.filter(one => one.matches(typedInto) && isShown(one)).length === 1;
}

/** Whether a record of the list around an item has fields of both names, which are then no names of records. */
function areInOneRecord(names: string[], kind: keyof typeof nameOf, item: Root): boolean {
  let place = item instanceof Element ? item : item.body;
  while (place.parentElement?.childElementCount === 1) place = place.parentElement;
  const words = names.map(lastingWords);
  return Array.from(place.parentElement?.children ?? []).some(record => {
    // Names are read only where they can be: lists are long.
    const says = (name: string) =>
      kind === 'placeholder' || kind === 'ariaLabel' || compactText(record.textContent, Number.POSITIVE_INFINITY).includes(name);
    if (!names.every(says)) return false;
    const shown = queryAll(record, fields).map(field => lastingWords(nameOf[kind](field)));
    return words.every(name => shown.includes(name));
  });
}

/** Whether an element is a button, a link or an entry, which is called by its text, and not one that shows what is chosen in its list. */
function isPressed(element: Element): boolean {
  const pressed = element.closest(
    'a, button, [role="button"], [role="tab"], [role="menuitem"], input[type="button" i], input[type="submit" i]',
  );
  return element.matches('li') || (!!pressed && !pressed.matches('[aria-haspopup], [aria-expanded], [role="combobox"]'));
}
