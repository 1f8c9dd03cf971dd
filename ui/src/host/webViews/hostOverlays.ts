import { qiwu } from '../desktop';

// Native pages cover everything that this page draws. An overlay that opens over one stays hidden until the main process has replaced the
// page with a screenshot.

const freezeReason = 'host-dom-overlay';
const marked = '[data-native-web-overlay="true"]';
// Toasts are not among them: native pages make room for them, since freezing a page would lose what is typed into it meanwhile.
const layers = `.MuiModal-root, .MuiPopper-root, ${marked}`;
const roles = ['dialog', 'alertdialog', 'tooltip', 'menu', 'listbox'].map(role => `[role="${role}"]`).join(', ');
const pending = 'data-native-web-overlay-pending';

/** Sections that show a native page of their own. */
const isWebSection = (section: string): boolean => section === 'browser' || section.startsWith('custom:');

function isOnScreen(element: Element): boolean {
  return element.getAttribute('aria-hidden') !== 'true' && element.checkVisibility({ visibilityProperty: true });
}

/** The open dialogs, menus and tooltips, each once. */
export function findHtmlOverlays(): HTMLElement[] {
  const found = [...document.querySelectorAll<HTMLElement>(`${layers}, ${roles}`)]
    .filter(element => !element.matches('.MuiModal-hidden'))
    .map(element => element.closest<HTMLElement>(layers) ?? element);
  return [...new Set(found)].filter(isOnScreen);
}

function hasVisibleNativeWebView(): boolean {
  return [...document.querySelectorAll('[data-native-web-view-host="true"]')].some(host => {
    const { width, height } = host.getBoundingClientRect();
    return width > 0 && height > 0 && isOnScreen(host);
  });
}

/** Coordinates overlays and native pages while this section is active; the returned function stops that. */
export function watchHostOverlays(active: string, browser = qiwu?.browser): () => void {
  if (!browser) return () => {};
  const setFrozen = (on: boolean) => browser.setOverlayFrozen(on, freezeReason).catch(() => {}); // overlays are shown even if freezing fails
  const hidden = new Map<HTMLElement, () => void>();
  let scheduled = false;
  let stopped = false;
  let frozen = false;
  let revealed = false;
  let generation = 0;

  function hide(overlay: HTMLElement) {
    if (hidden.has(overlay)) return;
    const before = ['opacity', 'pointer-events'].map(
      name => [name, overlay.style.getPropertyValue(name), overlay.style.getPropertyPriority(name)] as const,
    );
    hidden.set(overlay, () => {
      for (const [name, value, priority] of before)
        if (value) overlay.style.setProperty(name, value, priority);
        else overlay.style.removeProperty(name);
      overlay.removeAttribute(pending);
    });
    overlay.style.setProperty('opacity', '0', 'important');
    overlay.style.setProperty('pointer-events', 'none', 'important');
    overlay.setAttribute(pending, 'true');
  }
  function restoreAll() {
    for (const restore of hidden.values()) restore();
    hidden.clear();
  }
  function release() {
    frozen = false;
    revealed = false;
    generation += 1;
    restoreAll();
    void setFrozen(false);
  }

  function check() {
    const overlays = isWebSection(active) || hasVisibleNativeWebView() ? findHtmlOverlays() : [];
    if (overlays.length === 0) {
      if (frozen || hidden.size > 0) release();
      return;
    }
    if (!revealed) overlays.forEach(hide);
    if (frozen) return;
    frozen = true;
    const mine = ++generation;
    void setFrozen(true).then(() => {
      if (!frozen || mine !== generation) return;
      revealed = true;
      restoreAll();
    });
  }

  const observer = new MutationObserver(() => {
    if (scheduled) return;
    scheduled = true;
    queueMicrotask(() => {
      scheduled = false;
      if (!stopped) check();
    });
  });
  observer.observe(document.body, {
    childList: true,
    subtree: true,
    attributes: true,
    attributeFilter: ['aria-hidden', 'class', 'hidden', 'open', 'style'],
  });
  check();
  return () => {
    stopped = true;
    observer.disconnect();
    release();
  };
}
