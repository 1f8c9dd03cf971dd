const maxCharacters = 2_000_000;

/** The page's current markup, without scripts, styles or any typed values. */
export default function readStructure(): string {
  const copy = document.documentElement.cloneNode(true) as HTMLElement;
  for (const element of copy.querySelectorAll('script, style, noscript')) element.remove();
  for (const field of copy.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')) {
    field.value = '';
    field.removeAttribute('value');
    field.textContent = ''; // a text area's initial value is its content
  }
  for (const name of ['data-token', 'data-secret', 'data-password'])
    for (const element of [copy, ...copy.querySelectorAll(`[${name}]`)]) element.removeAttribute(name);
  return `<!doctype html>${copy.outerHTML.slice(0, maxCharacters)}`;
}
