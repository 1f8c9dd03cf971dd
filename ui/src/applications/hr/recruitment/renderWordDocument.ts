import { outsideLink } from '../../../kit';

// Width and padding apply only to a document that names no page size of its own.
const look = `
:host { display: block; }
.docx-wrapper { padding: 0 !important; background: none !important; }
.docx-wrapper > section.docx { width: 794px; max-width: 100%; padding: 64px; margin-bottom: 0 !important; box-shadow: none !important; }`;

/** Writes escaped letters as plain ones, so that no name is hidden in escapes. */
const withoutEscapedLetters = (css: string) =>
  css.replace(/\\(?:([0-9a-f]{1,6})\s?|.)/gis, (escaped, code?: string) => {
    const letter = code ? String.fromCharCode(Number.parseInt(code, 16)) : escaped.slice(1);
    if (/[a-z]/i.test(letter)) return letter;
    return code ? `\\${code} ` : escaped;
  });

/** A style sheet without the addresses that it would load. What a document embeds are data URLs, and stay. */
export function withoutRequests(css: string): string {
  const sheet = new CSSStyleSheet(); // ignores @import
  sheet.replaceSync(css);
  // The browser writes its rules without comments and escaped letters, except in custom properties, which it keeps as they were written.
  const text = [...sheet.cssRules].map(rule => rule.cssText).join('\n');
  return withoutEscapedLetters(text).replace(/\burl\((?!\s*["']?data:)|\bimage-set\(/gi, 'none(');
}

/** Renders an untrusted Word document: embedded HTML is dropped, and only http(s) links are kept. */
export async function renderWordDocument(content: Blob): Promise<HTMLElement> {
  const { renderAsync } = await import('docx-preview');
  const container = document.createElement('div');
  await renderAsync(await content.arrayBuffer(), container, container, {
    inWrapper: true,
    breakPages: false,
    renderAltChunks: false,
    // Images become data URLs, so there are no object URLs to revoke.
    useBase64URL: true,
  });
  for (const anchor of container.querySelectorAll('a')) {
    const link = outsideLink(anchor.getAttribute('href'));
    if (link) Object.assign(anchor, link);
    else anchor.removeAttribute('href');
  }
  // The library copies values of the document into its style sheets as they are.
  for (const style of container.querySelectorAll('style')) style.textContent = withoutRequests(style.textContent);
  container.append(Object.assign(document.createElement('style'), { textContent: look }));
  // The shadow tree keeps the document's style sheets from affecting the application.
  const host = document.createElement('div');
  host.attachShadow({ mode: 'open' }).append(container);
  return host;
}
