type FilePicker = (...options: unknown[]) => Promise<unknown>;
interface GuardedWindow extends Window {
  __qiwuAiFileChooserBlocked?: boolean;
  __qiwuAiFileChooserGuardInstalled?: boolean;
  __qiwuFileChooserHeldUntil?: number;
  __qiwuOriginalShowOpenFilePicker?: FilePicker;
  showOpenFilePicker?: FilePicker;
}

const blockedEvent = 'qiwu-file-chooser-blocked';
const heldMs = 1000;
const page = window as GuardedWindow;
const isBlocked = () => !!page.__qiwuAiFileChooserBlocked || Date.now() < (page.__qiwuFileChooserHeldUntil ?? 0);
const announce = (target: EventTarget, detail?: HTMLInputElement) =>
  target.dispatchEvent(new CustomEvent(blockedEvent, { bubbles: true, composed: true, detail }));

/** The file input that a click would open, directly or through its label. */
function fileInputOf(event: Event): HTMLInputElement | undefined {
  const clicked = event.composedPath()[0];
  const element = clicked instanceof Element ? clicked : undefined;
  const control = element?.closest('label')?.control ?? element;
  return control instanceof HTMLInputElement && control.type === 'file' ? control : undefined;
}

/**
 * While file choosers are blocked, keeps them from opening and reports each attempt with an event. Runs in the page's main world; running
 * it again has no effect.
 */
export function guardFileChoosers() {
  const original = page.showOpenFilePicker;
  if (typeof original === 'function' && !page.__qiwuOriginalShowOpenFilePicker) {
    page.__qiwuOriginalShowOpenFilePicker = original;
    page.showOpenFilePicker = (...options) => {
      if (!isBlocked()) return original.apply(page, options);
      announce(page);
      return Promise.reject(new DOMException('AI_FILE_CHOOSER_BLOCKED', 'AbortError'));
    };
  }
  if (page.__qiwuAiFileChooserGuardInstalled) return;
  page.__qiwuAiFileChooserGuardInstalled = true;
  page.addEventListener(
    'click',
    event => {
      const input = isBlocked() ? fileInputOf(event) : undefined;
      if (!input) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      announce(input);
    },
    true,
  );
  // A click on a detached input doesn't reach the window, and `showPicker` fires no click.
  for (const name of ['click', 'showPicker'] as const) {
    const open = HTMLInputElement.prototype[name];
    HTMLInputElement.prototype[name] = function (this: HTMLInputElement) {
      const bypassesWindow = name === 'showPicker' || !this.isConnected;
      if (!isBlocked() || this.type !== 'file' || !bypassesWindow) open.call(this);
      else if (this.isConnected) announce(this);
      else announce(page, this);
    };
  }
}

/** The file input whose chooser an action tries to open. The chooser stays closed, even if it is requested slightly later. */
export function fileInputOpenedBy(action: () => void): HTMLInputElement | undefined {
  let opened: HTMLInputElement | undefined;
  const onBlocked = (event: Event) => {
    for (const one of [event.composedPath()[0], (event as CustomEvent).detail]) if (one instanceof HTMLInputElement) opened ??= one;
  };
  guardFileChoosers();
  page.__qiwuFileChooserHeldUntil = Date.now() + heldMs;
  page.addEventListener(blockedEvent, onBlocked, true);
  try {
    action();
  } finally {
    page.removeEventListener(blockedEvent, onBlocked, true);
  }
  return opened;
}
