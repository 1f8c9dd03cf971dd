import type { PageOperations, SiteMessage } from '../../common/skill/pageOperations';
import { complains, tellsDone } from '../../common/skill/siteWords';
import { isVisible, queryAll, shownNotices } from '../locator';
import { openDialogs } from './dialogs';
import { idOf } from './items';
import { renderedText } from './meaning';
import { memory } from './memory';

const maxLength = 120;
const maxFields = 100;
const maxAround = 60;
const maxTexts = 3000;
const boxes = '[role="alertdialog"], [class*="modal-confirm"], [class*="layer-dialog"], [class*="-msg"]';
const fields = 'input, textarea, select, [contenteditable="true"]';
const controls = `${fields}, button`;
/** What lists of records also have. */
const ofRecords = '[type="checkbox"], [type="hidden"], [type="button"], [type="submit"]';
const failed = /(^|[^a-z])(error|danger|fail(ed|ure)?)([^a-z]|$)|layer-ico(2|5)\b/i;
const warned = /(^|[^a-z])warn(ing)?([^a-z]|$)|layer-ico0\b/i;
const succeeded = /(^|[^a-z])success([^a-z]|$)|layer-ico1\b/i;

/** Class names with their words apart: `MuiAlert-colorError` says "error" as `el-message--error` does. */
const wordsOf = (element: Element) => (element.getAttribute('class') ?? '').replace(/([a-z])([A-Z])/g, '$1-$2');
const textOf = (element: Element) => renderedText(element).replace(/\s+/g, ' ').trim();

const isRedColour = (colour: string) => {
  const [red, green, blue, opacity = 1] = (colour.match(/[\d.]+/g) ?? []).map(Number);
  return opacity > 0 && red > 150 && green < 120 && blue < 130;
};
const isRed = (element: Element) => isRedColour(getComputedStyle(element).color);

/** How a notice presents itself, by its own class names and those of its parts and containers. */
function toneOf(notice: Element, containers: Element[]): SiteMessage['tone'] {
  const words = [notice, ...containers, ...notice.querySelectorAll('[class]')].map(wordsOf).join(' ');
  if (failed.test(words)) return 'error';
  if (warned.test(words)) return 'warning';
  if (succeeded.test(words)) return 'success';
  return isRed(notice) ? 'error' : '';
}

const noticesIn = (page: Document) =>
  [...new Set([...shownNotices(page), ...queryAll(page, boxes).filter(isVisible)])].filter(notice => !notice.querySelector(fields));

/** Whether a notice stands beside a single field or group of choices: component libraries announce what is wrong with a field as an alert. */
function isBesideField({ parentElement }: Element): boolean {
  let around = parentElement;
  while (around && !around.querySelector(controls)) around = around.parentElement;
  if (!around || around === around.ownerDocument.body) return false;
  const [first, ...others] = around.querySelectorAll(controls);
  const choices = `[type="${first.getAttribute('type')}"]:is([type="radio"], [type="checkbox"])`;
  return first.matches(fields) && others.every(other => other.matches(choices));
}

function readNotices(all: Element[]): SiteMessage[] {
  const outermost = all.filter(notice => !all.some(other => other !== notice && other.contains(notice)));
  // In a message box, the reason stands below the title.
  const reasonsFirst = outermost.flatMap(box => all.filter(notice => box.contains(notice)).toReversed());
  return reasonsFirst.flatMap((notice): SiteMessage[] => {
    const text = textOf(notice);
    const isOutside = all.some(other => other !== notice && notice.contains(other) && textOf(other));
    if (!withoutButtons(notice) || text.length > maxLength || isOutside) return [];
    const containers = all.filter(other => other !== notice && other.contains(notice) && textOf(other).length <= maxLength);
    // With several buttons, it is a question.
    const buttons = [...(containers[0] ?? notice).querySelectorAll('button, a, [role="button"]')].filter(button => textOf(button));
    return buttons.length > 1 ? [] : [{ id: idOf(notice), kind: 'notice', text, tone: toneOf(notice, containers) }];
  });
}

/** The surroundings of the page's fields, without those that hold more than a few elements, such as long tables. */
function aroundFields(page: Document): Element[] {
  const around = new Set<Element>();
  for (const field of queryAll(page, fields).slice(0, maxFields))
    for (let node = field.parentElement, level = 0; node && level < 4; node = node.parentElement, level++) {
      if (node.getElementsByTagName('*').length > maxAround) break;
      around.add(node);
    }
  return [...around].filter(one => !one.parentElement || !around.has(one.parentElement));
}

