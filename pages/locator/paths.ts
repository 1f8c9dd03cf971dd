const identifyingAttributes = ['data-testid', 'data-test', 'data-cy', 'name', 'aria-label', 'placeholder'];
const stateClass = /active|focus|hover|selected|checked|disabled|popover-open|dropdown-open|menu-open|css-|\d{4,}|(^|[-_])open($|[-_])/i;

export const isElement = (value: unknown): value is Element => !!value && (value as Node).nodeType === 1;
export const tagOf = (element: Element) => element.tagName.toLowerCase();
/** A form's fields shadow its properties: with a field called "id", `form.id` is that field. */
export const idOf = (element: Element) => element.getAttribute('id') ?? '';

function escapeCss(value: string): string {
  if (typeof CSS !== 'undefined' && CSS.escape) return CSS.escape(value);
  return value.replace(/[^a-zA-Z0-9_-]/g, '\\$&');
}

/** All elements that a selector matches; a selector that does not parse matches none. */
export function queryAll(root: ParentNode, selector: string): Element[] {
  try {
    return selector ? Array.from(root.querySelectorAll(selector)) : [];
  } catch {
    return []; // invalid selector
  }
}

/** Whether a selector matches an element and no other. Looks for the first match only, unless that is the element. */
function isUnique(selector: string, element: Element): boolean {
  const page = element.ownerDocument;
  try {
    return page.querySelector(selector) === element && page.querySelectorAll(selector).length === 1;
  } catch {
    return false; // invalid selector
  }
}

/** False for ids that component libraries and counters generate. */
function isStableId(id: string): boolean {
  return id !== '' && id.length < 80 && !/^(el-id-|rc-|mui-)/i.test(id) && !/\d{4,}|[0-9a-f]{12,}/i.test(id);
}

function attributeSelector(element: Element): string {
  for (const name of identifyingAttributes) {
    const value = element.getAttribute(name);
    if (!value || value.length > 120) continue;
    const selector = `${tagOf(element)}[${name}="${escapeCss(value)}"]`;
    if (isUnique(selector, element)) return selector;
  }
  const id = idOf(element);
  const byId = isStableId(id) ? `#${escapeCss(id)}` : '';
  return byId && isUnique(byId, element) ? byId : '';
}

function sameTagPosition(element: Element): number {
  const isTwin = (node: Element | null) => node?.nodeName === element.nodeName;
  let position = 1;
  for (let node = element.previousElementSibling; node; node = node.previousElementSibling) if (isTwin(node)) position++;
  if (position > 1) return position;
  for (let node = element.nextElementSibling; node; node = node.nextElementSibling) if (isTwin(node)) return position;
  return 0;
}

function pathStep(element: Element): string {
  if (element === element.ownerDocument.body) return 'body'; // its classes say what is open
  const classes = Array.from(element.classList)
    .filter(name => name.length < 48 && !stateClass.test(name))
    .slice(0, 2);
  const position = classes.length === 0 && sameTagPosition(element);
  return tagOf(element) + classes.map(name => `.${escapeCss(name)}`).join('') + (position ? `:nth-of-type(${position})` : '');
}

/** A selector that survives hover, open and selected states; unique where the page allows it. */
export function cssPath(element: Element): string {
  const own = attributeSelector(element);
  if (own) return own;
  const parts: string[] = [];
  const page = element.ownerDocument;
  for (let node: Element | null = element; node && node !== page.documentElement; node = node.parentElement) {
    const anchor = attributeSelector(node);
    parts.unshift(anchor || pathStep(node));
    const path = parts.join(' > ');
    if (anchor || isUnique(path, element)) return path;
  }
  return parts.join(' > ');
}

function xpathLiteral(text: string): string {
  if (!text.includes('"')) return `"${text}"`;
  if (!text.includes("'")) return `'${text}'`;
  return `concat("${text.split('"').join(`", '"', "`)}")`;
}

export function xPath(element: Element): string {
  const steps: string[] = [];
  for (let node: Element | null = element; node; node = node.parentElement) {
    const id = idOf(node);
    if (isStableId(id)) return [`//*[@id=${xpathLiteral(id)}]`, ...steps].join('/');
    const position = sameTagPosition(node);
    steps.unshift(tagOf(node) + (position ? `[${position}]` : ''));
  }
  return `/${steps.join('/')}`;
}

/** An element's box in the window, in whole pixels. */
export function roundedBox(element: Element) {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: Math.round(left), y: Math.round(top), w: Math.round(width), h: Math.round(height) };
}
