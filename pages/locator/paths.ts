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

export type Root = Document | Element;
/** All that a selector matches inside a root, and the root itself. */
export function withRoot(root: Root, selector: string): Element[] {
  const inside = queryAll(root, selector);
  if (!(root instanceof Element)) return inside;
  try {
    return root.matches(selector) ? [root, ...inside] : inside;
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
  return id !== '' && id.length < 80 && !/^(el-id-|rc-|mui-|:r|_r_)/i.test(id) && !/\d{4,}|[0-9a-f]{12,}/i.test(id);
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

function pathTo(element: Element, ownStep: string): string {
  const parts = [ownStep];
  const page = element.ownerDocument;
  for (let node = element.parentElement; node && node !== page.documentElement; node = node.parentElement) {
    if (isUnique(parts.join(' > '), element)) break;
    const anchor = attributeSelector(node);
    parts.unshift(anchor || pathStep(node));
    if (anchor) break;
  }
  return parts.join(' > ');
}

const position = /:nth-of-type\(\d+\)/;
const maxShapes = 3;
const maxOutline = 60;

const withIcon = 'button, a, i, svg, [role="button"]';
/** The marks of what the pointer has entered, from before that. */
const marksBefore = new WeakMap<Element, string>();

/** Call when the pointer enters something, before the page reacts: it may draw another icon under the pointer. */
export function noteIcons({ target, relatedTarget }: PointerEvent) {
  for (let node = isElement(target) ? target : null; node && !node.contains(relatedTarget as Node | null); node = node.parentElement)
    if (node.matches(withIcon)) marksBefore.set(node, iconMark(node));
}

/** Matches only elements with the same icon; empty for anything but a button, link or icon that consists of one icon. */
export function iconMark(element: Element): string {
  // The arrow of a list field may change while it opens.
  if (!element.matches(withIcon) || element.textContent?.trim()) return '';
  const icons = element.matches('svg') ? [element] : queryAll(element, 'svg, i[class]:empty, span[class*="icon"]:empty');
  if (icons.length !== 1) return '';
  const [icon] = icons;
  if (!icon.matches('svg'))
    return `:has(${tagOf(icon)}${Array.from(icon.classList)
      .filter(name => !stateClass.test(name))
      .map(name => `.${escapeCss(name)}`)
      .join('')})`;
  const shapes = queryAll(icon, 'path[d], use').slice(0, maxShapes);
  const marks = shapes.map(shape => {
    const outline = shape.getAttribute('d');
    if (outline) return `:has(path[d^="${escapeCss(outline.slice(0, maxOutline))}"])`;
    const drawing = shape.getAttribute('href') ?? shape.getAttribute('xlink:href') ?? '';
    return `:has(use[*|href="${escapeCss(drawing)}"])`;
  });
  return marks.join('');
}

/** The part of a selector that `iconMark` has made; empty if it has none. */
export const iconMarkIn = (selector = '') => /(:has\((path|use|i|span)[.[].*\))$/.exec(selector)?.[1] ?? '';

/** What a path begins with if that is an id or another attribute. */
const namedStart = /^[\w-]*(?:#((?:\\.|[^\s>+~:.#[\]\\])+)|\[([\w-]+)="((?:\\.|[^"\\])*)"\])/;
/** Longer numbers are ids. */
const withoutCount = (name: string) => name.replace(/(?<!\d)\d{1,3}(?!\d)/g, '#');

/**
 * All that a path leads to, whatever the number in the name with which it begins: rows[1].qty and rows[2].qty, or the third cells of row1 and row2.
 * Pages count their records and fields so. Empty for paths without such a number, and for those to the rows of a counted list.
 */
export function queryCounted(root: Root, path = ''): Element[] {
  const [start = '', id = '', attribute = 'id', value = id] = namedStart.exec(path) ?? [];
  const name = value.replace(/\\(.)/g, '$1');
  const kind = withoutCount(name);
  const rest = path.slice(start.length);
  if (kind === name || / (tr|li)\b/.test(rest)) return [];
  const page = root instanceof Element ? root.ownerDocument : root;
  const starts = queryAll(page, `[${attribute}]`).filter(one => withoutCount(one.getAttribute(attribute) ?? '') === kind);
  const found = rest ? starts.flatMap(one => queryAll(one, `:scope${rest}`)) : starts;
  return found.filter(one => root.contains(one));
}

/** A selector that survives hover, open and selected states; unique where the page allows it. */
export function cssPath(element: Element): string {
  const own = attributeSelector(element);
  if (own) return own;
  const step = pathStep(element);
  const path = pathTo(element, step);
  if (isUnique(path, element) && !position.test(path)) return path;
  // Buttons with icons differ in nothing else: when one is missing, the next must not be taken for it.
  const mark = iconMark(element);
  const isSteady = mark === (marksBefore.get(element) ?? mark);
  return mark && isSteady ? pathTo(element, step.replace(position, '') + mark) : path;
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
