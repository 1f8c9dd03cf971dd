import { isNextPageControl, withoutIcons } from '../../common/browser/nextPage';

interface Options {
  selector?: string;
  /** Only answers whether there is a next page. */
  onlyLooks?: boolean;
}

/** Clicks the next-page control; returns false if there is none or it is disabled. */
export default function clickNextPage({ selector, onlyLooks }: Options): boolean {
  const control = find(selector) ?? [...document.querySelectorAll<HTMLElement>(controls)].find(isNextPage);
  if (!control || isDisabled(control)) return false;
  const pressed = control.querySelector<HTMLElement>('button, a') ?? control; // the name or class can be on the list item around it
  if (!onlyLooks) pressed.click();
  return true;
}

const controls = 'button, a, [role="button"], li, [class*="next" i]';

function find(selector?: string): HTMLElement | null {
  try {
    return selector ? document.querySelector<HTMLElement>(selector) : null;
  } catch {
    return null; // with an invalid selector, fall back to searching by name
  }
}

function isNextPage(element: HTMLElement): boolean {
  const name = withoutIcons(element.innerText || element.textContent || '') || element.getAttribute('aria-label') || element.title;
  return element.getClientRects().length > 0 && isNextPageControl(name, element.getAttribute('class') ?? '');
}

const isDisabled = (control: HTMLElement) =>
  [control, control.closest('li, a, button'), control.querySelector('button, a')].some(
    element =>
      element &&
      ((element as HTMLButtonElement).disabled === true ||
        element.getAttribute('aria-disabled') === 'true' ||
        (element.getAttribute('class') ?? '').includes('disabled')),
  );
