const words = ['下一页', '下页', 'next', '›', '>'];

/** Clicks the next-page control; returns false if there is none or it is disabled. */
export default function clickNextPage(selector?: string): boolean {
  const control = find(selector) ?? [...document.querySelectorAll<HTMLElement>('button, a, [role="button"]')].find(hasNextPageText);
  if (!control || isDisabled(control)) return false;
  control.click();
  return true;
}

function find(selector?: string): HTMLElement | null {
  try {
    return selector ? document.querySelector<HTMLElement>(selector) : null;
  } catch {
    return null; // with an invalid selector, fall back to searching by text
  }
}

function hasNextPageText(element: HTMLElement): boolean {
  const text = element.innerText || element.textContent || element.getAttribute('aria-label') || '';
  return words.includes(text.trim().toLowerCase());
}

function isDisabled(element: HTMLElement): boolean {
  return (
    (element as HTMLButtonElement).disabled === true ||
    element.getAttribute('aria-disabled') === 'true' ||
    (element.getAttribute('class') ?? '').includes('disabled')
  );
}
