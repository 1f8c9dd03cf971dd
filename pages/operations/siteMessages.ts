import type { PageOperations, SiteMessage } from '../../common/skill/pageOperations';
import { complains } from '../../common/skill/siteVerdict';
import { isVisible, queryAll, shownNotices } from '../locator';
import { renderedText } from './candidates';
import { topDialog } from './dialogs';
import { idOf } from './items';
import { memory } from './memory';

const maxLength = 120;
const boxes = '[role="alertdialog"], [class*="modal-confirm"], [class*="layer-dialog"], [class*="-msg"]';
const fields = 'input, textarea, select, [contenteditable="true"]';
const controls = `${fields}, button`;
const failed = /(^|[^a-z])(error|danger|fail(ed|ure)?)([^a-z]|$)|layer-ico(2|5)\b/i;
const warned = /(^|[^a-z])warn(ing)?([^a-z]|$)|layer-ico0\b/i;
const succeeded = /(^|[^a-z])success([^a-z]|$)|layer-ico1\b/i;

/** Class names with their words apart: `MuiAlert-colorError` says "error" as `el-message--error` does. */
const wordsOf = (element: Element) => (element.getAttribute('class') ?? '').replace(/([a-z])([A-Z])/g, '$1-$2');
const textOf = (element: Element) => renderedText(element).replace(/\s+/g, ' ').trim();

function isRed(element: Element): boolean {
  const [red, green, blue] = (getComputedStyle(element).color.match(/[\d.]+/g) ?? []).map(Number);
  return red > 150 && green < 120 && blue < 130;
}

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

function readNotices(all: Element[]): SiteMessage[] {
  return all.flatMap((notice): SiteMessage[] => {
    const text = textOf(notice);
    if (!text || text.length > maxLength || all.some(other => other !== notice && notice.contains(other) && textOf(other))) return [];
    const containers = all.filter(other => other !== notice && other.contains(notice) && textOf(other).length <= maxLength);
    // With several buttons, it is a question.
    const buttons = [...(containers[0] ?? notice).querySelectorAll('button, a, [role="button"]')].filter(button => textOf(button));
    return buttons.length > 1 ? [] : [{ id: idOf(notice), kind: 'notice', text, tone: toneOf(notice, containers) }];
  });
}

/** What forms say about their fields: below them, or in the browser's own words. */
function fieldErrorsOf(page: Document, notices: Element[]): SiteMessage[] {
  const marked = queryAll(page, '[class*="error" i], [class*="invalid" i], [class*="danger" i], .help-block');
  const small = queryAll(page, 'span, p, div, em, i, b, small, label, font, td, li').filter(element => element.childElementCount === 0);
  const told = [
    ...marked.filter(element => failed.test(wordsOf(element)) || /invalid|help-block/i.test(wordsOf(element))),
    ...small.filter(element => (element.textContent ?? '').length <= maxLength && complains(element.textContent ?? '') && isRed(element)),
  ];
  const isOfField = (element: Element) =>
    !element.querySelector(controls) && !element.closest('button, a') && !notices.some(notice => notice.contains(element));
  const texts = [...new Set(told)].filter(element => isOfField(element) && isVisible(element));
  const innermost = texts.filter(element => !texts.some(other => other !== element && element.contains(other)));
  const refused = (queryAll(page, ':user-invalid') as HTMLInputElement[]).filter(field => field.validationMessage);
  const message = (element: Element, text: string): SiteMessage => ({ id: idOf(element), kind: 'field', text, tone: 'error' });
  return [
    ...innermost.map(element => message(element, textOf(element))).filter(({ text }) => text.length > 1 && text.length <= maxLength),
    ...refused.map(field => message(field, field.validationMessage)),
  ];
}

/** What the page tells its user now: notices, and what is wrong with the fields. */
export function siteMessages(): PageOperations['siteMessages'][1] {
  const text = (document.body?.innerText ?? '').replace(/\s+/g, ' ').trim();
  const dialog = topDialog();
  const notices = noticesIn(document);
  const headings = queryAll(document, 'h1, h2, h3').filter(isVisible).map(textOf);
  return {
    status: 'ok',
    document: memory().items.document,
    dialog: dialog ? idOf(dialog) : '',
    headline: text.length <= maxLength ? text : headings.join(' ').slice(0, maxLength),
    messages: [...readNotices(notices), ...fieldErrorsOf(document, notices)].slice(0, 40),
  };
}
