import { areCounted, lastingText, placeOfItem, type ShownItem, withoutRowNumber } from '../../common/skill/listItems';
import type { ListItem, ListSelector, PageOperations } from '../../common/skill/pageOperations';
import { isVisible, partsOfRow, queryAll, recordCss, wholeRowOf } from '../locator';
import { renderedText } from './meaning';
import { memory } from './memory';
import { bodyText } from './texts';

const maxTextLength = 400;

/** What an item shows, with all parts of a table's row. */
export const itemTextOf = (item: Element) => wholeRowOf(item).map(renderedText).join('\t');

const emptySentence = /暂无|没有|^无|no (data|records?|results?)/i;
/** Whether a row only says that its table is empty. */
function saysEmpty(row: Element): boolean {
  const { cells } = row as HTMLTableRowElement;
  return cells?.length === 1 && cells[0].colSpan > 1 && emptySentence.test(itemTextOf(row).trim());
}

/** The visible items of a list, in document order. A covered item still counts, and a row that is drawn in several tables is one item. */
export function itemsOf({ css, text }: ListSelector = {}): Element[] {
  const items = queryAll(document, css ?? '').filter(element => isVisible(element) && (!text || itemTextOf(element).includes(text)));
  const lists = new Map<Element | null, boolean>();
  const records = items.filter(item => {
    const { parentElement: list } = item;
    if (!lists.has(list)) lists.set(list, !partsOfRow(item).some(part => part !== item && lists.get(part.parentElement)));
    return lists.get(list);
  });
  return records.length === 1 && saysEmpty(records[0]) ? [] : records;
}

/** The whole text of an item, with a blank between its parts; a long one is cut, and the rest still counts. */
function wholeText(element: Element): string {
  const parts: string[] = [];
  for (const part of wholeRowOf(element)) {
    const walker = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) parts.push(walker.currentNode.nodeValue ?? '');
  }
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
/** Reads items as part of their records, if they say too little themselves, and without the numbers of their rows. */
const reader = ({ record = '', isCounted }: ListSelector) => {
  const read = (item: Element) => wholeText((record && item.closest(record)) || item);
  const textOf = (item: Element) => (isCounted ? withoutRowNumber(read(item)) : read(item));
  return { textOf, describe: (item: Element): ShownItem => ({ id: idOf(item), text: textOf(item) }) };
};

const announcement = /(?:共有?|总数|total)[:：\s]*(\d+)(?![\d\s]*页)/gi;

export function listItems({ over, max }: PageOperations['listItems'][0]): PageOperations['listItems'][1] {
  const items = itemsOf(over);
  const isCounted = over.isCounted || areCounted(items.slice(0, max).map(reader(over).textOf));
  const shown = (record?: string) => items.slice(0, max).map(reader({ record, isCounted }).describe);
  const known = shown(over.record);
  const hasTwins = new Set(known.map(({ text }) => text)).size < known.length;
  const record = over.record ?? (hasTwins ? recordCss(items) : undefined);
  const announced = [...bodyText().matchAll(announcement)].reduce((sum, [, count]) => sum + Number(count), 0);
  const listed = record === over.record ? known : shown(record);
  return { status: 'ok', items: listed, total: items.length, record, isCounted, announced, at: Date.now() };
}

/** The element of an item that was listed before, wherever it is now. */
export function findItem(item: ListItem): Element | undefined {
  if (item.text === undefined) return itemsOf(item.over)[item.index];
  const known = memory()
    .items.elements.get(item.id ?? '')
    ?.deref();
  const { textOf, describe } = reader(item.over);
  // Items with the same text are told apart by their order.
  const isAlone = (item.twins ?? 1) === 1;
  const isSame = (text: string) => lastingText(item.over, text) === lastingText(item.over, item.text ?? '');
  if (isAlone && known?.isConnected && isVisible(known) && isSame(textOf(known))) return known;
  const items = itemsOf(item.over);
  return items[placeOfItem(item, items.map(describe))];
}
