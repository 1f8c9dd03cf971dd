import DOMPurify from 'dompurify';
import { outsideHost, serverOrigin } from '../../../api';
import { outsideLink } from '../../../kit';

export const tableScrollClass = 'knowledge-content-table-scroll';

const attribute = String.raw`(?:[\s/]+|(?<=["']))[a-z_:][\w:.-]*(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>]+))?`;
const tag = new RegExp(String.raw`</?([a-z][a-z0-9]*)(?:${attribute})*[\s/]*>`, 'gi');
const comment = /<!(?:--[\s\S]*?--|doctype[^>]*)>/gi;
const isElement = (name: string) => /^(svg|math)$/i.test(name) || !(document.createElement(name) instanceof HTMLUnknownElement);

/** Replaces the tags of HTML elements, and the text around them. Anything else after a "<" is text: an e-mail address, "a<b", `List<String>`. */
function rewrite(text: string, onTag: (tag: string) => string, onText: (text: string) => string): string {
  let [result, end] = ['', 0];
  const markup = [...text.matchAll(tag)].filter(([, name]) => isElement(name));
  for (const match of [...markup, ...text.matchAll(comment)].sort((one, other) => one.index - other.index)) {
    if (match.index < end) continue;
    result += onText(text.slice(end, match.index)) + onTag(match[0]);
    end = match.index + match[0].length;
  }
  return result + onText(text.slice(end));
}

export const looksLikeHtml = (text: string): boolean => [...text.matchAll(tag)].some(([, name]) => isElement(name));

/** The text of an excerpt. A tag that was cut off at its end is left out too. */
export const withoutTags = (text: string): string =>
  looksLikeHtml(text)
    ? rewrite(
        text,
        () => ' ',
        kept => kept,
      ).replace(/<\/?[a-z][a-z0-9]*(\s+[a-z_:][^<>]*)?$/i, '')
    : text;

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
  const markup = rewrite(
    html,
    kept => kept,
    text => text.replaceAll('<', '&lt;'),
  );
  const body = DOMPurify.sanitize(markup, {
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
  for (const image of body.querySelectorAll('img')) {
    image.setAttribute('referrerpolicy', 'no-referrer');
    const host = outsideHost(image.getAttribute('src') ?? '');
    if (host) image.replaceWith(askForPicture(image, host));
  }
  for (const table of body.querySelectorAll('table')) {
    const scroller = body.ownerDocument.createElement('div');
    scroller.className = tableScrollClass;
    table.replaceWith(scroller);
    scroller.append(table);
  }
  return body.innerHTML;
}

/** Takes the place of a picture on another host. */
function askForPicture(image: HTMLImageElement, host: string): HTMLElement {
  const button = image.ownerDocument.createElement('button');
  button.textContent = `显示图片 · ${host}`;
  button.dataset.outsidePicture = image.outerHTML;
  return button;
}

/** Shows the picture behind a pressed button of `askForPicture`. False for any other element. */
export function showAskedPicture(element: Element): boolean {
  const picture = element instanceof HTMLElement && element.dataset.outsidePicture;
  if (picture) element.outerHTML = picture;
  return Boolean(picture);
}
