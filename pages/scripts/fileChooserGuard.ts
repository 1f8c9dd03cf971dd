// Runs in a page's own world. While `__qiwuAiFileChooserBlocked` is set, no file chooser of the system opens over the
// page; whoever wanted one is announced by an event. Running it again changes nothing.
type FilePicker = (...options: unknown[]) => Promise<unknown>;
interface GuardedWindow extends Window {
  __qiwuAiFileChooserBlocked?: boolean;
  __qiwuAiFileChooserGuardInstalled?: boolean;
  __qiwuOriginalShowOpenFilePicker?: FilePicker;
  showOpenFilePicker?: FilePicker;
}

const page = window as GuardedWindow;
const announce = (target: EventTarget) =>
  target.dispatchEvent(new CustomEvent('qiwu-file-chooser-blocked', { bubbles: true, composed: true }));

const original = page.showOpenFilePicker;
if (typeof original === 'function' && !page.__qiwuOriginalShowOpenFilePicker) {
  page.__qiwuOriginalShowOpenFilePicker = original;
  page.showOpenFilePicker = (...options) => {
    if (!page.__qiwuAiFileChooserBlocked) return original.apply(page, options);
    announce(page);
    return Promise.reject(new DOMException('AI_FILE_CHOOSER_BLOCKED', 'AbortError'));
  };
}

/** The file input that a click would open, directly or through its label. */
function fileInputOf(event: Event): HTMLInputElement | undefined {
  const clicked = event.composedPath()[0];
  const element = clicked instanceof Element ? clicked : undefined;
  const control = element?.closest('label')?.control ?? element;
  return control instanceof HTMLInputElement && control.type === 'file' ? control : undefined;
}

if (!page.__qiwuAiFileChooserGuardInstalled) {
  page.__qiwuAiFileChooserGuardInstalled = true;
  page.addEventListener(
    'click',
    event => {
      const input = page.__qiwuAiFileChooserBlocked ? fileInputOf(event) : undefined;
      if (!input) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      announce(input);
    },
    true,
  );
  // An input outside the document sends its click past the window, and `showPicker` sends none.
  for (const name of ['click', 'showPicker'] as const) {
    const open = HTMLInputElement.prototype[name];
    HTMLInputElement.prototype[name] = function (this: HTMLInputElement) {
      const isUnheard = name === 'showPicker' || !this.isConnected;
      if (page.__qiwuAiFileChooserBlocked && this.type === 'file' && isUnheard) announce(this.isConnected ? this : page);
      else open.call(this);
    };
  }
}
