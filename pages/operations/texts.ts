import type { PageOperations } from '../../common/skill/pageOperations';
import { isVisible, queryAll, shownNotices } from '../locator';
import { renderedText } from './meaning';
import { memory } from './memory';

/** A document's visible text; scripts and hidden parts are excluded, even if there is nothing else. */
export const bodyText = ({ body } = document) => (body?.innerText ?? '').trim();

/** This document and those of its frames, as far as the same-origin policy allows. */
function shownDocuments(page = document): Document[] {
  const frames = queryAll(page, 'iframe, frame').filter(isVisible) as HTMLIFrameElement[];
  return [page, ...frames.flatMap(({ contentDocument }) => (contentDocument ? shownDocuments(contentDocument) : []))];
}

export function pageText(): PageOperations['pageText'][1] {
  const text = shownDocuments().map(bodyText).filter(Boolean).join('\n');
  return { status: 'ok', text: text.slice(0, 6000) };
}

const cut = (text: string, limit: number) => text.replace(/\s+/g, ' ').trim().slice(0, limit);

/** How often each of these texts stands in the documents. */
function timesOf(texts: string[], documents: Document[]): number[] {
  const pages = texts.some(Boolean) ? documents.map(page => cut(bodyText(page), 4000)) : [];
  return texts.map(text => (text ? pages.reduce((sum, page) => sum + page.split(text).length - 1, 0) : 0));
}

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
  if (wanted) appeared.set(wanted, count);
  if (!isFirst || !wanted) return count;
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

export const countTexts = ({ texts }: PageOperations['countTexts'][0]): PageOperations['countTexts'][1] => ({
  status: 'ok',
  times: timesOf(
    texts.map(text => text.trim()),
    shownDocuments(),
  ),
  appeared: texts.map(text => appearancesOf(text.trim())),
  document: memory().items.document,
});

/** Whether the page says that an action succeeded. */
export function verifyOutcome({ expectText }: PageOperations['verifyOutcome'][0]): PageOperations['verifyOutcome'][1] {
  const documents = shownDocuments();
  const notices = noticesOf(documents);
  const wanted = String(expectText ?? '').trim();
  const inNotice = !!wanted && notices.some(notice => notice.includes(wanted));
  const [times] = timesOf([wanted], documents);
  const onPage = times > 0;
  return {
    status: 'ok',
    matched: inNotice || onPage,
    where: inNotice ? 'notice' : onPage ? 'page' : '',
    times,
    appeared: appearancesOf(wanted),
    document: memory().items.document,
    genericSuccess: /成功|已完成|已提交|已保存|已领取|已下载|操作完成/.test(notices.join(' ')),
    notices,
    url: location.href,
    title: cut(document.title, 80),
  };
}
