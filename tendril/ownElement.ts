/**
 * One of the agent's own elements in a page: excluded from the agent's snapshots, isolated from the page's styles, and built without markup
 * strings or style elements, which the page's content security policy may forbid.
 */
export function createOwnElement(id: string, css: string): { host: HTMLElement; root: ShadowRoot } {
  const host = document.createElement('div');
  host.id = id;
  host.setAttribute('data-browser-use-ignore', 'true');
  host.setAttribute('data-tendril-ignore', 'true');
  const root = host.attachShadow({ mode: 'open' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  root.adoptedStyleSheets = [sheet];
  return { host, root };
}

/** Styles for the host element itself. They are marked important, because the page's rules, such as `div { … }`, also apply to it. */
export const hostRule = (selector: string, declarations: string) => `${selector} { ${declarations.replace(/;/g, ' !important;')} }`;

/** Some pages remove foreign elements; the element is re-attached when the agent next needs it. */
export function keepInPage(host: HTMLElement) {
  if (!host.isConnected) document.body?.appendChild(host);
}

export function element<K extends keyof HTMLElementTagNameMap>(tag: K, className: string, ...children: (Node | string)[]) {
  const created = document.createElement(tag);
  created.className = className;
  for (const child of children) created.appendChild(typeof child === 'string' ? document.createTextNode(child) : child);
  return created;
}
