// Runs in an isolated world of every page's main frame and reports to the main process what no protocol event does.
declare const reportToDesktop: (text: string) => void;

function start() {
  let title: string | undefined;
  let icons = '';
  // Reports only changes. A title counts only once the document has a title element, so a page
  // without one sends nothing, while an empty element does report an empty title.
  const look = () => {
    if (document.title !== title && document.querySelector('title')) reportToDesktop(JSON.stringify({ title: (title = document.title) }));
    // The selector matches icon as one word of rel in any case, so "shortcut icon" counts too.
    // Links without an address are dropped.
    const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')].map(link => link.href).filter(Boolean);
    if (links.join(' ') !== icons) {
      icons = links.join(' ');
      reportToDesktop(JSON.stringify({ icons: links }));
    }
  };
  const head = new MutationObserver(look);
  // Can run repeatedly: the observer is disconnected first, so it watches only the current head.
  // Returns false while there is none yet.
  const observe = () => {
    if (!document.head) return false;
    head.disconnect();
    head.observe(document.head, {
      childList: true,
      subtree: true,
      characterData: true,
      attributes: true,
      attributeFilter: ['href', 'rel'],
    });
    look();
    return true;
  };
  const arrival = new MutationObserver(() => {
    if (observe()) arrival.disconnect();
  });
  // At the start of a document the head may not exist, so the whole document is watched until it
  // appears. DOMContentLoaded then looks once more at the finished head.
  if (!observe()) arrival.observe(document, { childList: true, subtree: true });
  document.addEventListener('DOMContentLoaded', observe);
}

const styles = new Map<string, CSSStyleSheet>();
function insertStyle(css: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  // Numbers come from the map's size, so removeStyle must leave its entry in the map; otherwise a
  // key could be given out twice.
  const key = `style-${styles.size + 1}`;
  styles.set(key, sheet);
  return key;
}
function removeStyle(key: string) {
  document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== styles.get(key));
}

/** The innermost element at a point in this document. */
function elementAt(x: number, y: number): Element | null {
  let element = document.elementFromPoint(x, y);
  // Goes down through nested shadow roots. The comparison ends the loop when a root returns its
  // own host, which would otherwise repeat forever.
  while (element?.shadowRoot?.elementFromPoint(x, y) && element.shadowRoot.elementFromPoint(x, y) !== element)
    element = element.shadowRoot.elementFromPoint(x, y);
  return element;
}

/** What Electron or the system would handle at this point: a drag region or a drop-down list. */
function pressed(x: number, y: number) {
  const target = elementAt(x, y);
  const select = target?.closest('select');
  // Lists with multiple choice or more than one visible row are drawn within the page and open no
  // drop-down.
  if (select && !select.multiple && select.size <= 1 && !select.disabled) {
    const { left, top, width, height } = select.getBoundingClientRect();
    // The :disabled test also covers options in a disabled group, which the option's own property
    // would miss.
    const options = Array.from(select.options, option => ({ text: option.text, disabled: option.hidden || option.matches(':disabled') }));
    return { select: { at: { x: left, y: top, width, height }, options, selected: select.selectedIndex } };
  }
  // The nearest element with an explicit region decides: a no-drag button inside a drag header
  // gives { drag: false }.
  for (let element = target; element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue('-webkit-app-region');
    if (region === 'drag' || region === 'no-drag') return { drag: region === 'drag' };
  }
  return {};
}
function cursorAt(x: number, y: number): string {
  const element = elementAt(x, y);
  if (!element) return 'default';
  const { cursor } = getComputedStyle(element);
  // Drops custom images and keeps the final keyword: "url(a.png) 4 4, pointer" becomes "pointer".
  if (cursor !== 'auto') return cursor.replace(/^.*,\s*/, '');
  // With auto the browser picks the cursor itself and the style doesn't tell which, so it is
  // derived from the element.
  return element.matches('input:not([type=button],[type=submit],[type=checkbox],[type=radio],[type=range]), textarea, [contenteditable]')
    ? 'text'
    : element.closest('a[href]')
      ? 'pointer'
      : 'default';
}

// A new window's first document is replaced without this script running again; the main process starts it then.
Object.assign(globalThis, { watchDocument: start, insertStyle, removeStyle, pressed, cursorAt });
if (window === window.top && location.protocol !== 'chrome-error:') start();

export {};