const textsAroundFields = (page: Document) =>
  aroundFields(page)
    .flatMap(place => [...place.querySelectorAll('*')])
    .filter(({ childElementCount, textContent }) => childElementCount === 0 && (textContent ?? '').length <= maxLength);

/** Whether a text stands in a table of records, whose states may be red too. */
function isInRecords(element: Element): boolean {
  const table = element.closest('table');
  return table !== null && table.rows.length > 1 && [...table.querySelectorAll(fields)].every(field => field.matches(ofRecords));
}

/** Whether a text is the state of a single record, among other things that are said of it. A form's row has a field, or says only what is wrong. */
function isOfRecord(element: Element): boolean {
  if (element.closest('[class*="badge"], [class*="-tag"], .label-danger')) return true;
  const row = element.closest('tr, li');
  return row !== null && textOf(row) !== textOf(element) && [...row.querySelectorAll(fields)].every(field => field.matches(ofRecords));
}

/** What forms say about their fields: below them, or in the browser's own words. */
function fieldErrorsOf(page: Document, notices: Element[], aroundFields: Element[]): SiteMessage[] {
  const marked = queryAll(page, '[class*="error" i], [class*="invalid" i], [class*="danger" i], .help-block').filter(element => {
    const words = wordsOf(element);
    return failed.test(words) || /invalid|help-block/i.test(words);
  });
  const plain = aroundFields.filter(element => complains(element.textContent ?? '') && isRed(element));
  const others = notices.filter(notice => !isBesideField(notice));
  const isOfField = (element: Element) =>
    !element.querySelector(controls) &&
    !element.closest('button, a') &&
    !isInRecords(element) &&
    !others.some(notice => notice.contains(element));
  const texts = [...new Set([...marked, ...plain])].filter(element => isOfField(element) && isVisible(element));
  const innermost = texts.filter(element => !texts.some(other => other !== element && element.contains(other)));
  const refused = (queryAll(page, ':user-invalid') as HTMLInputElement[]).filter(field => field.validationMessage);
  const message = (element: Element, text: string): SiteMessage => ({
    ...{ id: idOf(element), kind: 'field', text, tone: 'error' },
    ...(isOfRecord(element) && { isOfRecord: true }),
  });
  return [
    ...innermost.map(element => message(element, textOf(element))).filter(({ text }) => text.length > 1 && text.length <= maxLength),
    ...refused.map(field => message(field, field.validationMessage)),
  ];
}

/** What says beside a form that it has been saved: many pages do so without a notice. */
const doneTextsOf = (aroundFields: Element[]) =>
  aroundFields
    .filter(element => tellsDone(textOf(element)) && !element.closest('button, a, option') && !isOfRecord(element) && isVisible(element))
    .map((element): SiteMessage => ({ id: idOf(element), kind: 'done', text: textOf(element), tone: '' }));

/** A text without the names of the buttons at its end. */
const withoutButtons = (element: Element) =>
  queryAll(element, 'button, [role="button"], a')
    .map(textOf)
    .reduceRight((text, name) => (text.endsWith(name) ? text.slice(0, text.length - name.length).trim() : text), textOf(element));

/** Old pages lay out a message in a table, and their buttons are inputs. */
const filledIn = `:is(${fields}):not([type="button" i], [type="submit" i], [type="reset" i], [type="image" i], [type="hidden" i])`;
const holdsSeveral = ({ cells }: HTMLTableRowElement) => [...cells].filter(cell => textOf(cell)).length > 1;

const headingsOf = (page: Document) => queryAll(page, 'h1, h2, h3').filter(isVisible).map(textOf).join(' ').slice(0, maxLength);

/** What a short page says, or the headings of a longer one or a form. */
function headlineOf(page: Document, headings: string) {
  const isShort = page.getElementsByTagName('*').length <= maxAround && !page.querySelector(filledIn);
  const text = isShort ? (page.body?.innerText ?? '').replace(/\s+/g, ' ').trim() : '';
  const hasRecords = page.querySelector('th, li') !== null || [...page.querySelectorAll('tr')].some(holdsSeveral);
  if (text && text.length <= maxLength) return { headline: withoutButtons(page.body), isMessage: !hasRecords };
  return { headline: headings, isMessage: false };
}

