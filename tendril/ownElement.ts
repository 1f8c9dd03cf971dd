/**
 * An element of the agent's own in a foreign page: left out of the agent's snapshots, out of reach of the page's
 * styles, and built without markup texts or style elements, which the page's content policy may forbid.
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

/** Styles of the element itself. The page's rules for it would win over plain ones, and its `div { … }` reaches it too. */
export const hostRule = (selector: string, declarations: string) => `${selector} { ${declarations.replace(/;/g, ' !important;')} }`;

/** Some pages remove what they did not build; the element is put back when the agent needs it next. */
export function keepInPage(host: HTMLElement) {
  if (!host.isConnected) document.body?.appendChild(host);
}

export function element<K extends keyof HTMLElementTagNameMap>(tag: K, className: string, ...children: (Node | string)[]) {
  const created = document.createElement(tag);
  created.className = className;
  for (const child of children) created.appendChild(typeof child === 'string' ? document.createTextNode(child) : child);
  return created;
}
