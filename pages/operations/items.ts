import { placeOfItem, type ShownItem } from '../../common/skill/listItems';
import type { ListItem, ListSelector, PageOperations } from '../../common/skill/pageOperations';
import { isVisible, queryAll, wholeRowOf } from '../locator';
import { renderedText } from './candidates';
import { memory } from './memory';

const maxTextLength = 400;

/** The visible items of a list, in document order. A covered item still counts. */
export function itemsOf({ css, text }: ListSelector = {}): Element[] {
  return queryAll(document, css ?? '').filter(element => isVisible(element) && (!text || renderedText(wholeRowOf(element)).includes(text)));
}

/** The whole text of an item, with a blank between its parts; a long one is cut, and the rest still counts. */
function wholeText(element: Element): string {
  const parts: string[] = [];
  const walker = document.createTreeWalker(wholeRowOf(element), NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) parts.push(walker.currentNode.nodeValue ?? '');
  const text = parts.join(' ').replace(/\s+/g, ' ').trim();
  if (text.length <= maxTextLength) return text;
  let sum = 0;
  for (let at = maxTextLength; at < text.length; at++) sum = (sum * 31 + text.charCodeAt(at)) | 0;
  return `${text.slice(0, maxTextLength)}#${sum}`;
}

/** Identifies an element until its document is replaced. */
export function idOf(element: Element): string {
  const { items } = memory();
  let id = items.ids.get(element);
  if (!id) {
    id = `${items.document}-${++items.last}`;
    items.ids.set(element, id);
    items.elements.set(id, new WeakRef(element));
  }
  return id;
}
const describe = (element: Element): ShownItem => ({ id: idOf(element), text: wholeText(element) });

export function listItems({ over, max }: PageOperations['listItems'][0]): PageOperations['listItems'][1] {
  const items = itemsOf(over);
  return { status: 'ok', items: items.slice(0, max).map(describe), total: items.length };
}

/** The element of an item that was listed before, wherever it is now. */
export function findItem(item: ListItem): Element | undefined {
  if (item.text === undefined) return itemsOf(item.over)[item.index];
  const known = memory()
    .items.elements.get(item.id ?? '')
    ?.deref();
  if (known?.isConnected && isVisible(known) && wholeText(known) === item.text) return known;
  const items = itemsOf(item.over);
  return items[placeOfItem(item, items.map(describe))];
}
