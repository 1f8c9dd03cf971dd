import type { PageOperations } from '../../common/skill/pageOperations';
import { isVisible, queryAll, shownNotices, tagOf, wholeRowOf } from '../locator';
import { candidates, renderedText } from './candidates';
import { findItem, itemsOf } from './items';
import { memory } from './memory';
import { collectLoadingState } from './readiness';

const emptyState = ['empty', 'no-data', 'nodata', 'no-result', 'noresult'].map(word => `[class*="${word}" i]`).join(', ');
const emptySentence = /(暂无|没有)(数据|记录|结果|内容)|无匹配/;

function stateOfList({ over, loadingBaseline }: PageOperations['listState'][0]) {
  const items = itemsOf(over);
  const [first] = items;
  const region = first ? (first.parentElement ?? first) : queryAll(document, over?.css ?? '')[0]?.parentElement;
  const loading = collectLoadingState(first ?? region, region, loadingBaseline);
  return { items, loading, busy: document.readyState === 'loading' || loading.busy };
}

/** A document's visible text; scripts and hidden parts are excluded, even if there is nothing else. */
const bodyText = ({ body } = document) => (body?.innerText ?? '').trim();

/** This document and those of its frames, as far as the same-origin policy allows. */
function shownDocuments(page = document): Document[] {
  const frames = queryAll(page, 'iframe, frame').filter(isVisible) as HTMLIFrameElement[];
  return [page, ...frames.flatMap(({ contentDocument }) => (contentDocument ? shownDocuments(contentDocument) : []))];
}

export function listState(operation: PageOperations['listState'][0]): PageOperations['listState'][1] {
  const { items, loading, busy } = stateOfList(operation);
  const explicitEmpty = queryAll(document, emptyState).some(isVisible) || emptySentence.test(bodyText());
  return { status: 'ok', count: items.length, busy, loading, explicitEmpty };
}

/** A fingerprint of the first items; a different one means that paging changed the content. */
export function listSig(operation: PageOperations['listSig'][0]): PageOperations['listSig'][1] {
  const { items, loading, busy } = stateOfList(operation);
  const texts = items.slice(0, 4).map(item => renderedText(item).slice(0, 30));
  return { status: 'ok', sig: `${items.length}#${texts.join('|')}`, busy, loading };
}

export function pageText(): PageOperations['pageText'][1] {
  const text = shownDocuments().map(bodyText).filter(Boolean).join('\n');
  return { status: 'ok', text: text.slice(0, 6000) };
}

export function itemText(operation: PageOperations['itemText'][0]): PageOperations['itemText'][1] {
  const item = findItem(operation.item);
  return item ? { status: 'ok', text: renderedText(wholeRowOf(item)).slice(0, 2000) } : { status: 'miss', text: '' };
}

function classesOf(element: Element): string[] {
  return typeof element.className === 'string' ? element.className.split(/\s+/).filter(Boolean) : [];
}
const kindOf = (element: Element) => [element.tagName, ...classesOf(element).sort()].join('.');

/** Finds the repeated container around a locator's elements, after a redesign has changed the recorded one. */
export function deriveItems({ locator }: PageOperations['deriveItems'][0]): PageOperations['deriveItems'][1] {
  const anchors = candidates(locator ?? {}, document).filter(element => {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0;
  });
  if (anchors.length < 2) return { status: 'ok', sel: '', count: anchors.length };
  let node: Element = anchors[0];
  for (let level = 0; level < 8 && node !== document.body && node.parentElement; level++, node = node.parentElement) {
    const kind = kindOf(node);
    if (Array.from(node.parentElement.children).filter(child => kindOf(child) === kind).length < 2) continue;
    const sel =
      tagOf(node) +
      classesOf(node)
        .map(name => `.${CSS.escape(name)}`)
        .join('');
    const matches = queryAll(document, sel);
    const covered = anchors.filter(anchor => anchor.closest(sel)).length;
    if (matches.length > 1 && covered > 1) return { status: 'ok', sel, count: matches.length, covered };
  }
  return { status: 'ok', sel: '', count: 0 };
}

const cut = (value: unknown, limit: number) => (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim().slice(0, limit) : '');
const noticesOf = (documents: Document[]) =>
  documents
    .flatMap(shownNotices)
    .map(element => cut(renderedText(element), 80))
    .filter(Boolean)
    .slice(0, 6);

/** A notice fades in before it is readable. */
const fadeInMs = 300;

/** Counts the notices with a text from the first call on: many are gone again before the page has loaded its data. */
function appearancesOf(wanted: string): number {
  const { appeared } = memory();
  const isFirst = appeared.size === 0;
  const count = appeared.get(wanted) ?? 0;
  appeared.set(wanted, count);
  if (!isFirst) return count;
  new MutationObserver(changes => {
    const added = changes.flatMap(({ type, target, addedNodes }) => (type === 'characterData' ? [target] : Array.from(addedNodes)));
    for (const text of appeared.keys()) {
      if (!added.some(({ textContent }) => textContent?.includes(text))) continue;
      setTimeout(() => {
        if (noticesOf([document]).some(notice => notice.includes(text))) appeared.set(text, (appeared.get(text) ?? 0) + 1);
      }, fadeInMs);
    }
  }).observe(document, { subtree: true, childList: true, characterData: true });
  return count;
}

/** Whether the page says that an action succeeded. */
export function verifyOutcome({ expectText }: PageOperations['verifyOutcome'][0]): PageOperations['verifyOutcome'][1] {
  const documents = shownDocuments();
  const notices = noticesOf(documents);
  const wanted = String(expectText ?? '').trim();
  const inNotice = !!wanted && notices.some(notice => notice.includes(wanted));
  const times = wanted ? documents.reduce((sum, page) => sum + cut(bodyText(page), 4000).split(wanted).length - 1, 0) : 0;
  const onPage = times > 0;
  return {
    status: 'ok',
    matched: inNotice || onPage,
    where: inNotice ? 'notice' : onPage ? 'page' : '',
    times,
    appeared: wanted ? appearancesOf(wanted) : 0,
    document: memory().items.document,
    genericSuccess: /成功|已完成|已提交|已保存|已领取|已下载|操作完成/.test(notices.join(' ')),
    notices,
    url: location.href,
    title: cut(document.title, 80),
  };
}