const standsOut = (element: Element) => isRed(element) || isRedColour(getComputedStyle(element).backgroundColor);
const floats = (element: Element) => /fixed|absolute/.test(getComputedStyle(element).position) && !element.querySelector(fields);

/** Short texts that may tell what came of a form, although nothing but their place or colour says so. */
function strikingTexts(page: Document): SiteMessage[] {
  // What a form is posted to answers with another document, which may say anywhere what is wrong.
  const isPosted = page.querySelector('form[method="post" i]') !== null;
  const red = !isPosted
    ? []
    : queryAll(page, 'body :not(script, style, option, button, a)')
        .slice(0, maxTexts)
        .filter(({ childElementCount, textContent }) => childElementCount === 0 && (textContent ?? '').trim().length > 1)
        .filter(element => standsOut(element) && !isInRecords(element) && !isOfRecord(element));
  const floating = [...(page.body?.children ?? [])].filter(floats);
  return [...new Set([...red, ...floating])].flatMap((element): SiteMessage[] => {
    const text = isVisible(element) ? withoutButtons(element) : '';
    if (!text || text.length > maxLength) return [];
    return [{ id: idOf(element), kind: 'text', text, tone: red.includes(element) ? 'error' : '' }];
  });
}

const notRead = 'script, style, noscript, template, svg, select, datalist, button, a, [role="button"], [role="listbox"], [role="menu"]';
const parts = `${controls}, a, div, p, table, ul, ol, h1, h2, h3, h4`;

/** The texts of a page, each as it stands there, without those of controls and records. */
function textsOf(page: Document): string[] {
  const texts = new Set<string>();
  const read = (element: Element) => {
    if (texts.size >= maxTexts || element.matches(notRead) || (element.localName === 'table' && isInRecords(element))) return;
    const own = [...element.childNodes].map(node => (node.nodeType === Node.TEXT_NODE ? node.nodeValue : ' ')).join('');
    const isWhole = own.trim() !== '' && !element.querySelector(parts);
    const text = (isWhole ? renderedText(element) : own).replace(/\s+/g, ' ').trim();
    if (text && element.checkVisibility({ visibilityProperty: true })) texts.add(text.slice(0, maxLength));
    if (!isWhole) for (const child of element.children) read(child);
  };
  if (page.body) read(page.body);
  return [...texts];
}

const typedInto = 'textarea, input:not([type="hidden" i], [type="password" i], [type="checkbox" i], [type="radio" i], [type="file" i])';

/** What the text fields hold, by the names that they also have in the next document. */
function enteredIn(page: Document): Record<string, string> {
  const shown = (queryAll(page, typedInto) as HTMLInputElement[]).filter(isVisible).slice(0, maxFields);
  return Object.fromEntries(
    shown.map((field, at) => [field.name || field.id || field.placeholder || String(at), field.value.slice(0, 200)]),
  );
}

const namesOf = (named: Element[]) => named.map(field => field.getAttribute('name') ?? '');
const isFilled = (field: Element) => 'defaultValue' in field && field.defaultValue !== (field as HTMLInputElement).value;

/** What the page tells its user now: notices, and what is wrong with the fields. */
export function siteMessages({ withTexts }: PageOperations['siteMessages'][0] = {}): PageOperations['siteMessages'][1] {
  const notices = noticesIn(document);
  const besideFields = textsAroundFields(document);
  const named = queryAll(document, '[name]:is(input, textarea, select)');
  const headings = headingsOf(document);
  return {
    status: 'ok',
    document: memory().items.document,
    isLoading: document.readyState === 'loading',
    dialog: openDialogs().map(idOf).join(' '), // the topmost first
    title: document.title,
    headings,
    ...headlineOf(document, headings),
    entered: enteredIn(document),
    fields: namesOf(named),
    filled: namesOf(named.filter(isFilled)),
    texts: withTexts ? textsOf(document) : [],
    messages: [
      ...readNotices(notices),
      ...fieldErrorsOf(document, notices, besideFields),
      ...doneTextsOf(besideFields),
      ...strikingTexts(document),
    ].slice(0, 60),
  };
}
