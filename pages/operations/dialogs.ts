import { isVisible, queryAll } from '../locator';
import { renderedText } from './candidates';

const dialogLike = [
  '[role="dialog"]',
  '[role="alertdialog"]',
  ...['modal', 'dialog', 'drawer', 'popup', 'popover'].map(word => `[class*="${word}"]`),
  '.ant-modal',
  '.el-dialog',
  '.van-popup',
].join(', ');
const closers = 'button, [role="button"], [class*="close"], [aria-label*="close"], [aria-label*="关闭"]';

/** The dialog in front: steps of a dialog never touch a same-named button behind it. */
export function topDialog(): Element | undefined {
  const boxes = queryAll(document, dialogLike)
    .filter(isVisible)
    .map(element => ({ element, box: element.getBoundingClientRect() }))
    .filter(({ box }) => box.width >= 80);
  let top: Element | undefined;
  let highest = -1;
  for (const { element, box } of boxes) {
    if (box.height < 40 || boxes.some(other => other.element !== element && element.contains(other.element))) continue;
    const level = Number.parseInt(getComputedStyle(element).zIndex, 10) || 0;
    if (level < highest) continue;
    highest = level;
    top = element;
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
