import { isModalSurface, isVisible, modalSurfaceOf, queryAll } from '../locator';
import { renderedText } from './meaning';

const declared = '[role="dialog"], [role="alertdialog"], [aria-modal="true"], dialog[open]';
const words = ['modal', 'dialog', 'drawer', 'popup', 'popover'];
const named = words.map(word => `[class*="${word}"]`).join(', ');
const everySpelling = words.map(word => `[class*="${word}" i]`).join(', ');
const closers = 'button, [role="button"], [class*="close"], [aria-label*="close"], [aria-label*="关闭"]';

const isDialogLike = (element: Element) => element.matches(`${declared}, ${named}`) || isModalSurface(element);

/** The whole dialog that a dialog-like element belongs to: libraries give a dialog's parts class names like the dialog's own. */
function wholeDialog(element: Element): Element {
  for (let node: Element | null = element; node && node !== document.body; node = node.parentElement) {
    const isWhole = node.matches(declared) || ['fixed', 'absolute'].includes(getComputedStyle(node).position);
    if (isWhole && isDialogLike(node)) return node;
  }
  return modalSurfaceOf(element) ?? element;
}

function isOpen(dialog: Element): boolean {
  const { left, right, width, height } = dialog.getBoundingClientRect();
  // A closed drawer is positioned outside the window, and a dialog's backdrop is empty.
  const hasContent = dialog.childElementCount > 0 || !!dialog.textContent?.trim();
  return isVisible(dialog) && width >= 80 && height >= 40 && right > 0 && left < innerWidth && hasContent;
}

/** An element's stacking level: its own, or that of its container. */
export function levelOf(element: Element): number {
  for (let node: Element | null = element; node; node = node.parentElement) {
    const level = Number.parseInt(getComputedStyle(node).zIndex, 10);
    if (!Number.isNaN(level)) return level;
  }
  return 0;
}

/** The topmost dialog, so that steps in a dialog never hit a button of the same name behind it. */
export function topDialog(): Element | undefined {
  const alike = queryAll(document, `body :is(${declared}, ${everySpelling})`).filter(isDialogLike);
  const dialogs = [...new Set(alike.map(wholeDialog))].filter(isOpen);
  let top: Element | undefined;
  let highest = -1;
  for (const dialog of dialogs) {
    if (dialogs.some(other => other !== dialog && dialog.contains(other))) continue;
    const level = levelOf(dialog);
    if (level < highest) continue;
    highest = level;
    top = dialog;
  }
  return top;
}

/** Closes what an interrupted step left open, so that it does not cover the rest of a list. */
export function dismissDialogs() {
  let closed = 0;
  for (; closed < 3; closed++) {
    const dialog = topDialog();
    if (!dialog) break;
    const closer = queryAll(dialog, closers).find(
      element =>
        isVisible(element) &&
        /关闭|取消|cancel|close|×|✕/i.test(
          [renderedText(element), element.getAttribute('aria-label'), element.getAttribute('class')].join(' '),
        ),
    );
    if (closer) (closer as HTMLElement).click();
    else
      for (const target of [document, document.body])
        target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', keyCode: 27, bubbles: true }));
  }
  return { status: 'ok', closed, remaining: !!topDialog() } as const;
}
