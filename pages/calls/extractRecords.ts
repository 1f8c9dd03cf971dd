/*
 * Reads what the page displays and returns it as plain data. The action `page` ends early with
 * just the region's markup or text. Otherwise the requested fields are read into rows, and tables,
 * lists and text are collected as well, so that the caller still gets content when no row was
 * found. The selector confines only the text or markup; rows, tables and lists are looked for in
 * the whole document.
 */
import type { BrowserDomResult, DomExtractCall, DomExtractPayload } from '../../common/scrape/browserDom';

const limits = { html: 500_000, tables: 30, lists: 50 };

/** Reads the records, tables, lists and text that the page shows now. */
export default function extractRecords({ payload, textLimit, rowLimit }: DomExtractCall): BrowserDomResult {
  const { action, selector, format = 'markdown' } = payload;
  const region = selector ? document.querySelector(selector) : document.body;
  if (!region) throw new Error(`页面中找不到区域：${selector ?? 'body'}`);
  const { readyState, title } = document;
  const base = { engine: 'browser-dom', readyState, url: location.href, title } as const;
  const text = () => textOf(region).slice(0, textLimit);
  if (action === 'page') return { ...base, format, content: format === 'html' ? region.outerHTML.slice(0, limits.html) : text() };

  // Counted apart, because the result reports only one of them: what was cut from the rows if
  // there are any, otherwise what was cut from the tables and lists.
  const records = withinLimit(rowLimit);
  const parts = withinLimit(rowLimit);
  const rows = readRows(payload, records.take);
  const tables = shown('table')
    .slice(0, limits.tables)
    .map(table => ({ rows: parts.take([...table.querySelectorAll('tr')]).map(row => [...row.querySelectorAll('th, td')].map(textOf)) }))
    .filter(table => table.rows.length);
  const lists = shown('ul, ol, [role="list"]')
    .slice(0, limits.lists)
    .map(list => parts.take([...list.children].filter(isItem)).map(textOf))
    .filter(items => items.length);
  const leftOut = (rows.length ? records : parts).leftOut();
  return {
    ...base,
    mode: rows.length ? 'fields' : 'fallback-page',
    count: rows.length,
    rows,
    tables,
    lists,
    text: text(),
    ...(leftOut > 0 && { isCut: true, leftOut }),
  };
}

/** Cuts lists to a length and counts what that leaves out. */
function withinLimit(limit: number) {
  let leftOut = 0;
  return {
    // With a limit of 100, 130 items return the first 100 and add 30 to the count, which adds up
    // over calls.
    take<Item>(items: Item[]): Item[] {
      leftOut += Math.max(0, items.length - limit);
      return items.slice(0, limit);
    },
    leftOut: () => leftOut,
  };
}

function readRows({ fields, itemSelector }: DomExtractPayload, take: <Item>(items: Item[]) => Item[]): Record<string, string>[] {
  const names = fields && typeof fields === 'object' ? Object.keys(fields) : [];
  if (!names.length) return itemSelector ? take(shown(itemSelector)).map(item => ({ text: textOf(item) })) : [];
  // Without an item selector the document is the one root, so at most one row results, made of
  // each field's first match.
  const roots: ParentNode[] = itemSelector ? take([...document.querySelectorAll(itemSelector)]) : [document];
  return roots
    .map(root => Object.fromEntries(names.map(name => [name, fieldText(root, fields![name]!)])))
    .filter(row => Object.values(row).some(value => value.trim()));
}

function fieldText(root: ParentNode, selector: string): string {
  try {
    const found = root.querySelector(selector);
    return found && isVisible(found) ? textOf(found) : '';
  } catch {
    return ''; // an invalid selector matches nothing
  }
}

const shown = (selector: string) => [...document.querySelectorAll(selector)].filter(isVisible);
const isItem = (element: Element) => (element.localName === 'li' || element.getAttribute('role') === 'listitem') && isVisible(element);

function isVisible(element: Element): boolean {
  // An element that isn't rendered, perhaps because of an ancestor, has no boxes. The styles then
  // rule out those that keep their box but can't be seen.
  if (!element.getClientRects().length) return false;
  const { display, visibility, opacity } = getComputedStyle(element);
  return display !== 'none' && visibility !== 'hidden' && Number(opacity || 1) !== 0;
}

function textOf(element: Element): string {
  const { innerText, textContent, value } = element as HTMLInputElement;
  return String(innerText || textContent || value || '')
    .replace(/\s+/g, ' ')
    .trim();
}
