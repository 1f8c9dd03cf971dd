const words = ['下一页', '下页', 'next', '›', '>'];

/** Clicks the control that leads to the next page; false when there is none or it is switched off. */
export default function clickNextPage(selector?: string): boolean {
  const control = find(selector) ?? [...document.querySelectorAll<HTMLElement>('button, a, [role="button"]')].find(saysNext);
  if (!control || isDisabled(control)) return false;
  control.click();
  return true;
}

function find(selector?: string): HTMLElement | null {
  try {
    return selector ? document.querySelector<HTMLElement>(selector) : null;
  } catch {
    return null; // an invalid selector leaves it to the words
  }
}

function saysNext(element: HTMLElement): boolean {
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
