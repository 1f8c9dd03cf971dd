import { outsideLink } from '../../../kit';

// Width and padding apply only to a document that names no page size of its own.
const look = `
:host { display: block; }
.docx-wrapper { padding: 0 !important; background: none !important; }
.docx-wrapper > section.docx { width: 794px; max-width: 100%; padding: 64px; margin-bottom: 0 !important; box-shadow: none !important; }`;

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
  container.append(Object.assign(document.createElement('style'), { textContent: look }));
  // The shadow tree keeps the document's style sheets from affecting the application.
  const host = document.createElement('div');
  host.attachShadow({ mode: 'open' }).append(container);
  return host;
}
