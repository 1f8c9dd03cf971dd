import { isModalSurface, isVisible, modalSurfaceOf, queryAll } from '../locator';
import { renderedText } from './meaning';

const declared = '[role="dialog"], [role="alertdialog"], [aria-modal="true"], dialog[open]';
const words = ['modal', 'dialog', 'drawer', 'popup', 'popover'];
const named = words.map(word => `[class*="${word}"]`).join(', ');
const everySpelling = words.map(word => `[class*="${word}" i]`).join(', ');
const closers = 'button, [role="button"], [class*="close"], [aria-label*="close"], [aria-label*="关闭"]';

const isDialogLike = (element: Element) => element.matches(`${declared}, ${named}`) || isModalSurface(element);

const positionOf = (element: Element) => getComputedStyle(element).position;
/** Whether an element lies over the page instead of taking room in it. */
export const isLayer = (element: Element) => ['fixed', 'absolute'].includes(positionOf(element));

/** The whole dialog that a dialog-like element belongs to: libraries give a dialog's parts class names like the dialog's own. */
function wholeDialog(element: Element): Element {
  for (let node: Element | null = element; node && node !== document.body; node = node.parentElement)
    if ((node.matches(declared) || isLayer(node)) && isDialogLike(node)) return node;
  return modalSurfaceOf(element) ?? element;
}

/** Whether neither an element nor its containers are hidden or transparent. */
const isRendered = (element: Element) =>
  element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) || getComputedStyle(element).display === 'contents';

/** Whether an element has the size of a dialog and shows something. Closed dialogs stay in many pages, also outside the window or transparent. */
function isPanel(element: Element): boolean {
  const { left, right, top, bottom, width, height } = element.getBoundingClientRect();
  if (width < 80 || height < 40 || right <= 0 || left >= innerWidth || !isVisible(element) || !isRendered(element)) return false;
  if ((bottom <= 0 || top >= innerHeight) && positionOf(element) === 'fixed') return false; // scrolling doesn't reveal it
  // A backdrop is empty, and some libraries hide only what is in a closed drawer.
  return Array.from(element.childNodes).some(node =>
    node instanceof Element ? isRendered(node) : node instanceof Text && node.data.trim(),
  );
}

/** What an open dialog shows: itself or, if it has no size because its parts are positioned by themselves, the first of these. */
function panelOf(dialog: Element): Element | undefined {
  if (isPanel(dialog)) return dialog;
  const { width, height } = dialog.getBoundingClientRect();
  if ((width && height) || !isRendered(dialog)) return undefined;
  for (const part of dialog.children) {
    const panel = panelOf(part);
    if (panel && isLayer(panel)) return panel;
  }
}

/** An element's stacking level: its own, or that of its container. */
export function levelOf(element: Element): number {
  for (let node: Element | null = element; node; node = node.parentElement) {
    const level = Number.parseInt(getComputedStyle(node).zIndex, 10);
    if (!Number.isNaN(level)) return level;
  }
  return 0;
}

/** The open dialogs, the topmost first. */
export function openDialogs(): Element[] {
  const alike = queryAll(document, `body :is(${declared}, ${everySpelling})`).filter(isDialogLike);
  const dialogs = [...new Set(alike.map(wholeDialog))].flatMap(dialog => {
    const panel = panelOf(dialog);
    return panel ? [{ dialog, level: levelOf(dialog) || levelOf(panel) }] : [];
  });
  return dialogs
    .filter(({ dialog, level }) => level >= -1 && !dialogs.some(other => other.dialog !== dialog && dialog.contains(other.dialog)))
    .toReversed() // of those on one level, the last lies above the others
    .sort((one, other) => other.level - one.level)
    .map(({ dialog }) => dialog);
}

/** The topmost dialog, so that steps in a dialog never hit a button of the same name behind it. */
export const topDialog = (): Element | undefined => openDialogs()[0];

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
