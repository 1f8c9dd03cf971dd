import { clip, idOf, queryAll, renderedTextOf } from '../locator';

const surfaceRole = /^(menu|listbox|dialog|tree|grid)$/i;
const surfaceWord = /popup|popover|popper|dropdown|drop-down|menu|overlay|picker|select-panel|filter-panel/i;

/** Pages repeat the same few names in each row. */
const knownNames = new Map<string, boolean>();

function isNamedSurface(element: Element): boolean {
  if (surfaceRole.test(element.getAttribute('role') ?? '')) return true;
  const names = `${idOf(element)} ${element.getAttribute('class') ?? ''}`;
  let isSurface = knownNames.get(names);
  if (isSurface === undefined) {
    isSurface = surfaceWord.test(names);
    if (knownNames.size < 10_000) knownNames.set(names, isSurface);
  }
  return isSurface;
}

/** The menus, popups and panels that contain a target. */
interface Surfaces {
  /** Those with such a role or name, innermost first. */
  named: Element[];
  /** Without any of those: the innermost container that floats over the page. */
  positioned?: Element;
}

/** Whether an element floats over the page, outside its layout. One that fills the window was not opened by a hover. */
function floats(element: Element): boolean {
  const { position, display, visibility } = getComputedStyle(element);
  if ((position !== 'fixed' && position !== 'absolute') || display === 'none' || visibility === 'hidden') return false;
  const { width, height } = element.getBoundingClientRect();
  return width * height < (innerWidth * innerHeight) / 2;
}

/** A target and what contains it, innermost first. */
function containersOf(target: Element): Element[] {
  const containers: Element[] = [];
  for (let node: Element | null = target; node && node !== document.body && node !== document.documentElement; node = node.parentElement)
    containers.push(node);
  return containers;
}

export function surfacesOf(target: Element): Surfaces {
  const containers = containersOf(target);
  // Libraries put their popups into an empty container, which is never shown itself.
  const named = containers.filter(element => isNamedSurface(element) && isDisplayed(element));
  return { named, positioned: named.length ? undefined : containers.find(floats) };
}

export const isOnFloatingSurface = (target: Element) => containersOf(target).some(floats);

/** The menus, popups and panels that the page shows, recognized by role or name. */
export const shownSurfaces = (): Set<Element> =>
  new Set(queryAll(document, '[class], [id], [role]').filter(element => isNamedSurface(element) && isDisplayed(element)));

function isDisplayed(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
}

const uploadWord = /上传|导入|upload|import(?!an)/i; // not "important"
/** Sends the files that have been chosen before. */
const sendsFiles = /^(开始|确认|确定)(上传|导入)$/;
const downloadWord = /下载|导出|download|export/i;

/** Whether a click would open the system's file dialog or start a download. */
export function transferActionOf(element: Element): 'upload' | 'download' | '' {
  const text = clip(renderedTextOf(element), 40);
  if (element.getAttribute('type')?.toLowerCase() === 'file' || (uploadWord.test(text) && !sendsFiles.test(text))) return 'upload';
  return element.closest('a')?.hasAttribute('download') || downloadWord.test(text) ? 'download' : '';
}

const interactive = 'a, button, input, label, select, summary, [role], [aria-haspopup]';

/** Whether an element looks as if it reacted to the pointer. */
export const isInteractive = (element: Element) => element.matches(interactive) || getComputedStyle(element).cursor === 'pointer';
