import DOMPurify from 'dompurify';

const safeLink = /^(https?:|mailto:)/i;

/** HTML reduced to plain formatting and to links that open a page or a mail. */
export function cleanHtml(html: string): string {
  const clean = DOMPurify.sanitize(html, {
    ALLOWED_TAGS: ['p', 'div', 'br', 'h1', 'h2', 'h3', 'b', 'strong', 'i', 'em', 'u', 's', 'span', 'ul', 'ol', 'li', 'a', 'blockquote'],
    ALLOWED_ATTR: ['href'],
    ALLOWED_URI_REGEXP: safeLink,
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
  });
  return clean;
}

/** Completes a typed link, defaulting to a web address if it has no scheme. Returns undefined for disallowed schemes. */
export function toLinkAddress(typed: string): string | undefined {
  const text = typed.trim();
  const address = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(text) ? text : /^[^\s/@]+@[^\s/@]+$/.test(text) ? `mailto:${text}` : `https://${text}`;
  return safeLink.test(address) && URL.canParse(address) ? address : undefined;
}
