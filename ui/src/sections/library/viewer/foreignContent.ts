import DOMPurify from 'dompurify';
import { serverOrigin } from '../../../api';
import { outsideLink } from '../../../kit';

export const tableScrollClass = 'knowledge-content-table-scroll';

export const looksLikeHtml = (text: string): boolean => {
  const tag = text.search(/<\/?[a-z]/i);
  return tag >= 0 && text.includes('>', tag);
};

/** Link attributes that open a web address or a server path in a new window without a referrer; undefined for other addresses. */
export const linkTo = (address: string | null | undefined) =>
  outsideLink(/^\/(?![/\\])/.test(address ?? '') ? `${serverOrigin || location.origin}${address}` : address);

const allowedTags = `p div span br hr h1 h2 h3 h4 h5 h6 b strong i em u s del ins sub sup mark small blockquote pre code ul ol li dl dt dd
  table caption colgroup col thead tbody tfoot tr th td figure figcaption img a`.split(/\s+/);

/**
 * Reduces a library item's HTML to presentational elements. The page that shows it has the desktop bridge, so the HTML must not run
 * scripts, submit forms, cover the page or navigate it.
 */
export function cleanItemHtml(html: string): string {
  const body = DOMPurify.sanitize(html, {
    ALLOWED_TAGS: allowedTags,
    ALLOWED_ATTR: ['href', 'src', 'alt', 'title', 'colspan', 'rowspan', 'start', 'align'],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
    RETURN_DOM: true,
  }) as HTMLElement;
  for (const anchor of body.querySelectorAll('a')) {
    const link = linkTo(anchor.getAttribute('href'));
    anchor.removeAttribute('href');
    for (const [name, value] of Object.entries(link ?? {})) anchor.setAttribute(name, value);
  }
  for (const image of body.querySelectorAll('img')) image.setAttribute('referrerpolicy', 'no-referrer');
  for (const table of body.querySelectorAll('table')) {
    const scroller = body.ownerDocument.createElement('div');
    scroller.className = tableScrollClass;
    table.replaceWith(scroller);
    scroller.append(table);
  }
  return body.innerHTML;
}
