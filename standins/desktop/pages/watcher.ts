// Runs in a world of its own in every page's main frame and tells the main process what no protocol event does.
declare const tellDesktop: (text: string) => void;

function start() {
  let title: string | undefined;
  let icons = '';
  const look = () => {
    if (document.title !== title && document.querySelector('title')) tellDesktop(JSON.stringify({ title: (title = document.title) }));
    const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')].map(link => link.href).filter(Boolean);
    if (links.join(' ') !== icons) {
      icons = links.join(' ');
      tellDesktop(JSON.stringify({ icons: links }));
    }
  };
  const head = new MutationObserver(look);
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
  if (!observe()) arrival.observe(document, { childList: true, subtree: true });
  document.addEventListener('DOMContentLoaded', observe);
}

const styles = new Map<string, CSSStyleSheet>();
function insertStyle(css: string): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  const key = `style-${styles.size + 1}`;
  styles.set(key, sheet);
  return key;
}
function removeStyle(key: string) {
  document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== styles.get(key));
}

// A new window's first document is replaced without this script running again; the main process starts it then.
Object.assign(globalThis, { watchDocument: start, insertStyle, removeStyle });
if (window === window.top && location.protocol !== 'chrome-error:') start();
