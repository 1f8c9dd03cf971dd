import { isElement } from '../locator';

const focusable =
  'input, textarea, select, button, a[href], summary, [contenteditable=""], [contenteditable="true"], [role="textbox"], [tabindex]:not([tabindex="-1"])';

interface Caret {
  start: number;
  end: number;
  direction: 'forward' | 'backward' | 'none';
}
interface Snapshot {
  target: HTMLElement;
  /** What had the focus when the layer opened. */
  focused: Element | null;
  caret?: Caret;
}

function caretOf(element: Element): Caret | undefined {
  try {
    const { selectionStart, selectionEnd, selectionDirection } = element as HTMLInputElement;
    if (typeof selectionStart !== 'number' || typeof selectionEnd !== 'number') return undefined;
    return { start: selectionStart, end: selectionEnd, direction: selectionDirection ?? 'none' };
  } catch {
    return undefined; // a kind of field without a caret
  }
}

/** Keeps the page's focus and caret while a layer of the recorder is open. */
export function createPageFocus(isToolElement: (node: Node | null) => boolean) {
  let recordingPageFocusSnapshot: Snapshot | null = null;

  function focusedElement(): Element | null {
    const { activeElement, body, documentElement } = document;
    const isPages = activeElement && activeElement !== body && activeElement !== documentElement && !isToolElement(activeElement);
    return isPages ? activeElement : null;
  }

  function recordingFocusTarget(source: unknown): Element | null {
    const focused = focusedElement();
    if (!isElement(source)) return focused;
    if (focused && (source.contains(focused) || focused.contains(source))) return focused;
    return source.closest(focusable) ?? (source as HTMLLabelElement).control ?? source.querySelector(focusable) ?? focused;
  }

  return {
    rememberRecordingPageFocus(source: unknown) {
      const target = recordingFocusTarget(source) as HTMLElement | null;
      recordingPageFocusSnapshot = target?.isConnected ? { target, focused: document.activeElement, caret: caretOf(target) } : null;
    },
    restoreRecordingPageFocus(clear = false) {
      const kept = recordingPageFocusSnapshot;
      if (clear) recordingPageFocusSnapshot = null;
      // Don't restore a focus that never moved, or the page would get focus events, nor one that the user has moved to another field.
      if (!kept?.target.isConnected || document.activeElement === kept.focused || focusedElement()) return;
      if (window !== window.top && !document.hasFocus()) return; // the user has moved to another frame
      try {
        kept.target.focus({ preventScroll: true });
        const { caret } = kept;
        if (caret) (kept.target as HTMLInputElement).setSelectionRange(caret.start, caret.end, caret.direction);
      } catch {
        // the element has no caret
      }
    },
  };
}
export type PageFocus = ReturnType<typeof createPageFocus>;
